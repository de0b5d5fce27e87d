// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import type { Moment } from '../../../shared/document';
import { openPage, type Op, type Page } from './fake-family';

const SECOND = 1000;
const MINUTE = 60 * SECOND;

let now = 0;
let [hers, his, second]: Page[] = [];
let all: Page[];
let mail: Map<Page, Op[]>;

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  document.body.innerHTML = '<i id="toast"></i>';
  now = Date.UTC(2026, 4, 20, 10);
  all = [await openPage('admin', 0), await openPage('coparent', 0), await openPage('admin', 0)];
  [hers, his, second] = all;
  mail = new Map(all.map((page) => [page, []]));
  for (const page of all) page.begin();
  return () => void vi.useRealTimers();
});

/** Whatever is done next is done on this computer. */
function on(page: Page | undefined, later = SECOND): Page {
  page!.use((now += later));
  return page!;
}

async function push(page: Page | undefined): Promise<void> {
  await on(page).judgeWaiting();
  const ops = page!.leaving();
  for (const each of all) if (each !== page) mail.get(each)!.push(...ops);
}

async function pull(page: Page | undefined): Promise<void> {
  on(page);
  for (const op of mail.get(page!)!.splice(0)) await page!.take(op);
}

async function settle(): Promise<void> {
  for (let round = 0; round < 4; round++)
    for (const page of all) {
      await push(page);
      await pull(page);
    }
}

async function familyFolder(name: string): Promise<string> {
  const { id } = (await on(hers).folders.createCustomFolder(name))!;
  await show(id, 'family');
  return id;
}

const show = (id: string, visibility: 'family' | 'custom') =>
  on(hers, MINUTE).folders.setFolderVisibility(id, { visibility });

const moments = () => all.map(({ state }) => state.events.map(({ text }) => text));

test.each(['hers is off', 'her other one is on', 'both are on'])(
  'a caption that he corrects in a folder that she has just hidden stands once she shows it: %s',
  async (how) => {
    const folderId = await familyFolder('Trip');
    await hers!.moments.addEvent({ id: 'm', text: 'Day at the see', folderId });
    await settle();
    await show(folderId, 'custom');
    await push(hers);
    await on(his, MINUTE).moments.updateEventText('m', 'Day at the sea');
    await push(his);
    if (how !== 'hers is off') await pull(second);
    if (how === 'both are on') await pull(hers);
    await show(folderId, 'family');
    await settle();
    expect(moments()).toEqual(Array(3).fill(['Day at the sea']));
  },
);

test('of what they write while a folder is hidden the latest stands, whoever tells it last', async () => {
  const folderId = await familyFolder('Trip');
  await hers!.moments.addEvent({ id: 'm', text: 'The see', folderId });
  await settle();
  await show(folderId, 'custom');
  await settle();
  for (const [page, text] of [
    [hers, 'The sea'],
    [his, 'The sea!'],
    [second, 'The North Sea'],
  ] as const)
    await on(page).moments.updateEventText('m', text);
  await show(folderId, 'family');
  for (const page of [second, his, hers]) {
    await pull(page);
    await push(page);
  }
  await settle();
  expect(moments()).toEqual(Array(3).fill(['The North Sea']));
});

test('a photo that he rotates in a folder that she has just hidden is rotated once she shows it', async () => {
  const folderId = await familyFolder('Trip');
  await hers!.moments.addEvent({ id: 'm', photo: '/p.jpg', folderId });
  await settle();
  await show(folderId, 'custom');
  const photo = on(his).state.events[0]!;
  Object.assign(photo, { photo: '/rotated.jpg', photoEdited: true, photoEditedAt: Date.now() });
  his!.onceShared.tellOfMoment(photo, 'photo-edit');
  await settle();
  expect(hers!.state.events[0]!.photo).toBe('/p.jpg');
  await show(folderId, 'family');
  await settle();
  expect(all.map(({ state }) => state.events[0]!.photo)).toEqual(Array(3).fill('/rotated.jpg'));
});

test('the day that an import finds out for a photo reaches every computer, hidden meanwhile or edited elsewhere', async () => {
  const folderId = await familyFolder('Trip');
  const guessed = '2026-12-01T10:00:00.000Z';
  for (const id of ['m', 'n'])
    await hers!.moments.addEvent({ id, ts: guessed, text: 'The sea', photo: `/${id}.jpg`, folderId });
  await settle();
  const [photo, other] = on(hers).state.events as [Moment, Moment];
  await on(his).moments.updateEventText('m', 'The North Sea');
  const rotated = { photo: '/rotated.jpg', photoEdited: true, photoEditedAt: Date.now() };
  his!.onceShared.tellOfMoment(Object.assign(his!.state.events[0]!, rotated), 'photo-edit');
  photo.ts = '2010-07-14T10:00:00.000Z';
  on(hers).onceShared.tellOfMoment(photo, 'taken');
  await settle();
  await show(folderId, 'custom');
  await settle();
  other.ts = '2011-07-14T10:00:00.000Z';
  on(hers).onceShared.tellOfMoment(other, 'taken');
  await show(folderId, 'family');
  await settle();
  const known = ({ ts, text, photo: file }: Moment) => [ts!.slice(0, 4), text, file];
  expect(all.map(({ state }) => state.events.map(known))).toEqual(
    Array(3).fill([
      ['2010', 'The North Sea', '/rotated.jpg'],
      ['2011', 'The sea', '/n.jpg'],
    ]),
  );
});

