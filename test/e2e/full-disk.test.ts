import { execFileSync, spawnSync } from 'node:child_process';
import { appendFileSync, mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { launch } from './app';
import { isLive, localRelay, phoneOf, stored } from './family';

/** A small disk of its own at that folder; false where the system lets nobody make one. */
function mountDisk(folder: string): boolean {
  mkdirSync(folder, { recursive: true });
  return spawnSync('mount', ['-t', 'tmpfs', '-o', 'size=8m', 'tmpfs', folder]).status === 0;
}

function fill(folder: string): void {
  for (const size of [1 << 20, 1 << 12, 1])
    try {
      for (;;) appendFileSync(join(folder, 'other'), Buffer.alloc(size));
    } catch {
      // Not even that fits any more.
    }
}

test('with no byte free, and on a disk that can only be read, the family is there, in step, and told what to do', async ({
  skip,
}) => {
  const userData = mkdtempSync(join(tmpdir(), 'kh-full-'));
  const disk = join(userData, 'kinhaven-data');
  const isMounted = mountDisk(disk);
  onTestFinished(() => {
    if (isMounted) execFileSync('umount', ['-l', disk]);
    rmSync(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
  });
  if (!isMounted) return skip('needs the right to mount a disk');

  const relay = await localRelay();
  const family = [{ id: 'k1', name: 'Mia', dob: '2019-04-02' }];
  const app = await launch({ userData, relay, data: { config: { setupComplete: true }, family } });
  await isLive(app);
  const phone = await phoneOf(app, relay);
  const records = readdirSync(disk);
  const told = () => app.page.locator('#diskNotice');
  await expect.poll(() => told().innerText()).toContain('almost full');

  fill(disk);
  await app.restart();
  await isLive(app);
  await expect.poll(() => told().innerText()).toContain('disk is full. Delete something large');
  expect(readdirSync(disk).toSorted()).toEqual([...records, 'other'].toSorted());
  await phone.addMoment({ text: 'First steps' });
  await app.page.getByText('not in step').waitFor();

  rmSync(join(disk, 'other'));
  await app.page.evaluate(() => window.dispatchEvent(new Event('focus')));
  await expect.poll(() => told().innerText()).toContain('almost full');
  await isLive(app);
  expect((await stored(app)).events).toMatchObject([{ text: 'First steps' }]);

  execFileSync('mount', ['-o', 'remount,ro', disk]);
  await app.restart();
  await isLive(app);
  await expect.poll(() => told().innerText()).toContain('doesn’t let Kinhaven write');
});
