import { appendFileSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { nameOfCarried } from '../../src/shared/document/carried';
import { launch, type App } from './app';
import { act, SECRET, stored, writeFamilyWithSecrets } from './family';

test(
  'two parents who share a folder have one family, and each keeps what is private',
  { timeout: 120_000 },
  async () => {
    const [shared, userData] = [temporary('kh-drive-'), temporary('kh-family-')];
    await writeFamilyWithSecrets(join(userData, 'kinhaven-data'));
    const photos = join(userData, 'kinhaven-data', 'archive', 'photos');
    // More bytes of photos than lie in one file with the words.
    for (const file of readdirSync(photos, { recursive: true, encoding: 'utf8' }))
      if (file.endsWith('.jpg')) appendFileSync(join(photos, file), Buffer.alloc(1_000_000));
    const hers = await launch({ userData });
    // Once they are paired she may have his child at any moment.
    const { family, events, people, lists, lettersCards, config } = await stored(hers);
    const pictured = events.filter((each) => each.photo && !JSON.stringify(each).includes(SECRET));
    const child = { id: 'kid-typed-here-too', name: 'Ava' };
    const his = await launch({
      data: { config: { setupComplete: true, isCoParent: true }, family: [child] },
    });
    const code = await hers.page.evaluate(() => kinhaven.sync.pairGenerate());
    await his.page.evaluate((text) => kinhaven.sync.pairAccept(text), code.ok ? code.code : '');
    await useFolder(hers, shared);
    await hers.page.getByText('not in step').waitFor();
    await useFolder(his, shared);
    await his.page.getByText('synced · folder').waitFor();

    await act(his.page, 'syncNow');
    const got = await vi.waitFor(
      async () => {
        // Each record is on disk a moment after the other.
        const there = await stored(his);
        // The child that both had typed in stands there twice: nothing is merged on a guess.
        expect(there.family).toHaveLength(family.length + 1);
        expect(there.events.filter(({ photo }) => photo)).toHaveLength(pictured.length);
        expect(new Set(there.people.map(({ name }) => name))).toEqual(
          new Set(people.map(({ name }) => name)),
        );
        expect(there.config.folders!.map(({ id }) => id)).toContain(
          config.folders!.find(({ id }) => id.startsWith('f_'))!.id,
        );
        expect(there.lists.recipes.items).toHaveLength(lists.recipes.items.length);
        const letters = Object.keys(there.lettersCards.items);
        expect(letters.length).toBeGreaterThan(0);
        expect(Object.keys(lettersCards.items)).toEqual(expect.arrayContaining(letters));
        return there;
      },
      { timeout: 20_000, interval: 200 },
    );
    expect(JSON.stringify(got)).not.toContain(SECRET);

    // What he puts on a list is on hers, and stays.
    await his.page.click('#nav-lists');
    await his.page.click('#ltab-shopping');
    await his.page.getByPlaceholder(/^Add to /).fill('Nappies');
    await his.page.keyboard.press('Enter');
    await hers.page.click('#nav-lists');
    await hers.page.click('#ltab-shopping');
    await expect
      .poll(
        async () => {
          await act(hers.page, 'syncNow');
          return hers.page.getByText('Nappies').count();
        },
        { timeout: 20_000, interval: 1000 },
      )
      .toBe(1);
    for (let pass = 0; pass < 3; pass++) for (const { page } of [hers, his]) await act(page, 'syncNow');
    for (const app of [hers, his])
      expect((await stored(app)).lists.shopping.items.map(({ text }) => text)).toContain('Nappies');

    // Each computer calls a picture by what is in it.
    const inRecipes = async (app: App) =>
      (await stored(app)).lists.recipes.items
        .map(({ id, photo }) => `${id} ${nameOfCarried(photo)}`)
        .toSorted();
    await expect.poll(() => inRecipes(hers)).toContainEqual(expect.stringMatching(/\.jpg$/));
    await expect.poll(() => inRecipes(his)).toEqual(await inRecipes(hers));

    // His disk loses the moments, and the folder has them.
    const held = (await stored(his)).events.map(({ id }) => id);
    await his.close();
    writeFileSync(join(his.dataDir, 'events.json'), '[{');
    await his.restart();
    await expect
      .poll(async () => (await stored(his)).events.map(({ id }) => id), { timeout: 20_000 })
      .toEqual(expect.arrayContaining(held));
    await expect.poll(async () => (await stored(his)).config._lostRecords).toBeUndefined();
  },
);

/** As chosen in the sync sheet. */
async function useFolder(app: App, folder: string): Promise<void> {
  await app.close();
  const file = join(app.dataDir, 'sync-meta.json');
  const meta = JSON.parse(readFileSync(file, 'utf8')) as object;
  writeFileSync(file, JSON.stringify({ ...meta, folder }));
  await app.restart();
}

function temporary(name: string): string {
  const folder = mkdtempSync(join(tmpdir(), name));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }));
  return folder;
}