test('what he corrects on his phone while she hides the folder stands, and she tells nobody her old words', async () => {
  const folderId = await familyFolder('Trip');
  await hers!.moments.addEvent({ id: 'm', text: 'Day at the see', folderId });
  await settle();
  await show(folderId, 'custom');
  await settle();
  const corrected = {
    id: 'c',
    kind: 'event-cap',
    eventId: 'm',
    text: 'Day at the sea',
    ts: now + 1,
    _role: 'coparent',
  };
  for (const page of [hers, second]) mail.get(page!)!.push(corrected);
  // His own computer is off.
  all = [hers!, second!];
  await settle();
  expect(moments()).toEqual([['Day at the see'], ['Day at the see']]);
  await show(folderId, 'family');
  await push(hers);
  expect(JSON.stringify(mail.get(second!))).not.toContain('the see');
  await settle();
  expect(moments()).toEqual([['Day at the sea'], ['Day at the sea']]);
});

test('a health record that she deletes while he keeps it to himself is with her again once he shares it', async () => {
  const record = {
    id: 'h',
    type: 'health-record',
    folderId: 'health',
    scope: 'shared',
    title: 'Rash',
  } as const;
  await on(hers).moments.addEvent(record);
  await settle();
  const share = (scope: 'private' | 'shared') =>
    on(his).records.changeRecord(his!.state.events[0]!, { scope });
  share('private');
  on(hers).state.events = [];
  (hers!.state.config.deletedMoments ??= {})['h'] = Date.now();
  hers!.outbox.emitSyncOp({ kind: 'event-del', eventId: 'h' });
  await settle();
  const titles = () => all.map(({ state }) => state.events.map(({ title }) => title));
  expect(titles()).toEqual([[], ['Rash'], []]);
  share('shared');
  await settle();
  expect(titles()).toEqual(Array(3).fill(['Rash']));
});

test('what he files into a folder right before she hides it is in there, and later he can file nothing there', async () => {
  const folderId = await familyFolder('Trip');
  for (const id of ['before', 'after']) await on(hers).moments.addEvent({ id, text: id, folderId: null });
  await settle();
  const file = async (id: string) => {
    const moment = on(his).state.events.find((each) => each.id === id)!;
    await his!.filing.fileMomentToFolder(moment, folderId, { received: false });
    his!.outbox.emitSyncOp({ kind: 'event-folder', eventId: id, folderId });
  };
  await file('before');
  await show(folderId, 'custom');
  await file('after');
  await push(his);
  await settle();
  const places = all.map(({ state }) => state.events.map((each) => [each.id, each.folderId]));
  expect(places).toEqual(
    Array(3).fill([
      ['before', folderId],
      ['after', null],
    ]),
  );
});

test('what he was never shown he can’t change beforehand', async () => {
  const { id: folderId } = (await on(hers).folders.createCustomFolder('Diary'))!;
  await hers!.moments.addEvent({ id: 'm', text: 'Dear diary', folderId });
  const emptied = {
    id: 'emptied',
    kind: 'event-cap',
    eventId: 'm',
    text: '',
    ts: now + MINUTE,
    _role: 'coparent',
  };
  for (const page of [hers, second]) mail.get(page!)!.push(emptied);
  now += 2 * MINUTE;
  await settle();
  await show(folderId, 'family');
  await settle();
  expect(moments()).toEqual(Array(3).fill(['Dear diary']));
});

test('a moment of his own that he deletes while her folder is hidden is gone', async () => {
  const folderId = await familyFolder('Trip');
  await settle();
  await on(his).moments.addEvent({ id: 'own', text: 'Oops', folderId });
  await settle();
  await show(folderId, 'custom');
  on(his).state.events = [];
  (his!.state.config.deletedMoments ??= {})['own'] = Date.now();
  his!.outbox.emitSyncOp({ kind: 'event-del', eventId: 'own' });
  await settle();
  await show(folderId, 'family');
  await settle();
  expect(moments()).toEqual([[], [], []]);
});

test('a folder that he made and deletes is gone, also where it was hidden before anybody heard of it', async () => {
  const { id } = (await on(his).folders.createCustomFolder('Trip'))!;
  await push(his);
  await pull(hers);
  await show(id, 'custom');
  await push(hers);
  // It hears of the hiding first.
  mail.get(second!)!.reverse();
  await pull(second);
  await show(id, 'family');
  await push(hers);
  await pull(second);
  await on(his).folders.deleteFolder(id);
  await settle();
  expect(all.map(({ state }) => state.config.folders!.filter((folder) => folder.id === id))).toEqual([
    [],
    [],
    [],
  ]);
});

test('a date that he deletes is gone also where she had hidden it, once her other computer shows it', async () => {
  await on(hers).calendar.addCalendarEvent({ id: 'e', title: 'Dinner' });
  await settle();
  await on(second).calendar.changeCalEvent('e', () => ({ scope: 'private' }));
  await on(hers).calendar.changeCalEvent('e', () => ({ scope: 'shared' }));
  const [shown] = on(hers).leaving();
  await on(his).calendar.deleteCalendarEvent('e');
  await push(his);
  await pull(second);
  expect(second!.state.calendar.events).toHaveLength(1);
  await on(second).take(shown!);
  await settle();
  expect(all.map(({ state }) => state.calendar.events)).toEqual([[], [], []]);
});

