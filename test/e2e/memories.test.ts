import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { partOf, snapIdOf, type TestMemory } from '../../src/host/memories/test-memories';
import { signInAsParent } from '../../tools/memories-service/parent';
import { startMemoriesService } from '../../tools/memories-service/server';
import { launch } from './app';
import { handOver, isLive, localRelay, phoneOf, sorted } from './family';

const soon = { timeout: 60_000 };

test(
  'a parent signs in, leaves the rest to the app, and sees what has gone, what is lacking, what is held and why',
  { timeout: 180_000 },
  async () => {
    const photos = Array.from({ length: 12 }, (_, at): TestMemory => ({ n: at + 1 }));
    const all = [...photos, { n: 13, video: true }];
    const service = await startMemoriesService({
      parts: [all.slice(0, 5), all.slice(5, 10), all.slice(10)].map((memories, at) => ({
        name: `mydata~1767225600000${at ? `-${at + 1}` : ''}.zip`,
        // Its list names one that no part holds.
        bytes: partOf(memories, at ? undefined : [...all, { n: 99 }]),
      })),
    });
    onTestFinished(() => service.close());
    const relay = await localRelay();
    const app = await launch({
      relay,
      settings: service.settings,
      data: { config: { setupComplete: true }, family: [{ id: 'k1', name: 'Mia', dob: '2019-04-02' }] },
      env: { KINHAVEN_SNAP_PRESS_GAP_MS: '0', KINHAVEN_SNAP_PRESS_POLL_MS: '200' },
    });
    await isLive(app);
    const phone = await phoneOf(app, relay);
    await handOver(app);

    const { page } = app;
    const entry = page.locator('#snapEntry');
    await page.click('#nav-settings');
    await page.locator('#view-settings [data-view=data]').click();
    await entry.getByText('Bring in Snapchat').click();
    expect(await page.locator('#snapOldTile').isVisible()).toBe(false);
    await entry.getByRole('button', { name: 'My export is ready' }).click();
    await entry.getByText('Sign in to Snapchat in the window — that’s it.').waitFor();
    const signIns = join(app.userData, 'Partitions');
    await signInAsParent(signIns);

    await entry.getByText('✅ Done — your Snapchat memories are in your family’s cloud.').waitFor(soon);
    const rows = await entry.getByRole('listitem').allTextContents();
    expect(rows.map((row) => row.replace(/\s+/g, ' ').trim())).toEqual([
      '☁️ 12 memories sent (12 photos)',
      '❓ 1 memory wasn’t in Snapchat’s export. Ask Snapchat for a new export to get it — nothing is sent twice.',
      '✋ 1 memory not sent — a video we couldn’t make a preview picture for; that takes a Mac',
    ]);
    const arrived = (await phone.pull()).items.filter(({ snapId }) => snapId);
    expect(sorted(arrived.map(({ snapId }) => String(snapId)))).toEqual(photos.map(({ n }) => snapIdOf(n)));
    await expect.poll(() => readdirSync(signIns)).toEqual([]);
    await entry.getByRole('button', { name: 'Close' }).click();
    await entry.getByText('Bring in Snapchat').waitFor();
  },
);
