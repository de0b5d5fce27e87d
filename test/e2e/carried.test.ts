import { execFileSync, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { isCarried } from '../../src/shared/document/carried';
import { addPictures } from '../../tools/pictured-family';
import { samplePhoto } from '../../tools/sample-photos';
import { writeSampleFamily } from '../../tools/sample-family';
import { launch } from './app';
import { isLive, localRelay, phoneOf } from './family';

const RECORDS = ['lists', 'people', 'lettersCards', 'newsletters'] as const;
const MIB = 1024 * 1024;

function temporary(): string {
  const folder = mkdtempSync(join(tmpdir(), 'kh-carried-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }));
  return folder;
}

/** A mark for each picture and each page, whether it stands in its record or has a file. */
function picturesIn(dataDir: string): string[] {
  const found: string[] = [];
  for (const key of RECORDS)
    JSON.parse(readFileSync(join(dataDir, `${key}.json`), 'utf8'), (_, value: unknown) => {
      const file = isCarried(value) ? readFileSync(value) : null;
      if (typeof value !== 'string' || !(file || value.includes(';base64,'))) return value;
      const text = !file
        ? value
        : value.endsWith('.page')
          ? file.toString()
          : `data:image/jpeg;base64,${file.toString('base64')}`;
      found.push(createHash('sha256').update(text).digest('hex'));
      return value;
    });
  return found;
}

function isNamed(dataDir: string): boolean {
  return !RECORDS.some((key) => readFileSync(join(dataDir, `${key}.json`), 'utf8').includes(';base64,'));
}

test('a recipe says that its photo is lost, and shows it again once a phone or the phones’ copy brings it', async () => {
  const relay = await localRelay();
  const userData = temporary();
  const bytes = await samplePhoto('table', 1, { width: 400, height: 300 });
  const name = `${createHash('sha256').update(bytes).digest('hex').slice(0, 40)}-${bytes.length}.jpg`;
  const file = join(userData, 'kinhaven-data', 'archive', 'carried', name);
  const soup = { id: 'soup', listId: 'book', text: 'Soup', photo: file, createdAt: 1, updatedAt: 1 };
  const recipes = { lists: [{ id: 'book', name: 'Our book', scope: 'shared' }], items: [soup] };
  const app = await launch({
    userData,
    relay,
    data: { config: { setupComplete: true }, family: [{ id: 'ava', name: 'Ava' }], lists: { recipes } },
  });
  await isLive(app);
  await app.page.click('#nav-recipes');
  await app.page.getByTitle('can’t be read on this computer any more').waitFor();
  expect(readFileSync(join(app.dataDir, 'logs', 'main-errors.log'), 'utf8')).toContain('damaged or gone');

  const phone = await phoneOf(app, relay);
  const [ts, kind] = [Date.now(), 'list-op'];
  const photo = `data:image/jpeg;base64,${bytes.toString('base64')}`;
  const item = { ...soup, photo, updatedAt: ts };
  await phone.push([{ kind, domain: 'recipes', op: 'item', id: 'op', ts, item }]);
  const shown = app.page.locator('#view-recipes img');
  await expect.poll(() => shown.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBeGreaterThan(0);

  await expect.poll(async () => JSON.stringify(await phone.readSnapshot())).toContain(photo);
  await app.close();
  rmSync(file);
  await app.restart();
  await expect.poll(() => existsSync(file), { timeout: 30_000 }).toBe(true);
});

test(
  'the pictures of earlier versions get files, on a disk that fills up and after any cut, and a parent goes on meanwhile',
  { timeout: 300_000 },
  async ({ skip }) => {
    const userData = temporary();
    const dataDir = join(userData, 'kinhaven-data');
    mkdirSync(dataDir, { recursive: true });
    const isMounted = spawnSync('mount', ['-t', 'tmpfs', '-o', 'size=32m', 'tmpfs', dataDir]).status === 0;
    onTestFinished(() => {
      if (isMounted) execFileSync('umount', ['-l', dataDir]);
    });
    if (!isMounted) return skip('needs the right to mount a disk');
    const family = await writeSampleFamily(dataDir, new Date(), 20);
    await addPictures(family, { recipes: 20, notes: 2, people: 3, letters: 3, issues: 2, size: 300_000 });
    for (const key of RECORDS) writeFileSync(join(dataDir, `${key}.json`), JSON.stringify(family[key]));
    const before = picturesIn(dataDir);

    const app = await launch({ userData });
    for (const after of [2500, 3500]) {
      await wait(after);
      await app.kill();
      expect(picturesIn(dataDir)).toEqual(before);
      await app.restart();
    }
    await expect.poll(() => isNamed(dataDir), { timeout: 60_000 }).toBe(true);
    expect(picturesIn(dataDir)).toEqual(before);

    // All of it once more, with room for the records and little else.
    await app.close();
    rmSync(join(dataDir, 'archive', 'carried'), { recursive: true });
    for (const key of RECORDS) writeFileSync(join(dataDir, `${key}.json`), JSON.stringify(family[key]));
    const others = join(dataDir, 'others');
    writeFileSync(others, Buffer.alloc(11 * MIB));
    await app.restart();
    await expect
      .poll(() => app.logs.join('\n'), { timeout: 60_000 })
      .toContain('Pictures stay in their records');
    expect(isNamed(dataDir)).toBe(false);
    await app.page.click('#nav-recipes');
    await app.page.getByLabel('Add a recipe').fill('Porridge');
    await app.page.keyboard.press('Enter');
    await expect.poll(() => readFileSync(join(dataDir, 'lists.json'), 'utf8')).toContain('Porridge');
    expect(picturesIn(dataDir)).toEqual(before);
    rmSync(others);
    await app.restart();
    await expect.poll(() => isNamed(dataDir), { timeout: 60_000 }).toBe(true);
    expect(picturesIn(dataDir)).toEqual(before);
  },
);