const inOrder = (words: readonly string[]) => words.toSorted((a, b) => a.localeCompare(b));
const shopping = () =>
  all.map(({ state }) => inOrder(state.lists.shopping.items.map(({ text = '' }) => text)));

test.each([
  ['before she makes it private', ['Milk', 'Nappies']],
  ['before she makes it private and her app ends at once', ['Milk', 'Nappies']],
  ['in the minute after', ['Milk']],
])('what he adds to a shopping list %s is on it', async (when, meanwhile) => {
  await on(hers).shopping.addShopCat('Groceries');
  const { id } = hers!.state.lists.shopping.cats.at(-1)!;
  await hers!.shopping.addToShopCat(id, 'Milk');
  await settle();
  const isBefore = when.startsWith('before');
  const saved = structuredClone(hers!.state.config);
  if (!isBefore) await on(hers).shopping.toggleShopCatScope(id);
  await on(his).shopping.addToShopCat(id, 'Nappies');
  if (isBefore) await on(hers).shopping.toggleShopCatScope(id);
  // Her settings weren't saved any more.
  if (when.endsWith('at once')) hers!.state.config = structuredClone(saved);
  await push(his);
  await settle();
  expect(shopping()[0], 'on hers alone').toEqual(meanwhile);
  await on(hers).shopping.toggleShopCatScope(id);
  await settle();
  expect(shopping()).toEqual(Array(3).fill(['Milk', 'Nappies']));
});

test.each([
  ['tells', () => push(his)],
  ['hears', () => push(hers).then(() => pull(his))],
])(
  'a note that he corrected before she made it private has his words, though he %s first',
  async (_, first) => {
    await on(hers).notes.writeNote('Party');
    const { id } = hers!.state.lists.notes.items[0]!;
    const notes = () => all.map(({ state }) => state.lists.notes.items.map(({ text }) => text));
    await settle();
    await on(his).notes.editNote(id, 'Party on Sunday');
    await on(hers).notes.toggleNoteScope(id);
    await first();
    await settle();
    expect(notes()).toEqual([['Party on Sunday'], [], []]);
    await on(hers).notes.toggleNoteScope(id);
    await settle();
    expect(notes()).toEqual(Array(3).fill(['Party on Sunday']));
  },
);

test('a wishlist that was private for a while has what each of them wrote on it', async () => {
  await on(hers).wishlist.addWishlistMemberFolderDesk('wl-ava');
  await hers!.wishlist.addGift('wl-ava', 'Skates', '');
  await settle();
  await on(hers).wishlist.toggleWishlistScope('wl-ava');
  await on(hers).wishlist.addGift('wl-ava', 'Books', '');
  await on(his).wishlist.addGift('wl-ava', 'Drum', '');
  await his!.wishlist.toggleWishlistItem(his!.state.lists.wishlist.items[0]!.id);
  await settle();
  const gifts = () =>
    all.map(({ state }) =>
      inOrder(state.lists.wishlist.items.map(({ text, done }) => `${text} ${done ? '✓' : ''}`)),
    );
  expect(gifts()[0]).toEqual(['Books ', 'Skates ']);
  await on(hers).wishlist.toggleWishlistScope('wl-ava');
  await settle();
  expect(gifts()).toEqual(Array(3).fill(['Books ', 'Drum ', 'Skates ✓']));
});

test('who a moment is about is told without undoing a later move', async () => {
  const [school, trip] = [await familyFolder('School'), await familyFolder('Trip')];
  await on(hers).moments.addEvent({ id: 'm', text: '', folderId: school });
  await settle();
  const moved = his!.state.events[0]!;
  await on(his).filing.fileMomentToFolder(moved, trip, { received: false });
  his!.outbox.emitSyncOp({ kind: 'event-folder', eventId: 'm', folderId: trip });
  on(hers).state.events[0]!.kidId = 'ava';
  hers!.onceShared.tellOfMoment(hers!.state.events[0]!, 'event-folder', 'meta.kidId');
  await settle();
  expect(all.map(({ state }) => state.events.map(({ folderId, kidId }) => [folderId, kidId]))).toEqual(
    Array(3).fill([[trip, 'ava']]),
  );
});

test('whose a photo is stays on the phones, whoever tells of its move before hearing of that', async () => {
  const folderId = await familyFolder('Trip');
  await hers!.moments.addEvent({ id: 'm', text: '', folderId });
  await push(hers);
  // Her other one is closed as soon as it has the photo.
  for (const page of [his, second]) await pull(page);
  await on(his).filing.fileMomentToFolder(his!.state.events[0]!, null, { received: false });
  his!.outbox.emitSyncOp({ kind: 'event-folder', eventId: 'm', folderId: null });
  await push(his);
  const meta = { kidId: 'ava' };
  const tagged = { id: 'phone', kind: 'event-folder', eventId: 'm', folderId, meta, _role: 'admin' };
  mail.get(second!)!.push({ ...tagged, ts: (now += SECOND) });
  await push(second);
  await pull(second);
  await push(second);
  // Phones take whatever comes last for the latest word.
  const told = [...mail.get(his!)!, ...(await on(his).fullCopy())].filter(
    ({ kind }) => kind === 'event-folder',
  );
  expect(told.map(({ folderId: home, meta: more }) => [home, more])).toEqual(
    Array(2).fill([null, { type: 'moment' }]),
  );
  expect(second!.state.events[0]!.kidId).toBe('ava');
});

