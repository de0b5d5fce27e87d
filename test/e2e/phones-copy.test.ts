import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, onTestFinished, test } from 'vitest';
import type { Config, Lists, RecipeItem } from '../../src/shared/document';
import type { Item } from '../../tools/phone';
import { writeSampleFamily } from '../../tools/sample-family';
import { eachFile, FILES } from '../../src/shared/document/files';
import { launch, type App } from './app';
import { act, isLive, joinedBy, localRelay, phoneOf } from './family';

const RECIPES = 60;

test(
  'a phone that joins gets a well-filled recipe book, and a word corrected there costs no photo anywhere',
  { timeout: 300_000 },
  async () => {
    const userData = mkdtempSync(join(tmpdir(), 'kh-family-'));
    onTestFinished(() => rmSync(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }));
    const dataDir = join(userData, 'kinhaven-data');
    mkdirSync(dataDir, { recursive: true });
    const { lists } = await writeSampleFamily(dataDir, new Date(), 400);
    lists.recipes.items.push(...(await recipeBook(lists.recipes.lists[0]!.id)));
    writeFileSync(join(dataDir, 'lists.json'), JSON.stringify(lists));

    const relay = await localRelay();
    const hers = await launch({ relay, userData });
    await isLive(hers);
    const phone = await phoneOf(hers, relay);
    const shown = async () => {
      const copy = (await phone.readSnapshot()) as { lists: Lists } | null;
      return copy?.lists.recipes.items ?? [];
    };
    await expect
      .poll(async () => (await shown()).length, { timeout: 120_000, interval: 1000 })
      .toBe(lists.recipes.items.length);
    const rows = await shown();
    expect(rows.filter(({ id, photo }) => id.startsWith('ri-book') && photo)).toHaveLength(RECIPES);
    await hers.page.getByText('synced · relay · live').waitFor();

    const his = await joinedBy(hers, relay);
    const find = ({ recipes }: Lists) => recipes.items.find(({ id }) => id === 'ri-book-7');
    const { photo } = find(lists)!;
    const recipe = async (app: App) => find(listsOf(app)) ?? null;
    await expect.poll(() => recipe(his), { timeout: 60_000, interval: 1000 }).toMatchObject({ photo });

    const small = rows.find(({ id }) => id === 'ri-book-7')!;
    expect(String(small.photo).length).toBeLessThan(String(photo).length / 4);
    const before = readFileSync(join(dataDir, 'lists.json'));
    const text = 'Corrected on the phone';
    // The second one is on its way with the first.
    const corrected = ['Corected', text].map((words, i) => {
      const ts = Date.now() - 1000 + 500 * i;
      const item = { ...small, text: words, updatedAt: ts };
      return { kind: 'list-op', id: `corrected-${i}`, ts, domain: 'recipes', op: 'item', item };
    });
    await phone.push(corrected);
    for (const app of [hers, his])
      await expect.poll(() => recipe(app), { timeout: 30_000, interval: 500 }).toMatchObject({ text, photo });
    await expect.poll(async () => JSON.stringify(await shown())).toContain(text);

    // As after a backup from before that was put back.
    await hers.close();
    writeFileSync(join(dataDir, 'lists.json'), before);
    const file = join(dataDir, 'config.json');
    const { _toldPhonesAt, _givenPictures, ...config } = JSON.parse(readFileSync(file, 'utf8')) as Config;
    expect([_toldPhonesAt, _givenPictures]).toEqual([expect.any(Number), expect.any(Object)]);
    writeFileSync(file, JSON.stringify(config));
    await hers.restart();
    await isLive(hers);
    await act(hers.page, 'syncNow');
    await expect.poll(() => recipe(hers), { timeout: 60_000, interval: 1000 }).toMatchObject({ text, photo });
  },
);

test('while the phones get nothing new the sidebar says so', async () => {
  const relay = await localRelay();
  const data = { config: { setupComplete: true }, family: [{ id: 'ava', name: 'Ava' }] };
  const app = await launch({ relay, data });
  await isLive(app);
  relay.next('PUT /v1/snapshot', { status: 413 }, 100);
  await act(app.page, 'openComposer');
  await act(app.page, 'saveMoment', {}, { '.composer textarea': 'Nobody reads this yet' });
  const behind = () => app.page.getByText('phones not up to date');
  const look = async () => {
    await act(app.page, 'syncNow');
    return behind().count();
  };
  await expect.poll(look, { interval: 500, timeout: 20_000 }).toBe(1);
  // Nor does the sheet behind it call that synced.
  const status = () => app.page.textContent('#syncStatus');
  await expect.poll(status).toContain('what your phones read can’t be written');
  await app.restart();
  await behind().waitFor();
  relay.behave();
  await act(app.page, 'syncNow');
  await isLive(app);
  await act(app.page, 'syncNow');
  await expect.poll(status).toContain('Synced ✓');
});

