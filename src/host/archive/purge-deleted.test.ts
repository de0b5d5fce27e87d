import { existsSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { testArchive, type TestArchive } from './test-archive';

let here: TestArchive;
beforeEach(() => (here = testArchive()));
afterEach(() => here.remove());

const at = (name: string) => join(here.host.dataDir, 'archive', 'photos', name);
const save = (name: string, value: unknown) =>
  writeFileSync(join(here.host.dataDir, name), typeof value === 'string' ? value : JSON.stringify(value));
const purge = async (...paths: string[]) => here.ask['media:purge-deleted']({ eventId: 'gone', paths });

function put(name: string): string {
  const path = at(name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, name);
  return path;
}

test('a deleted moment’s files go, and whatever another record names stays', async () => {
  const own = [put('own.jpg'), put('own.mp4')];
  const others = 'photo origPhoto poster video scan letter library child recipe note'
    .split(' ')
    .map((name) => put(`${name}.jpg`));
  const [photo, origPhoto, poster, , scan, letter, library, child, recipe, note] = others;
  save('events.json', [
    { id: 'gone', photo: own[0], video: photo },
    { id: 'a', photo, origPhoto, poster, attachment: { path: scan } },
    // Restored from a computer with other folders.
    { id: 'b', video: 'C:\\Users\\Mia\\kinhaven-data\\archive\\photos\\video.jpg', photo: 1 },
    null,
  ]);
  save('lettersCards.json', { items: { 'lc-1': { photo: letter } } });
  save('archive-index.json', { 'x::1::2': { dest: library } });
  save('family.json', [{ id: 'k', photo: child }]);
  save('lists.json', {
    recipes: { items: [{ photo: pathToFileURL(recipe!).href }] },
    notes: { items: [{ photo: note }] },
  });
  // What it told the family's other devices holds nothing back.
  save('listOps.json', [{ kind: 'photo-edit', eventId: 'gone', photo: own[0] }]);
  expect(await purge(...own, ...own, '', ...others)).toEqual({
    ok: true,
    removed: own,
    kept: others.map((path) => ({ path, why: 'claimed' })),
  });
  expect([...own, ...others].map((path) => existsSync(path))).toEqual([
    ...own.map(() => false),
    ...others.map(() => true),
  ]);

  // The other moment goes too.
  save('events.json', []);
  expect(await purge(photo!)).toMatchObject({ removed: [photo] });
});

test('nothing but a media file of the archive goes, and of a link only the link', async () => {
  const library = join(here.outside, 'library.jpg');
  writeFileSync(library, 'theirs');
  const link = at('link.jpg');
  mkdirSync(at('folder.jpg'), { recursive: true });
  symlinkSync(library, link);
  symlinkSync(here.outside, at('theirs'));
  const kept = put('2026/kept.jpg');
  symlinkSync(at('2026'), at('year'));
  save('events.json', [{ id: 'a', photo: kept }]);
  const events = join(here.host.dataDir, 'events.json');
  const left = join(here.host.dataDir, 'families/coles/archive/sea.jpg');
  mkdirSync(dirname(left), { recursive: true });
  writeFileSync(left, 'another family’s');
  expect(
    await purge(
      library,
      `${at('')}../../../../../outside/library.jpg`,
      events,
      left,
      at('folder.jpg'),
      at('no.jpg'),
      at('theirs/library.jpg'),
      at('year/kept.jpg'),
      link,
    ),
  ).toEqual({
    ok: true,
    removed: [link],
    kept: [
      { path: library, why: 'outside' },
      { path: events, why: 'not-media' },
      { path: left, why: 'outside' },
      { path: at('folder.jpg'), why: 'not-a-file' },
      { path: at('no.jpg'), why: 'gone' },
      { path: at('theirs/library.jpg'), why: 'outside' },
      { path: at('year/kept.jpg'), why: 'claimed' },
    ],
  });
  expect([existsSync(library), existsSync(link)]).toEqual([true, false]);
});

test('earlier edits go with their moment, unless another’s are called like them', async () => {
  const [id, twin] = ['0f3a9c1e-5b21', '0f3a9c1e-ffff'];
  const now = put('2026/edited-0f3a9c1e-1767225600003.jpg');
  const earlier = [
    '2025/edited-0f3a9c1e-1767225600001.jpg',
    '2026/edited-0f3a9c1e-1767225600002-1.jpg',
    `2026/phone-${id}-ed.jpg`,
    `2026/phone-${id}-ed-px-2.jpg`,
  ].map(put);
  const others = ['edited-0f3a9c1f-1767225600001.jpg', `phone-${twin}-ed.jpg`, 'edited-0f3a9c1e-day.jpg'];
  const kept = others.map((name) => put(`2026/${name}`));
  const purgeIt = () => here.ask['media:purge-deleted']({ eventId: id, paths: [now] });
  save('events.json', [{ id: twin, photo: put('2026/sea.jpg') }]);
  expect((await purgeIt()).removed).toEqual([now]);
  save('events.json', []);
  expect(new Set((await purgeIt()).removed)).toEqual(new Set(earlier));
  expect([...earlier, ...kept].filter(existsSync)).toEqual(kept);
});

test('with an imported photo goes what lay over it, and not with a video of that name', async () => {
  const [photo, overlay, others, video] = ['a.jpg', 'a-overlay.png', 'b-overlay.png', 'a.mp4'].map((name) =>
    put(`../imports/Snapchat_History/2024/${name}`),
  ) as [string, string, string, string];
  save('events.json', [{ id: 'gone', photo }]);
  expect((await purge(video)).removed).toEqual([video]);
  expect((await purge(photo)).removed).toEqual([photo, overlay]);
  expect([overlay, others].map(existsSync)).toEqual([false, true]);
});

test('what a form had taken in goes unless a draft shows it, and of a deleted record its document too', async () => {
  const [photo, report, note] = [put('hand.jpg'), at('../health/ava/report.pdf'), at('../pending.json')];
  mkdirSync(dirname(report), { recursive: true });
  for (const path of [report, note]) writeFileSync(path, '{}');
  save('events.json', []);
  save('newsletterDrafts.json', { may: { items: [{ files: ['', photo] }] } });
  const purgeIt = () => here.ask['media:purge-deleted']({ eventId: '', paths: [photo, report, note] });
  expect(await purgeIt()).toEqual({
    ok: true,
    removed: [report],
    kept: [
      { path: photo, why: 'claimed' },
      { path: note, why: 'not-media' },
    ],
  });
  save('newsletterDrafts.json', {});
  expect(await purgeIt()).toMatchObject({ removed: [photo] });
});

test('when a record can’t be read, every file stays', async () => {
  const path = put('a.jpg');
  const kept = { ok: false, removed: [], kept: [{ path, why: 'no-gate' }] };
  expect(await purge(path)).toEqual(kept);
  save('events.json', '{}');
  expect(await purge(path)).toEqual(kept);
  save('events.json', []);
  save('lettersCards.json', '{"items":');
  expect(await purge(path)).toEqual(kept);
  expect(await purge()).toEqual({ ok: true, removed: [], kept: [] });
  rmSync(join(here.host.dataDir, 'lettersCards.json'));
  expect(await purge(path)).toMatchObject({ removed: [path] });
});

test('what a record showed that was set aside stays with it, unless a parent deletes it', async () => {
  const [letter, other] = [put('letter.jpg'), put('other.jpg')];
  save('events.json', []);
  const cut = JSON.stringify({ items: { 'lc-1': { text: 'From "Nana"', photo: letter }, 'lc-2': {} } });
  save('lettersCards.json.unreadable-1000', cut.slice(9, -6));
  const purgeIt = (eventId: string) => here.ask['media:purge-deleted']({ eventId, paths: [letter, other] });
  expect(await purgeIt('')).toEqual({
    ok: true,
    removed: [other],
    kept: [{ path: letter, why: 'claimed' }],
  });
  expect(await purgeIt('lc-1')).toMatchObject({ removed: [letter] });
});