test.each(['his', 'hers', 'her other one'])(
  'a health record that her phone makes private is hers alone, also where %s was off for a summer and gets a full copy',
  async (which) => {
    const title = 'Rash';
    await on(hers).moments.addEvent({ id: 'h', type: 'health-record', scope: 'shared', title });
    await settle();
    const updatedAt = (now += MINUTE);
    const told = { id: 'h', kind: 'health-op', updatedAt, _role: 'admin' };
    const back = { his, hers, 'her other one': second }[which];
    for (const page of all.filter((each) => each !== back)) {
      await on(page).take({ ...told, op: 'delete' });
      if (page !== his) await page.take({ ...told, title, scope: 'private' });
    }
    for (const op of await on(back === hers ? his : hers).fullCopy())
      for (const page of [back, second]) await on(page).take(op);
    await settle();
    const seen = () => all.map(({ state }) => state.events.map((each) => [each.title, each.scope]));
    expect(seen()).toEqual([[[title, 'private']], [], [[title, 'private']]]);

    on(hers, MINUTE).records.changeRecord(hers!.state.events[0]!, { scope: 'shared' });
    await settle();
    expect(seen()[1]).toEqual([[title, 'shared']]);
  },
);

test('a health record that her phone deleted is gone from her other computer too, though he is the first to tell it', async () => {
  await on(hers).moments.addEvent({ id: 'h', type: 'health-record', scope: 'shared', title: 'Rash' });
  await settle();
  const deleted = { id: 'h', kind: 'health-op', op: 'delete', updatedAt: (now += MINUTE), _role: 'admin' };
  for (const page of [hers, his]) await on(page).take(deleted);
  for (const page of [his, hers])
    for (const op of await on(page).fullCopy()) await on(second, MINUTE).take(op);
  expect(moments()).toEqual([[], [], []]);
});

test('a health record that he shares again outlasts her older deletion, also where she keeps its folder to herself', async () => {
  const folder = await familyFolder('School');
  await on(his).moments.addEvent({
    id: 'h',
    type: 'health-record',
    folderId: folder,
    scope: 'shared',
    title: 'Nuts',
  });
  await settle();
  const record = () => his!.state.events[0]!;
  on(his).records.changeRecord(record(), { scope: 'private' });
  // Without a connection, so that her other computer hears of it last.
  const { state, outbox } = on(hers);
  state.events = [];
  (state.config.deletedMoments ??= {})['h'] = now;
  outbox.emitSyncOp({ kind: 'event-del', eventId: 'h' });
  await on(second).folders.setFolderVisibility(folder, { visibility: 'custom' });
  on(his, MINUTE).records.changeRecord(record(), { scope: 'shared', severity: 'mild' });
  await push(his);
  await pull(second);
  await settle();
  await on(second).folders.setFolderVisibility(folder, { visibility: 'family' });
  await settle();
  const records = all.map((page) => page.state.events.map(({ title, severity }) => [title, severity]));
  expect(records).toEqual(Array(3).fill([['Nuts', 'mild']]));
});

test('a date that she kept to herself on one computer and deleted on the other goes on as he changed it since', async () => {
  const { id } = await on(hers).calendar.addCalendarEvent({ id: 'e', title: 'Dentist' });
  await settle();
  await on(hers).calendar.changeCalEvent(id, () => ({ scope: 'private' }));
  await on(second).calendar.deleteCalendarEvent(id);
  await on(his).calendar.changeCalEvent(id, () => ({ title: 'Dentist, at 9' }));
  await push(his);
  await pull(hers);
  expect(hers!.state.calendar.events.map(({ title }) => title)).toEqual(['Dentist']);
  await settle();
  const dates = all.map(({ state }) => state.calendar.events.map(({ title }) => title));
  expect(dates).toEqual(Array(3).fill(['Dentist, at 9']));
});

test('what her phone puts on a wishlist that her only computer has just made private is on it once it is shared', async () => {
  await on(hers).wishlist.addWishlistMemberFolderDesk('wl-ava');
  await hers!.wishlist.toggleWishlistScope('wl-ava');
  const item = { id: 'wi-1', listId: 'wl-ava', text: 'Drum', updatedAt: (now += MINUTE) };
  await on(hers).take({
    id: 'p',
    kind: 'list-op',
    domain: 'wishlist',
    op: 'item',
    item,
    ts: now,
    _role: 'admin',
  });
  await on(hers).wishlist.toggleWishlistScope('wl-ava');
  await hers!.judgeWaiting();
  expect(hers!.state.lists.wishlist.items).toMatchObject([{ text: 'Drum' }]);
});