test('what a phone made and somebody deleted stays deleted, also after an older backup was put back', async () => {
  const relay = await localRelay();
  const todo = { lists: [{ id: 'tl-home', name: 'Home' }], items: [] };
  const data = { config: { setupComplete: true }, family: [{ id: 'ava', name: 'Ava' }], lists: { todo } };
  const app = await launch({ relay, data });
  await isLive(app);
  const phone = await phoneOf(app, relay);
  const ts = Date.now();
  const item = { id: '7f3a', listId: 'tl-home', text: 'Bins', updatedAt: ts };
  const tent = { id: 'ci-1', text: 'Tent', updatedAt: ts };
  await phone.push([
    { kind: 'family-op', id: 'a', ts, child: { id: 'c0ffee', name: 'June', dob: '2024-01-02' } },
    { kind: 'list-op', id: 'b', ts, domain: 'todo', op: 'item', item },
    { kind: 'newsletter-op', op: 'save', id: 'issue-1', ts, newsletter: { id: 'issue-1', title: 'A draft' } },
    { kind: 'list-op', id: 'c', ts, domain: 'custom', op: 'item', item: tent },
  ]);
  const records = ['family', 'lists', 'newsletters', 'config'].map((key) => join(app.dataDir, `${key}.json`));
  const held = () => {
    const text = records.slice(0, 3).map((file) => readFileSync(file, 'utf8'));
    return ['c0ffee', '7f3a', 'issue-1', 'ci-1'].filter((id) => text.join().includes(id));
  };
  await expect.poll(held).toHaveLength(4);
  // No list here shows the item of a phone's own.
  await app.page.click('#nav-lists');
  expect(await app.page.locator('#listsTabs button').count()).toBe(4);

  await app.close();
  const backup = records.map((file) => readFileSync(file, 'utf8'));
  await app.restart();
  await isLive(app);
  const at = Date.now();
  await phone.push([
    { kind: 'family-op', id: 'd', ts: at, child: { id: 'c0ffee', _deleted: true } },
    { kind: 'list-op', id: 'e', ts: at, domain: 'todo', op: 'del', itemId: '7f3a' },
    { kind: 'newsletter-op', op: 'delete', id: 'issue-1', ts: at },
  ]);
  await expect.poll(held).toEqual(['ci-1']);
  const told = async () => ((await phone.readSnapshot()) as { gone: Item[] }).gone;
  await expect.poll(async () => (await told()).length).toBeGreaterThan(2);
  for (const { ts: time, updatedAt = 0 } of await told())
    expect([time, updatedAt].every(Number.isInteger)).toBe(true);

  await app.close();
  records.forEach((file, i) => writeFileSync(file, backup[i]!.replace(/"_toldPhonesAt": \d+,?/, '')));
  await app.restart();
  await isLive(app);
  await expect.poll(held, { timeout: 20_000 }).toEqual(['ci-1']);
});

/** Each with a photo of about 400 KB, as rich in detail as one from a kitchen. */
async function recipeBook(listId: string): Promise<RecipeItem[]> {
  const noise = { type: 'gaussian', mean: 128, sigma: 32 } as const;
  const table = { width: 500, height: 375, channels: 3, background: '#864', noise } as const;
  const photos = await Promise.all(
    Array.from({ length: 10 }, async () => {
      const picture = await sharp({ create: table }).png().toBuffer();
      return sharp(picture).resize(1400).jpeg({ quality: 80 }).toBuffer();
    }),
  );
  return Array.from({ length: RECIPES }, (_, i) => {
    // No two are the same.
    const photo = Buffer.concat([photos[i % 10]!, Buffer.from(`recipe ${i}`)]).toString('base64');
    const at = Date.now() - i * 86_400_000;
    return {
      id: `ri-book-${i}`,
      listId,
      text: `Recipe ${i}`,
      ingredients: 'Flour\nEggs',
      photo: `data:image/jpeg;base64,${photo}`,
      createdAt: at,
      updatedAt: at,
    };
  });
}

/** With the pictures in it that lie apart. */
function listsOf({ dataDir }: App): Lists {
  const lists = JSON.parse(readFileSync(join(dataDir, 'lists.json'), 'utf8')) as Lists;
  eachFile(FILES.stored.lists, lists, (path) => `data:image/jpeg;base64,${readFileSync(path, 'base64')}`);
  return lists;
}
