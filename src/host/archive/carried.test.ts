import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { _packForSync } from '../sync/packing';
import { testArchive, type TestArchive } from './test-archive';

let here: TestArchive;
beforeEach(() => (here = testArchive()));
afterEach(() => here.remove());

const picture = (fill: number) => `data:image/jpeg;base64,${Buffer.alloc(3000, fill).toString('base64')}`;
const keep = (...pictures: string[]) => here.ask['carried:keep'](pictures);
const read = (...paths: string[]) => here.ask['carried:read'](paths);
const sent = (item: object) => _packForSync([item], here.host.dataDir)[0]!;

test('the same picture lies on disk once, and comes back as it was', async () => {
  const page = '<p>Zoë’s first steps</p>';
  const [soup, twin, html, png] = await keep(
    picture(1),
    picture(1).replace('jpeg', 'jpg'),
    page,
    picture(1).replace('jpeg', 'png'),
  );
  expect(twin).toBe(soup);
  // A browser would run a stranger's newsletter.
  expect(html).toMatch(/\.page$/);
  expect(await read(soup!, html!, png!)).toEqual([picture(1), page, picture(1).replace('jpeg', 'png')]);
  expect(new Set(await here.ask['carried:all']())).toEqual(new Set([soup, html, png]));
});

test('what travels has its picture in it, whichever data folder the record names, and no path', async () => {
  const [soup, face, page] = await keep(picture(1), picture(2), '<p>June</p>');
  const elsewhere = (path = '') => `C:\\Users\\Mia\\Old data\\archive\\carried\\${basename(path)}`;
  const recipe = (photo: unknown) => ({ kind: 'list-op', op: 'item', item: { id: 'r', photo } });
  const contact = { kind: 'people-op', person: { id: 'p', name: 'Oma', photo: face } };
  const issue = { kind: 'newsletter-op', newsletter: { id: 'n', html: page } };
  expect([soup, elsewhere(soup)].map((photo) => sent(recipe(photo)))).toEqual([
    recipe(picture(1)),
    recipe(picture(1)),
  ]);
  expect(sent(contact)).toEqual({ ...contact, person: { ...contact.person, photo: picture(2) } });
  expect(sent(issue)).toEqual({ ...issue, newsletter: { id: 'n', html: '<p>June</p>' } });

  // Damaged, or gone: the others have it, and keep theirs.
  writeFileSync(soup!, 'x');
  for (const file of [face, page]) rmSync(file!);
  expect([recipe(soup), contact, issue].map(sent)).toEqual([
    recipe('1'),
    { kind: 'people-op', person: { id: 'p', name: 'Oma' } },
    { kind: 'newsletter-op', newsletter: { id: 'n' } },
  ]);
  expect(await read(soup!, face!, join(here.host.dataDir, 'config.json'))).toEqual([null, null, null]);
  // The same one from elsewhere puts it right.
  await keep(picture(1));
  expect(readFileSync(soup!)).toEqual(Buffer.alloc(3000, 1));
});

test('a picture that a record still names stays, also in a data folder that was copied by hand', async () => {
  const [soup, old] = await keep(picture(1), picture(2));
  const save = (name: string, value: object) =>
    writeFileSync(join(here.host.dataDir, name), JSON.stringify(value));
  save('events.json', []);
  const photo = `/home/mia/Family/archive/carried/${basename(soup!)}`;
  save('lists.json', { recipes: { items: [{ photo }] } });
  expect(await here.ask['media:purge-deleted']({ eventId: '', paths: [soup!, old!] })).toMatchObject({
    removed: [old],
    kept: [{ path: soup, why: 'claimed' }],
  });
});