test('a card that he files into a folder which she has just hidden is in the same place on each computer', async () => {
  const folderId = await familyFolder('Trip');
  await hers!.moments.addEvent({ id: 'm', text: 'Happy birthday' });
  await settle();
  const file = async (to: string) => {
    await on(his).filing.fileMomentToFolder(his!.state.events[0]!, to, { received: false });
    his!.outbox.emitSyncOp({ kind: 'event-folder', eventId: 'm', folderId: to });
  };
  await file('letters');
  await show(folderId, 'custom');
  await file(folderId);
  await push(his);
  // The card's end overtakes the filing that made it.
  const [letters, end, move] = mail.get(hers!)!;
  mail.set(hers!, [end!, letters!, move!]);
  await settle();
  const cards = () =>
    all.map(({ state }) => [state.events[0]!.folderId, Object.keys(state.lettersCards.items)]);
  expect(cards()).toEqual(Array(3).fill([null, []]));
});

test('her computer that missed that a moment was in a newsletter hears of it once it shows the moment again', async () => {
  const folderId = await familyFolder('Trip');
  await hers!.moments.addEvent({ id: 'm', text: 'The sea', folderId });
  await settle();
  on(hers).newsletter.useUp(new Set(['m']));
  await settle();
  // As after a backup from before that was put back.
  const [moment] = on(second).state.events;
  delete moment!.newsletterPublished;
  delete moment!._at;
  await second!.folders.setFolderVisibility(folderId, { visibility: 'custom' });
  second!.onceShared.tellOfMoment(moment!, 'event-nl');
  await second!.folders.setFolderVisibility(folderId, { visibility: 'family' });
  await settle();
  const isUsed = all.map(({ state }) => state.events[0]!.newsletterPublished);
  expect(isUsed).toEqual([true, true, true]);
});

test('old words that are told again with their list stay the older ones for whoever passes them on', async () => {
  await on(hers).wishlist.addWishlistMemberFolderDesk('wl-ava');
  await hers!.wishlist.addGift('wl-ava', 'Skates', '');
  await settle();
  const gift = his!.state.lists.wishlist.items[0]!;
  on(his).outbox.emitListOp({
    domain: 'wishlist',
    op: 'item',
    item: Object.assign(gift, { text: 'Blue skates' }),
  });
  for (const page of [his, his, second, second, his, his])
    await on(page).wishlist.toggleWishlistScope('wl-ava');
  for (const page of [second, his]) {
    await push(page);
    await pull(hers);
  }
  await settle();
  const gifts = all.map(({ state }) => state.lists.wishlist.items.map(({ text }) => text));
  expect(gifts).toEqual(Array(3).fill(['Blue skates']));
});

test('a letter that both kept to themselves, and that was deleted meanwhile, has the words that were written last', async () => {
  const id = 'lc-letter-1';
  const letter = (page: Page | undefined) => page!.state.lettersCards.items[id]!;
  on(hers).state.lettersCards.items[id] = { id, text: 'Dear Ava', folderId: null, updatedAt: now };
  hers!.outbox.emitListOp({ domain: 'letters', op: 'item', item: letter(hers) });
  await settle();
  for (const page of [hers, his]) await on(page).letters.lcToggleItemScope(id);
  on(his).change.stamp(Object.assign(letter(his), { text: 'Dearest Ava' }));
  on(second).outbox.emitListOp({ domain: 'letters', op: 'del', itemId: id });
  delete second!.state.lettersCards.items[id];
  await settle();
  await on(his).letters.lcToggleItemScope(id);
  await push(his);
  await pull(hers);
  await on(hers).letters.lcToggleItemScope(id);
  await settle();
  expect(all.map((page) => letter(page).text)).toEqual(Array(3).fill('Dearest Ava'));
});

test('what he corrects in a letter that she has just hidden stands, though he was off until a full copy was due', async () => {
  const id = 'lc-letter-1';
  const letter = (page: Page | undefined) => page!.state.lettersCards.items[id]!;
  on(hers).state.lettersCards.items[id] = { id, text: 'Dear Ewa', folderId: null, updatedAt: now };
  hers!.outbox.emitListOp({ domain: 'letters', op: 'item', item: letter(hers) });
  await settle();
  on(his).change.stamp(Object.assign(letter(his), { text: 'Dear Ava' }));
  his!.outbox.emitListOp({ domain: 'letters', op: 'item', item: letter(his) });
  for (let each = 0; each < 2; each++) await on(hers).letters.lcToggleItemScope(id);
  await push(hers);
  hers!.state.listOps = [];
  mail.set(his!, await hers!.fullCopy());
  await pull(his);
  await settle();
  expect(all.map((page) => letter(page).text)).toEqual(Array(3).fill('Dear Ava'));
});

test('a to-do that went with its list before anybody heard of it stays here', async () => {
  const { state, outbox } = on(hers);
  const [container, item] = [
    { id: 'tl-1', name: 'Party' },
    { id: 'td-1', listId: 'tl-1', text: 'Surprise' },
  ];
  state.lists.todo = { lists: [container], items: [item] };
  outbox.emitListOp({ domain: 'todo', op: 'container', container });
  outbox.emitListOp({ domain: 'todo', op: 'item', item });
  outbox.emitListOp({ domain: 'todo', op: 'delContainer', containerId: 'tl-1' });
  state.lists.todo = { lists: [], items: [] };
  expect(JSON.stringify(on(hers).leaving())).not.toContain('Surprise');
});

test('a folder that she shows again has the name that he gave it at once, also where his is heard of first', async () => {
  const id = await familyFolder('Trip');
  await settle();
  await show(id, 'custom');
  await settle();
  await on(second, MINUTE).folders.setFolderVisibility(id, { visibility: 'family' });
  await push(second);
  await pull(his);
  const folder = his!.state.config.folders!.find((each) => each.id === id)!;
  on(his).outbox.emitSyncOp({ kind: 'folder-op', folder: { id, name: (folder.name = 'Rome') } });
  await push(his);
  mail.get(hers!)!.reverse();
  await settle();
  const names = all.map(({ state }) => state.config.folders!.find((each) => each.id === id)?.name);
  expect(names).toEqual(Array(3).fill('Rome'));
});

test.each(['while she keeps it to herself', 'right after she shows it again'])(
  'what he writes into a date %s stands',
  async (when) => {
    await on(hers).calendar.addCalendarEvent({ id: 'e', title: 'Concert' });
    await settle();
    const share = (scope: 'private' | 'shared') => on(hers).calendar.changeCalEvent('e', () => ({ scope }));
    await share('private');
    await on(his).calendar.changeCalEvent('e', () => ({ title: 'Concert at 6' }));
    if (when.startsWith('while')) {
      await push(his);
      await pull(hers);
    }
    await share('shared');
    await settle();
    const dates = all.map(({ state }) => state.calendar.events.map(({ title }) => title));
    expect(dates).toEqual(Array(3).fill(['Concert at 6']));
    // Who sees it is hers to say all the same.
    await share('private');
    await settle();
    expect(hers!.state.calendar.events[0]!.scope).toBe('private');
  },
);

const todoOn = ({ state }: Page) => state.lists.todo.items[0]!;

async function familyTodo(): Promise<void> {
  const container = { id: 'tl-1', name: 'Home' };
  const item = { id: 'td-1', listId: 'tl-1', text: 'Call the school' };
  on(hers).state.lists.todo = { lists: [container], items: [item] };
  hers!.outbox.emitListOp({ domain: 'todo', op: 'container', container });
  hers!.outbox.emitListOp({ domain: 'todo', op: 'item', item });
  await settle();
}

test('what she writes into a private date is hers to share where she wrote it', async () => {
  await on(hers).calendar.addCalendarEvent({ id: 'e', title: 'Dinner' });
  await settle();
  const share = (page: Page | undefined, scope: 'private' | 'shared') =>
    on(page).calendar.changeCalEvent('e', () => ({ scope }));
  await share(hers, 'private');
  await on(hers).calendar.changeCalEvent('e', () => ({ title: 'Surprise for Ben' }));
  // Her other computer knows nothing of the surprise.
  await share(second, 'private');
  await share(second, 'shared');
  await settle();
  const titles = () => all.map(({ state }) => state.calendar.events[0]?.title);
  expect(titles()).toEqual(['Surprise for Ben', 'Dinner', 'Dinner']);
  await share(hers, 'shared');
  await settle();
  expect(titles()).toEqual(Array(3).fill('Surprise for Ben'));
});

test('a to-do that is ticked off where nobody had heard of its latest words has them all the same', async () => {
  await familyTodo();
  for (const [page, text] of [
    [his!, 'On Monday'],
    [hers!, 'On Tuesday'],
  ] as const)
    on(page).todoWords.tellTodo(page.todoWords.reworded(todoOn(page), { text }));
  await push(his);
  await pull(second);
  Object.assign(todoOn(on(second)), { done: true });
  second!.outbox.emitListOp({ domain: 'todo', op: 'item', item: todoOn(second!) });
  await settle();
  const both = { text: 'On Tuesday', done: true };
  expect(all.map(todoOn)).toMatchObject([both, both, both]);
});

test.each(['before', 'after'])(
  'a to-do has his words and colour %s she gives it a date, and its entry in the calendar says the same',
  async (when) => {
    await familyTodo();
    const change = () => {
      const item = his!.todoWords.reworded(todoOn(on(his)), { text: 'Call Ms Lee' });
      his!.outbox.emitListOp({ domain: 'todo', op: 'item', item: Object.assign(item, { color: 'red' }) });
    };
    if (when === 'before') change();
    const { text = '' } = todoOn(on(hers));
    await hers!.todo.changeTodo('td-1', { due: '2026-06-02' }, { text, due: '', time: '' });
    if (when === 'after') change();
    await settle();
    const both = { text: 'Call Ms Lee', due: '2026-06-02', calEventId: 'cal-td-1-due', color: 'red' };
    expect(all.map(todoOn)).toMatchObject([both, both, both]);
    const dates = all.map(({ state }) => state.calendar.events.map(({ title }) => title));
    expect(dates).toEqual(Array(3).fill(['Call Ms Lee']));
  },
);

test('a to-do says what its date in the calendar was renamed to where nobody knew yet whose date that is', async () => {
  await familyTodo();
  const { text = '' } = todoOn(on(hers));
  await hers!.todo.changeTodo('td-1', { due: '2026-06-02' }, { text, due: '', time: '' });
  await push(hers);
  const [late, known] = [true, false].map((isTodo) =>
    mail.get(second!)!.filter(({ kind }) => (kind === 'list-op') === isTodo),
  );
  mail.set(second!, known!);
  await pull(second);
  await on(second).calendar.changeCalEvent('cal-td-1-due', () => ({ title: 'Call Ms Lee' }));
  mail.get(second!)!.push(...late!);
  await settle();
  expect(all.map((page) => todoOn(page).text)).toEqual(Array(3).fill('Call Ms Lee'));
});

test('a date that she ticks off while he renames it is done, and has his name', async () => {
  await on(hers).calendar.addCalendarEvent({ id: 'e', title: 'Concert' });
  await settle();
  await on(hers).calendar.changeCalEvent('e', () => ({ done: true }));
  await on(his).calendar.changeCalEvent('e', () => ({ title: 'Concert at 6' }));
  await settle();
  const both = { title: 'Concert at 6', done: true };
  expect(all.map(({ state }) => state.calendar.events[0])).toMatchObject([both, both, both]);
});

test('each day of a series that one of them ticks off or on again stands, whatever the other does to its other days', async () => {
  const tick = (page: Page | undefined, ...days: string[]) =>
    on(page).calendar.changeCalEvent('e', () => ({ doneDates: days }));
  await on(hers).calendar.addCalendarEvent({
    id: 'e',
    title: 'Bins',
    date: '2026-06-01',
    recurring: 'weekly',
  });
  await tick(hers, '2026-06-01', '2026-06-08');
  await settle();
  await tick(hers, '2026-06-01', '2026-06-08', '2026-06-15');
  await tick(hers, '2026-06-08', '2026-06-15');
  await tick(his, '2026-06-01', '2026-06-08', '2026-06-22');
  await tick(his, '2026-06-01', '2026-06-22');
  await settle();
  const both = ['2026-06-15', '2026-06-22'];
  expect(all.map(({ state }) => state.calendar.events[0]!.doneDates)).toEqual([both, both, both]);
  await tick(hers, '2026-06-22');
  await on(his).calendar.changeCalEvent('e', () => ({ title: 'Bins out' }));
  await settle();
  expect(all.map(({ state }) => state.calendar.events[0])).toMatchObject(
    Array(3).fill({ title: 'Bins out', doneDates: ['2026-06-22'] }),
  );
});

test('a series keeps its end and its cancelled days when a phone, which knows neither, ticks it off before she renames it', async () => {
  const dates = { date: '2026-06-01', recUntil: '2026-08-31', recSkip: ['2026-06-15'] };
  await on(hers).calendar.addCalendarEvent({ id: 'e', title: 'Swim', recurring: 'weekly', ...dates });
  await settle();
  const known = { id: 'e', title: 'Swim', date: dates.date, recurring: 'weekly' };
  const ticked = { ...known, doneDates: [dates.date], updatedAt: (now += SECOND) };
  await on(hers).calendar.changeCalEvent('e', () => ({ title: 'Swim squad' }));
  for (const page of all) mail.get(page)!.push({ ...ticked, kind: 'calendar', _role: 'admin' });
  await settle();
  const both = { title: 'Swim squad', doneDates: ['2026-06-01'], ...dates };
  expect(all.map(({ state }) => state.calendar.events[0])).toMatchObject([both, both, both]);
});

test('a date that a damaged record says was written in the far future can be changed all the same', async () => {
  const event = await on(hers).calendar.addCalendarEvent({ id: 'e', title: 'Concert' });
  const damaged = { kind: 'calendar', ...event, updatedAt: now, _at: { revision: now, rest: 8e15 } };
  for (const page of all) await on(page).take(damaged);
  await on(his).calendar.changeCalEvent('e', () => ({ title: 'Concert at 6' }));
  await settle();
  expect(all.map(({ state }) => state.calendar.events[0]!.title)).toEqual(Array(3).fill('Concert at 6'));
});

test('whatever two parents and a phone do at once to a to-do and its date in the calendar, both say the same everywhere', async () => {
  const todo = (page: Page) => page.state.lists.todo.items[0]!;
  const date = (page: Page) => page.state.calendar.events[0];
  const edit = (fields: object) => (page: Page) => {
    const { text = '', due = '', time = '' } = todo(page);
    return page.todo.changeTodo('td', fields, { text, due, time });
  };
  const revise = (fields: object) => (page: Page) => page.calendar.changeCalEvent('e', () => fields);
  const phones = (op: Op) => all.forEach((page) => mail.get(page)!.push({ ...op, _role: 'admin' }));
  const deeds: [string, (page: Page) => unknown][] = [
    ['text', edit({ text: 'Dentist for Ava' })],
    ['due', edit({ due: '2026-06-20' })],
    ['time', edit({ time: '09:00' })],
    ['title', revise({ title: 'Dentist for Tom' })],
    ['date', revise({ date: '2026-06-25' })],
    ['notes', revise({ notes: 'Bring the card' })],
    ['colour', (page) => page.todo.cycleTodoColor('td')],
    ['tick', (page) => page.todo.toggleTodo('td')],
    ['deletion', (page) => page.calendar.deleteCalendarEvent('e')],
    [
      'phone’s due',
      (page) => {
        const item = { ...todo(page), due: '2026-06-28', updatedAt: now };
        phones({ kind: 'list-op', id: `phone ${now}`, ts: now, domain: 'todo', op: 'item', item });
      },
    ],
    [
      'phone’s date',
      (page) => {
        const { _at, ...known } = date(page)!;
        phones({ ...known, kind: 'calendar', date: '2026-06-29', updatedAt: now });
      },
    ],
  ];
  // Time goes on while the calendar is written.
  const clock = Date.now;
  let [since, read] = [0, 0];
  vi.spyOn(Date, 'now').mockImplementation(() => {
    if (clock() !== since) [since, read] = [clock(), 0];
    return since + read++;
  });
  const ends: Record<string, string> = {};
  const apart: string[] = [];
  for (const first of [hers!, his!])
    for (const [one, does] of deeds)
      for (const [other, doesToo] of deeds) {
        for (const page of all) page.begin();
        const { calendar, outbox, state } = on(hers);
        const [container, due] = [{ id: 'tl', name: 'Home' }, '2026-06-14'];
        await calendar.addCalendarEvent({ id: 'e', title: 'Dentist', date: due, time: '', notes: 'To-do' });
        const item = { id: 'td', listId: 'tl', text: 'Dentist', due, time: '', calEventId: 'e' };
        state.lists.todo = { lists: [container], items: [item] };
        outbox.emitListOp({ domain: 'todo', op: 'container', container });
        outbox.emitListOp({ domain: 'todo', op: 'item', item });
        await settle();
        await does(on(first, MINUTE));
        await doesToo(on(first === hers ? his : hers, MINUTE));
        await settle();
        const says = all.map((page) => {
          const { text, due, time, done } = todo(page);
          const { title, date: day, time: hour, notes } = date(page) ?? {};
          const isSame = title === text && day === due && (hour || '') === time;
          // Only what was noted there keeps the date of one that is done.
          if (day && (done ? notes === 'To-do' : !isSame)) return 'apart';
          return [text, due, time, done && 'done', notes].filter(Boolean).join(' · ');
        });
        const name = `${one} and ${other}`;
        if (new Set(says).size > 1 || says.includes('apart')) apart.push(`${name}: ${says.join(' | ')}`);
        ends[name] = says[0]!;
      }
  expect(apart).toEqual([]);
  expect(ends).toMatchObject({
    'text and date': 'Dentist for Ava · 2026-06-25 · To-do',
    'date and notes': 'Dentist · 2026-06-25 · Bring the card',
    'time and title': 'Dentist for Tom · 2026-06-14 · 09:00 · To-do',
    'tick and text': 'Dentist for Ava · 2026-06-14 · done',
    'tick and colour': 'Dentist · 2026-06-14 · done',
  });
});

test('what was put on a shopping list and told to nobody is on it again once the list is', async () => {
  await on(hers).shopping.addShopCat('Groceries');
  const { id } = hers!.state.lists.shopping.cats.at(-1)!;
  await settle();
  await on(his).shopping.addToShopCat(id, 'Nappies');
  await on(hers).shopping.toggleShopCatScope(id);
  await push(hers);
  await pull(his);
  await on(hers).shopping.toggleShopCatScope(id);
  await push(hers);
  await pull(his);
  expect(shopping()).toEqual([[], ['Nappies'], []]);
  await settle();
  expect(shopping()).toEqual(Array(3).fill(['Nappies']));
});

test('what he lacks of a shopping list that she has made private stays on it', async () => {
  await on(hers).shopping.addShopCat('Groceries');
  const { id } = hers!.state.lists.shopping.cats.at(-1)!;
  await settle();
  await on(hers).shopping.addToShopCat(id, 'Milk');
  const [milk] = hers!.leaving();
  await on(hers).shopping.toggleShopCatScope(id);
  const [container] = his!.state.lists.shopping.cats.slice(-1);
  Object.assign(container!, { name: 'Saturday' });
  on(his, MINUTE).outbox.emitListOp({ domain: 'shopping', op: 'container', container: container! });
  await push(hers);
  await pull(his);
  await his!.take(milk!);
  await settle();
  const copy = await on(his).fullCopy();
  on(hers);
  for (const op of copy) await hers!.take(op);
  expect(shopping()).toEqual([['Milk'], [], []]);
  await on(hers).shopping.toggleShopCatScope(id);
  await settle();
  expect(shopping()).toEqual(Array(3).fill(['Milk']));
});

test('a folder of his that her phone drew an icon for first keeps his name, and is his to delete', async () => {
  const { id } = (await on(his).folders.createCustomFolder('Football'))!;
  await push(his);
  const late = mail.get(hers!)!.splice(0);
  await on(hers).take({ kind: 'folder-op', id: 'p', ts: now, folder: { id, icon: '⚽' }, _role: 'admin' });
  await show(id, 'custom');
  await show(id, 'family');
  await push(hers);
  mail.get(hers!)!.push(...late);
  await settle();
  const folders = () =>
    all.map(({ state }) => state.config.folders!.find((folder) => folder.id === id)?.name ?? 'none');
  expect(folders()).toEqual(Array(3).fill('Football'));
  await on(his).folders.deleteFolder(id);
  await settle();
  expect(folders()).toEqual(Array(3).fill('none'));
});

test('two computers whose clocks are far apart come to an end with what they tell each other', async () => {
  const id = await familyFolder('Trip');
  await settle();
  const rename = (page: Page | undefined, name: string, ahead: number) => {
    vi.setSystemTime(now + ahead);
    page!.state.config.folders!.find((folder) => folder.id === id)!.name = name;
    page!.outbox.emitSyncOp({ kind: 'folder-op', folder: { id, name } });
  };
  rename(on(his), 'Rome', 60 * MINUTE);
  rename(on(hers), 'Italy', 0);
  await settle();
  expect(all.flatMap((page) => on(page).leaving())).toEqual([]);
});
