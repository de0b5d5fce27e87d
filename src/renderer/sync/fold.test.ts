// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import type { FolderOp, Moment } from '../../shared/document';
import { changeCalEvent } from '../calendar/store';
import { fakeBridge } from '../core/fake-bridge';
import { provide } from '../core/hooks';
import { emitListOp, emitSyncOp } from '../core/outbox';
import { forgetSenderRule } from '../core/family/sender-rules';
import { ensureLettersCards, ensureLists, ensureMemory, state } from '../core/state';
import { _sync } from '../core/sync-state';
import { setFolderVisibility } from '../folders/actions';
import { deleteLetters } from '../letters/store';
import { deleteNote } from '../lists/notes';
import { removeShopCat } from '../lists/shopping';
import { followEntry, tellWhatIsFollowed } from '../lists/todo-entry';
import { updateEventText } from '../moments/store';
import { namesOf } from '../people/contacts';
import { removeChild } from '../people/children';
import { tellOfFirstList } from '../sharing/first-lists';
import { isKeptToAdmin } from '../sharing/folders';
import { stampChange } from '../sharing/latest';
import { everChanged } from '../sharing/moment-changes';
import { mayLeave } from '../sharing/push-set';
import { noArrivals, type Arrivals } from './arrivals';
import { letGo } from '../core/records/loose-files';
import { purgeDeleted } from './effects/deletions';
import { foldOp, foldWaiting } from './fold';

const done: unknown[] = [];
provide({
  stampChange,
  calEventRevised: followEntry,
  calEventGoes: tellWhatIsFollowed,
  applyFileEmailOp: async () => {
    throw new Error('No such mail');
  },
});

let arrivals: Arrivals;
beforeEach(() => {
  arrivals = noArrivals('admin');
  done.length = 0;
  document.body.innerHTML = '<i id="toast"></i>';
  fakeBridge({
    'storage:set': () => true,
    'relay:devices': () => ({ ok: false, error: 'devices 404' }),
    'photo:thumb': ({ path }) => ({ ok: true, dataUrl: `data:${path}` }),
  });
  Object.assign(state, { config: {}, events: [], newsletters: [], listOps: [], people: [], family: [] });
  ensureLists();
  ensureLettersCards();
  ensureMemory();
});

const fold = async (...ops: object[]) => {
  for (const op of ops) await foldOp(op as never, arrivals);
};
const texts = () => state.events.map(({ text }) => text);
/** Ids of their own for each test: what is known of a thing lasts as long as the page. */
let number = 0;
const cap = (eventId: string, ts: number, text: string) => ({
  kind: 'event-cap',
  id: `cap-${number++}`,
  ts,
  eventId,
  text,
});

test('of two captions the later stands, whichever arrives first and however often', async () => {
  state.events = [{ id: 'm1' }, { id: 'm2', text: 'mine' }];
  const [early, late] = [cap('m1', 5, 'Frist steps'), cap('m1', 9, 'First steps')];
  await fold(late, early, late);
  emitSyncOp({ kind: 'event-cap', eventId: 'm2', text: 'mine' });
  await fold(cap('m2', 1, 'hers, written before'));
  expect(texts()).toEqual(['First steps', 'mine']);

  // The other computer's clock is ahead, and would take what is written next for the older.
  const ahead = Date.now() + 60_000;
  await fold(cap('m2', ahead, 'hers'));
  emitSyncOp({ kind: 'event-cap', eventId: 'm2', text: 'mine again' });
  expect(state.listOps.at(-1)?.ts).toBe(ahead + 1);
  const mail = { kind: 'email-triage-op', relayId: 'r1' } as const;
  await fold({ ...mail, act: 'file', folderName: 'School', ts: ahead });
  emitSyncOp({ ...mail, act: 'reopen' });
  expect(state.listOps.at(-1)?.ts).toBeGreaterThan(ahead);
  // This one’s own was, and was put right.
  vi.spyOn(Date, 'now').mockReturnValue(ahead - 3_600_000);
  emitSyncOp({ ...mail, act: 'reopen' });
  expect(state.listOps.at(-1)?.ts).toBe(Date.now());
  vi.restoreAllMocks();
});

test('what he deletes the day he added it is gone, also where this computer was off until later', async () => {
  const ago = (hours: number) => Date.now() - hours * 3_600_000;
  const photo = (id: string) => ({ id, photo: 1, addedAt: ago(60), _role: 'coparent' });
  const deleted = (eventId: string) => {
    const id = `deletes-${number++}`;
    return { kind: 'event-del', id, eventId, ts: ago(59), _role: 'coparent' };
  };
  const relay = { ..._sync.relay };
  // Whoever dates it back gains nothing by it while this one hears of all at once.
  Object.assign(_sync.relay, { paired: true, lastPull: new Date(ago(0.1)).toISOString() });
  await fold(photo('on'), deleted('on'), deleted('on early'), photo('on early'));
  _sync.relay.lastPull = new Date(ago(72)).toISOString();
  await fold(photo('off'), deleted('off'), deleted('off early'), photo('off early'));
  expect(state.events.map(({ id }) => id)).toEqual(['on', 'on early']);
  Object.assign(_sync, { relay });
});

test('what a device with a clock far ahead has changed can be deleted here', async () => {
  const ahead = Date.now() + 3_600_000;
  const record = (id: string, more = {}) => ({ id, updatedAt: ahead, ...more });
  Object.assign(state.lists, {
    notes: { items: [record('nt-1')] },
    shopping: { cats: [{ id: 'sc-1' }], items: [record('sh-1', { catId: 'sc-1' })] },
  });
  state.lettersCards.items = { 'lc-1': record('lc-1') };
  state.memory.senderRules = { 'a@b.example': record('r') as never };
  state.family = [{ id: 'kid-1', _at: { name: ahead } }];
  const deletions: (() => Promise<unknown>)[] = [
    () => deleteNote('nt-1'),
    () => removeShopCat('sc-1'),
    () => deleteLetters(Object.values(state.lettersCards.items), []),
    () => forgetSenderRule('a@b.example'),
    () => removeChild('kid-1'),
  ];
  for (const deleted of deletions) {
    await deleted();
    expect(state.listOps.at(-1)?.ts).toBeGreaterThan(ahead);
  }
  expect([state.lists.notes.items, state.lettersCards.items, state.family]).toEqual([[], {}, []]);
});

test('what a parent corrected in a phone’s health record outlasts a second delivery', async () => {
  const written = {
    kind: 'health-op',
    id: 'rash',
    op: 'upsert',
    ts: '2026-03-01',
    updatedAt: 5,
    text: 'Rsh',
  };
  await fold(written);
  state.events[0]!.text = 'Rash';
  await fold(written);
  expect(texts()).toEqual(['Rash']);
  await fold({ ...written, op: 'delete', updatedAt: 6 }, { ...written, updatedAt: 6, text: 'Mine alone' });
  expect(texts()).toEqual(['Mine alone']);

  const at = Date.now();
  // Made by a clock that is a little ahead of the phone's.
  const shared = { id: 'fever', type: 'health-record', text: 'Fever', addedAt: at - 1, _role: 'admin' };
  await fold(shared, { kind: 'health-op', id: 'fever', op: 'delete', updatedAt: at - 5 }, shared);
  expect(texts()).toEqual(['Mine alone']);
  await fold({ ...shared, _at: { record: at } });
  expect(texts()).toEqual(['Mine alone', 'Fever']);
});

test('a health record that a phone writes again after its deletion is back, with later changes that overtook it too', async () => {
  const at = Date.now() - 60_000;
  const written = { kind: 'health-op', id: 'rash', title: 'Rash', scope: 'shared', updatedAt: at + 9 };
  const [hidden, again] = [
    { ...written, op: 'delete', updatedAt: at + 20 },
    { ...written, updatedAt: at + 25 },
  ];
  const caption = cap('rash', at + 30, 'Itchy');
  for (const ops of [
    [again, caption],
    [caption, again],
    [written, caption, hidden, again],
    [written, hidden, caption, again],
    [written, caption, { kind: 'event-del', eventId: 'rash', ts: at + 20 }, again],
  ]) {
    state.events = [];
    state.config = { deletedMoments: { rash: Date.now() }, _gone: { rash: at } };
    await fold(...ops);
    expect(state.events, JSON.stringify(ops)).toMatchObject([{ id: 'rash', title: 'Rash', text: 'Itchy' }]);
  }
});

test('a health record that a phone deleted and a parent changed since is back with what was written before', async () => {
  const at = Date.now() - 60_000;
  const filed = { kind: 'event-folder', id: 'filed', eventId: 'rash', folderId: 'health', ts: at + 40 };
  const written = { kind: 'health-op', id: 'rash', title: 'Rash', kidId: 'ava', scope: 'shared' };
  const changed = { id: 'rash', type: 'health-record', scope: 'shared', severity: 'mild', _role: 'admin' };
  await fold(
    { ...changed, addedAt: at },
    { ...written, op: 'delete', updatedAt: at + 20 },
    { ...changed, addedAt: at, _at: { record: at + 30, severity: at + 30 } },
    { ...written, updatedAt: at + 10 },
    cap('rash', at + 15, 'Itchy'),
    // Whoever filed it hadn't heard yet whose the phone says it is.
    { ...filed, meta: { kidId: 'ben' }, _at: { 'meta.kidId': at + 5 } },
  );
  expect(state.events).toMatchObject([{ title: 'Rash', text: 'Itchy', severity: 'mild', kidId: 'ava' }]);
});

test('what went with a health record is back with it, though whoever brings that back hadn’t heard of it', async () => {
  const at = Date.now() - 60_000;
  const record = { id: 'flu', type: 'health-record', scope: 'shared', text: '38', addedAt: at };
  const phone = { kind: 'health-op', id: 'flu', _role: 'coparent' };
  const written = [
    { ...phone, title: 'Flu', scope: 'shared', updatedAt: at + 9 },
    cap('flu', at + 10, '39'),
    { ...phone, op: 'delete', updatedAt: at + 20 },
  ];
  for (const ops of [written, written.toReversed()]) {
    Object.assign(state, { events: [], config: {} });
    const back = {
      ...record,
      severity: 'mild',
      _at: { record: at + 30, severity: at + 30 },
      _sentAt: at + 30,
    };
    await fold(record, ...ops, back);
    expect(state.events).toMatchObject([{ title: 'Flu', text: '39', severity: 'mild' }]);
  }

  const changed = (ts: number, fields: object) => {
    const times = Object.keys(fields).map((name) => [name, ts]);
    return { ...record, ...fields, _at: { record: ts, ...Object.fromEntries(times) } };
  };
  await fold(
    changed(at + 40, { severity: 'bad' }),
    { ...phone, op: 'delete', updatedAt: at + 50 },
    changed(at + 60, { title: 'Better' }),
  );
  expect(state.events).toMatchObject([{ title: 'Better', severity: 'bad', _at: { severity: at + 40 } }]);

  // Deleted for good, and changed where a phone had written it since, before the phone hid it.
  await fold(
    { kind: 'event-del', eventId: 'flu', id: 'd', ts: at + 70 },
    changed(at + 80, { title: 'Well' }),
  );
  expect(state.events).toEqual([]);
  await fold(
    { ...phone, op: 'delete', updatedAt: at + 78 },
    { ...changed(at + 80, { title: 'Well' }), _healthUpdatedAt: at + 75 },
  );
  expect(state.events).toMatchObject([{ title: 'Well' }]);
});

test('a health record of his that he deletes after a phone wrote it again is gone, whichever arrives first', async () => {
  const at = Date.now() - 60_000;
  const phone = { kind: 'health-op', id: 'flu', _role: 'admin' };
  const written = (updatedAt: number) => ({ ...phone, title: 'Flu', scope: 'shared', updatedAt });
  const deleted = { kind: 'event-del', id: 'd', eventId: 'flu', ts: at + 30, _role: 'coparent' };
  await fold(
    { id: 'flu', type: 'health-record', scope: 'shared', addedAt: at, _role: 'coparent' },
    { ...phone, op: 'delete', updatedAt: at + 10 },
    deleted,
    written(at + 20),
  );
  expect(state.events).toEqual([]);
  await fold(written(at + 40));
  expect(state.events).toMatchObject([{ title: 'Flu' }]);
});

test('a health record goes out again once a phone’s older words of it arrive: whoever had deleted it took no change until these', async () => {
  const at = Date.now() - 60_000;
  const cut = { id: 'cut', type: 'health-record', scope: 'shared', severity: 'mild' } as const;
  state.events = [{ ...cut, _at: { record: at + 30, severity: at + 30 } }];
  await fold({ kind: 'health-op', id: 'cut', title: 'Cut', scope: 'shared', updatedAt: at + 10 });
  expect(state.events).toMatchObject([{ title: 'Cut', severity: 'mild', _untold: ['all'] }]);
});

test('a date that is deleted here in the millisecond in which it was changed elsewhere is deleted there too', async () => {
  const deleted: unknown[] = [];
  fakeBridge({
    'calendar:delete-event': (id, at) => (deleted.push(at), { ok: true, tombstone: { id, at: at! } }),
  });
  state.calendar = { events: [], deleted: [{ id: 'swim', at: 9 }] };
  const renamed = { kind: 'calendar', id: 'swim', title: 'Swimming', updatedAt: 9 };
  // What travels has its id and this time for a name.
  await fold(renamed, renamed);
  expect([state.calendar, deleted]).toEqual([{ events: [], deleted: [{ id: 'swim', at: 10 }] }, [10]]);
});

test('a list item that was deleted after its last change stays deleted', async () => {
  const item = (id: string, ts: number) => ({
    kind: 'list-op',
    id: `i-${number++}`,
    ts,
    domain: 'todo',
    op: 'item',
    item: { id, text: 'Milk', updatedAt: ts },
  });
  const del = (itemId: string, ts: number) => ({
    kind: 'list-op',
    id: `d-${number++}`,
    ts,
    domain: 'todo',
    op: 'del',
    itemId,
  });
  const [early, late] = [Date.now() - 5, Date.now()];
  await fold(del('t1', late), item('t1', early), item('t2', late), del('t2', early));
  emitListOp({ domain: 'todo', op: 'del', itemId: 't3' });
  // A full copy tells how things were when the item was last changed.
  await fold({ ...item('t3', 7), id: 'seed-i-todo-t3', ts: Date.now() + 1000 });
  expect(state.lists.todo.items.map(({ id }) => id)).toEqual(['t2']);
});

test('half a line for a list that another device deletes holds the page no longer', async () => {
  state.lists.shopping = { cats: [{ id: 'c1', name: 'Boat' }], items: [] };
  document.body.innerHTML =
    '<section class="view screen active"><p data-key="c1"><input></p><p data-key="c2"><input></p></section>';
  const fields = [...document.querySelectorAll('input')];
  for (const field of fields) field.value = 'Rop';
  await fold({ kind: 'list-op', domain: 'shopping', op: 'delContainer', containerId: 'c1', id: 'd', ts: 9 });
  expect(fields.map(({ value }) => value)).toEqual(['', 'Rop']);
});

test('a list that was deleted elsewhere and renamed here later stays, and what is on it goes out again', async () => {
  const del = { kind: 'list-op', domain: 'wishlist', op: 'delContainer', containerId: 'ava' };
  const container = { id: 'ava', name: 'Ava Marie' };
  state.lists.wishlist = {
    lists: [container],
    items: [
      { id: 'bell', listId: 'ava' },
      { id: 'soap', listId: 'nana' },
    ],
  };
  emitListOp({ domain: 'wishlist', op: 'container', container });
  await fold({ ...del, id: 'too late', ts: 5 });
  expect(state.lists.wishlist.lists).toEqual([container]);
  expect(state.listOps.slice(1)).toMatchObject([{ op: 'item', item: { id: 'bell' } }]);

  await fold({ ...del, id: 'later', ts: Date.now() + 1000 });
  expect([state.lists.wishlist.lists, state.listOps.length]).toEqual([[], 2]);

  // A private one is this computer's own, whatever the others do with the copy they had of it.
  const mine = { id: 'mine', name: 'For Ben', scope: 'private' as const };
  state.lists.wishlist.lists = [mine];
  const shown = { kind: 'list-op', domain: 'wishlist', op: 'container', id: 'shown', ts: Date.now() + 1000 };
  await fold(
    { ...shown, container: { ...mine, scope: 'shared' } },
    { ...del, id: 'gone', containerId: 'mine' },
  );
  expect(state.lists.wishlist.lists).toEqual([mine]);
});

test('the lists that a newcomer begins with leave the family’s as they are, and give way to them', async () => {
  const { wishlist } = state.lists;
  const names = () => state.lists.wishlist.lists.map(({ name }) => name);
  tellOfFirstList('wishlist', { id: 'wl-seed-ava', name: 'Ava' });
  const begun = state.listOps.pop()!;
  wishlist.lists = [{ id: 'wl-seed-ava', name: 'Ava Marie' }];
  await fold(begun);
  expect(names()).toEqual(['Ava Marie']);
  await fold({
    kind: 'list-op',
    id: 'gone',
    ts: 5,
    domain: 'wishlist',
    op: 'delContainer',
    containerId: 'wl-seed-ava',
  });
  await fold(begun);
  expect(names()).toEqual([]);

  wishlist.lists = [{ id: 'wl-seed-theo', name: 'Theo' }];
  const container = { id: 'wl-seed-theo', name: 'Theo Ben' };
  await fold({
    kind: 'list-op',
    id: 'seed-c-wishlist-theo',
    ts: 0,
    domain: 'wishlist',
    op: 'container',
    container,
  });
  expect(names()).toEqual(['Theo Ben']);
});

test('changes that overtook their moment wait for it', async () => {
  const photo = { kind: 'photo-edit', eventId: 'late', photo: '/edited.jpg', editedAt: 5 };
  await fold(cap('late', 3, 'Corrected'), photo, cap('late', 4, 'Corrected again'));
  expect(state.events).toEqual([]);
  await fold({ id: 'late', text: 'Corected', photo: '/a.jpg', _role: 'coparent' });
  expect(state.events).toMatchObject([
    { id: 'late', text: 'Corrected again', photo: '/edited.jpg', origPhoto: '/a.jpg' },
  ]);
  expect([state.config._earlyChanges, arrivals.news.moments]).toEqual([[], 1]);

  // Filed where he may not look any more: once it is here, he hears where it stands.
  state.config.folderVisibility = { diary: { visibility: 'custom' } };
  const filed = {
    kind: 'event-folder',
    id: 'f',
    ts: 5,
    eventId: 'his',
    folderId: 'diary',
    _role: 'coparent',
  };
  await fold(filed, { id: 'his', folderId: null, _role: 'coparent' });
  expect(state.events.at(-1)).toMatchObject({ id: 'his', folderId: null });
  expect(state.listOps.at(-1)).toMatchObject({ kind: 'event-folder', eventId: 'his', folderId: null });
});

test('a change that only a later version knows makes no moment, and counts once this is one', async () => {
  const chore = { kind: 'chore-op', id: 'op-1', ts: 5, chore: { id: 'dishes' }, _role: 'coparent' };
  // A phone may say that a moment is of no kind.
  await fold(chore, { kind: null, id: 'm1', text: 'First steps' });
  expect(texts()).toEqual(['First steps']);
  // As a version kept it that knew nothing of contacts.
  const contact = { kind: 'people-op', id: 'op-2', ts: 5, person: { id: 'p1', name: 'Nana', updatedAt: 5 } };
  state.config._earlyChanges!.push({ ...contact, isOfLater: true } as never);
  await foldWaiting(arrivals);
  expect([state.people, state.config._earlyChanges]).toMatchObject([[{ name: 'Nana' }], [chore]]);

  // Nor is what is on a list lost that there isn't yet, and an update that never comes costs nothing that is waited for here.
  const packing = (id: string) => ({ kind: 'list-op', id, ts: 5, domain: 'packing', op: 'item' });
  const long = { id: 'tent', text: 'x'.repeat(900_000) };
  const first = cap('on its way', 5, 'At the lake');
  await fold(
    first,
    ...['op-3', 'op-4', 'op-5'].map((id) => ({ ...packing(id), item: long })),
    packing('op-6'),
  );
  const waiting = state.config._earlyChanges!.map(({ id }) => id);
  expect(waiting).toEqual(['op-1', first.id, 'op-4', 'op-5', 'op-6']);
});

test('a child that was deleted here and changed elsewhere comes back whole or not at all', async () => {
  const told = (ts: number, child: object) => ({
    kind: 'family-op',
    id: `c${ts}`,
    ts,
    child: { id: 'ava', ...child },
  });
  state.family = [{ id: 'ava', name: 'Ava' }];
  await fold(told(5, { _deleted: true }), told(9, { notes: 'Nuts!' }));
  expect(state.family).toEqual([]);
  await fold(told(8, { name: 'Ava', dob: '', notes: '' }));
  expect(state.family).toMatchObject([{ id: 'ava', name: 'Ava', notes: 'Nuts!' }]);
});

test('the photo of what another device deletes or pictures anew goes, but not that of a note which may be shared again', async () => {
  const purged: string[] = [];
  fakeBridge({
    'photo:thumb': () => ({ ok: false, error: 'none' }),
    'media:purge-deleted': ({ eventId, paths }) => {
      purged.push(...paths.map((path) => `${eventId}${path}`));
      return { ok: true, removed: [], kept: [] };
    },
  });
  localStorage.setItem('kh-drained-media', JSON.stringify({ 'lc-1-px': '/small.jpg' }));
  state.lettersCards.items = {
    'lc-1': { id: 'lc-1', photo: '/letter.jpg' },
    'lc-2': { id: 'lc-2', photo: '/old.jpg' },
  };
  state.lists.notes.items = [{ id: 'nt-1', photo: '/note.jpg' }];
  state.lists.recipes.items = [{ id: 'ri-1', listId: 'rl-1', photo: '/dish.jpg' }];
  state.lists.recipes.lists = [{ id: 'rl-1', name: 'Cakes' }];
  const told = (op: object) => ({ kind: 'list-op', id: `x-${number++}`, ts: Date.now(), ...op });
  const item = { id: 'lc-2', photo: 'data:image/jpeg;base64,AA', updatedAt: Date.now() };
  await fold(
    told({ domain: 'letters', op: 'del', itemId: 'lc-1' }),
    told({ domain: 'letters', op: 'item', item }),
    told({ domain: 'notes', op: 'del', itemId: 'nt-1' }),
    told({ domain: 'recipes', op: 'delContainer', containerId: 'rl-1' }),
  );
  purgeDeleted();
  await letGo();
  expect(state.lists.notes.items).toEqual([]);
  expect(purged.toSorted()).toEqual(['/dish.jpg', '/old.jpg', 'lc-1/letter.jpg', 'lc-1/small.jpg']);
});

test('only files of moments that are really deleted go, and once that is saved', async () => {
  const purged: string[][] = [];
  fakeBridge({
    'media:purge-deleted': ({ eventId, paths }) => {
      purged.push([eventId, ...(paths as string[])]);
      return { ok: true, removed: [], kept: [] };
    },
  });
  localStorage.setItem('kh-drained-media', JSON.stringify({ elsewhere: '/drained.jpg' }));
  state.events = [
    { id: 'photo', photo: '/edited.jpg', origPhoto: '/orig.jpg' },
    { id: 'flag', photo: 1 },
    { id: 'hers', photo: '/kept.jpg', _role: 'admin' },
  ];
  const del = (eventId: string, _role: string) => ({
    kind: 'event-del',
    id: `x-${number++}`,
    ts: 1,
    eventId,
    _role,
  });
  await fold(del('photo', 'admin'), del('flag', 'admin'), del('hers', 'coparent'));
  await fold(del('elsewhere', 'coparent'), del('elsewhere', 'admin'));
  expect(purged).toEqual([]);
  purgeDeleted();
  await letGo();
  expect([purged, state.events.map(({ id }) => id)]).toEqual([
    [
      ['photo', '/edited.jpg', '/orig.jpg'],
      ['elsewhere', '/drained.jpg'],
    ],
    ['hers'],
  ]);
});

test('a folder’s reach is taken over without an echo, and a card keeps the picture that is here', async () => {
  const reach = (to: string, ts: number) => ({
    kind: 'folder-reach-op',
    id: `r-${ts}`,
    ts,
    folderId: 'f1',
    reach: to,
  });
  await fold(reach('local', 1));
  expect([state.config.folderReach, arrivals.settings, state.listOps]).toEqual([{ f1: 'local' }, true, []]);
  arrivals.settings = false;
  await fold(reach('local', 2));
  expect(arrivals.settings).toBe(false);

  state.events = [{ id: 'm1', photo: '/here.jpg', lcItemId: 'lc-m1' } as Moment];
  const card = { id: 'lc-m1', text: 'For Nana', photo: 'C:\\there.jpg', updatedAt: 1 };
  await fold({ kind: 'list-op', id: 'card', ts: 1, domain: 'letters', op: 'item', item: card });
  expect(state.lettersCards.items['lc-m1']?.photo).toBe('/here.jpg');
});

test('what fails for one op keeps none of the others from being folded', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  fakeBridge({ 'storage:set': () => true, 'diag:log-error': () => ({ ok: true }) as never });
  const folder: FolderOp = { kind: 'folder-op', id: 'f', folder: { id: 'f1', name: 'School' } };
  await fold({ kind: 'file-email-op', relayId: 'r1' }, { kind: 'nonsense' }, folder, {
    id: 'm1',
    text: 'Here',
  });
  expect([texts(), state.config.folders?.map(({ id }) => id)]).toEqual([['Here'], ['f1']]);
  vi.restoreAllMocks();
});

test('a card goes with its moment, whichever filing arrives first and though the moment is gone', async () => {
  const card = (id: string) => ({
    kind: 'list-op',
    domain: 'letters',
    op: 'item',
    id: `card ${id}`,
    ts: 5,
    item: { id: `lc-${id}`, updatedAt: 5 },
  });
  const filing = (eventId: string, ts: number, folderId: string) => ({
    kind: 'event-folder',
    id: `${eventId} ${ts}`,
    ts,
    eventId,
    folderId,
  });
  state.lettersCards.items = {};
  state.events = [{ id: 'm1', folderId: 'gallery' }];
  state.listOps = [filing('m1', 9, 'gallery') as never];
  await fold(card('m1'), filing('m1', 5, 'letters'));
  expect(state.events[0]?.folderId).toBe('gallery');
  // It has left the letters with its card, also where it arrives there only after that.
  state.events.push({ id: 'm5', folderId: 'gallery' });
  const ended = { kind: 'list-op', id: 'end', ts: 7, domain: 'letters', op: 'del', itemId: 'lc-m5' };
  await fold(ended, filing('m5', 5, 'letters'));
  expect(state.events[1]?.folderId).toBeNull();

  state.config.deletedMoments = { m2: 7, m3: 7 };
  await fold(card('m2'), filing('m2', 5, 'letters'), filing('m2', 9, 'gallery'), card('m2'));
  expect(state.lettersCards.items).toEqual({});
  // Whoever heard of the filing before the deletion has made a card.
  await fold(filing('m3', 9, 'letters'));
  expect(state.listOps.at(-1)).toMatchObject({ op: 'del', itemId: 'lc-m3' });
  // So it was if an older card of the moment had gone by then.
  const told = state.listOps.length;
  state.config.deletedMoments['m4'] = 12;
  const gone = { kind: 'list-op', id: 'gone m4', ts: 7, domain: 'letters', op: 'del', itemId: 'lc-m4' };
  await fold(gone, filing('m4', 5, 'letters'), filing('m4', 9, 'letters'), filing('m4', 9, 'letters'));
  expect(state.listOps.slice(told)).toMatchObject([{ op: 'del', itemId: 'lc-m4' }]);
});

test('what a parent chose while the disk was slow stands against an older change that arrives meanwhile', async () => {
  let written = (_ok: boolean): void => undefined;
  const disk = new Promise<boolean>((resolve) => (written = resolve));
  fakeBridge({ 'storage:set': () => disk });
  const folders = [{ id: 'f-slow', name: 'Surprises', type: 'custom' }];
  Object.assign(state, {
    config: { folders, folderVisibility: { 'f-slow': { visibility: 'family' } } },
    events: [{ id: 'm-slow', text: '', photo: 'a.jpg', scope: 'shared' }],
  });
  const choosing = setFolderVisibility('f-slow', { visibility: 'custom' });
  const writing = updateEventText('m-slow', 'First steps');
  await fold(
    { kind: 'folder-vis-op', id: 'late-vis', ts: 5, folderId: 'f-slow', visibility: 'family' },
    cap('m-slow', 5, 'Frist'),
  );
  written(true);
  await Promise.all([choosing, writing]);

  expect([isKeptToAdmin('f-slow'), texts()]).toEqual([true, ['First steps']]);
  expect(state.listOps).toEqual([
    expect.objectContaining({ kind: 'folder-vis-op', visibility: 'custom' }),
    expect.objectContaining({ kind: 'event-cap', text: 'First steps' }),
  ]);
});

test('a hidden folder stays hidden, however late its sharing arrives and however often', async () => {
  const now = Date.now();
  const folder = (ts: number, fields: object) => ({
    kind: 'folder-op',
    id: `f-${number++}`,
    ts,
    folder: { id: 'diary', ...fields },
    _role: 'admin',
  });
  const shared = folder(now - 9, { name: 'Diary', visibility: 'family' });
  const hide = { kind: 'folder-vis-op', id: 'hide', ts: now - 5, folderId: 'diary', visibility: 'custom' };
  // Hidden before it is known, and renamed by the other parent, who doesn't say who sees it.
  await fold(hide, { ...folder(now - 4, { name: 'Dairy' }), _role: 'coparent' });
  for (let i = 0; i < 600; i++) await fold(cap(`other ${i}`, now, ''));
  await fold(shared, { ...hide, id: 'his', ts: now, visibility: 'family', _role: 'coparent' });
  expect([isKeptToAdmin('diary'), state.config.folders?.map(({ name }) => name)]).toEqual([true, ['Diary']]);
  await fold({ ...hide, id: 'show', ts: now - 1, visibility: 'family' });
  expect(isKeptToAdmin('diary')).toBe(false);
});

test('what a folder keeps back stays in it when a phone deletes the folder, or writes the health record anew', async () => {
  state.config.folders = ['here', 'hers', 'ours'].map((id) => ({ id, name: id }));
  state.config.folderReach = { here: 'local' };
  state.config.folderVisibility = { hers: { visibility: 'custom' } };
  const record = { type: 'health-record', scope: 'shared' } as const;
  state.events = ['here', 'hers', 'ours'].map((id) => ({ id, folderId: id, ...record }));
  const ids = state.events.map(({ id }) => id);
  await fold(...ids.map((id) => ({ kind: 'health-op', id, text: 'Rash', scope: 'shared', updatedAt: 5 })));
  expect(state.events.map(({ text, folderId }) => `${text} ${folderId}`)).toEqual([
    'Rash here',
    'Rash hers',
    'Rash health',
  ]);
  // A computer that was off may have it elsewhere still, and is told.
  expect(state.events.map(everChanged)).toEqual([[], [], ['event-folder']]);
  state.events[2]!.folderId = 'ours';
  await fold(
    ...ids.map((id) => ({ kind: 'folder-op', id: `gone ${id}`, ts: 9, folder: { id, _deleted: true } })),
  );
  expect(state.config.folders.map(({ id }) => id)).toEqual([]);
  expect(state.events.map(({ folderId }) => folderId)).toEqual(['here', 'hers', null]);
  expect(state.events.map((moment) => mayLeave(moment, 'both parents'))).toEqual([false, false, true]);
  // Somebody had shared it before that.
  await fold({ kind: 'folder-reach-op', id: 'late', ts: 7, folderId: 'here', reach: 'cloud' });
  expect(state.events.map(({ folderId }) => folderId)).toEqual([null, 'hers', null]);
  await fold({ kind: 'folder-vis-op', id: 'shown', ts: 8, folderId: 'hers', visibility: 'family' });
  expect(state.events.map(({ folderId }) => folderId)).toEqual([null, null, null]);
});

test('a co-parent’s deletion of a folder that isn’t here yet is judged when it is', async () => {
  const made = (id: string, _role: string) => ({
    kind: 'folder-op',
    id,
    ts: 5,
    folder: { id, name: id },
    _role,
  });
  const gone = (id: string) => ({
    kind: 'folder-op',
    id: `no ${id}`,
    ts: 9,
    folder: { id, _deleted: true },
    _role: 'coparent',
  });
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  await fold(gone('hers'), gone('his'), made('hers', 'admin'), made('his', 'coparent'));
  expect(state.config.folders?.map(({ id }) => id)).toEqual(['hers']);
  vi.restoreAllMocks();
});

test('the calendar keeps what the rules made of a change, and his old copy of a private event changes nothing', async () => {
  const kept: object[] = [];
  fakeBridge({ 'calendar:upsert-event': (event) => (kept.push(event), event as never) });
  const [swim, party] = [
    { id: 'swim', scope: 'shared' as const, updatedAt: 5 },
    { id: 'party', scope: 'private' as const, notes: 'The present is in the loft', updatedAt: 5 },
  ];
  state.calendar = { events: [swim, party], deleted: [] };
  const tick = (id: string) => ({ kind: 'calendar', id, done: true, updatedAt: 9, _role: 'coparent' });
  await fold(tick('party'), { ...tick('swim'), scope: 'private' });
  expect(state.calendar.events).toEqual([{ ...swim, done: true, updatedAt: 9 }, party]);
  expect(kept).toEqual([{ ...swim, done: true, updatedAt: 9 }]);

  // Nor does a to-do of both take it along when he ticks that off.
  const wrap = { id: 'td-1', listId: 'tl-1', calEventId: 'party', updatedAt: 5 };
  Object.assign(state.lists.todo, { lists: [{ id: 'tl-1' }], items: [wrap] });
  const item = { ...wrap, done: true, updatedAt: 9 };
  await fold({ kind: 'list-op', id: 'tick', ts: 9, domain: 'todo', op: 'item', item, _role: 'coparent' });
  expect([state.lists.todo.items[0]?.done, state.calendar.events.length]).toEqual([true, 2]);
});

test('a to-do’s entry in the calendar follows a phone, and what was done to the entry itself stands', async () => {
  fakeBridge({
    'storage:set': () => true,
    'calendar:upsert-event': (event) => event as never,
    'calendar:delete-event': (id, at) => ({ ok: true, tombstone: { id, at: at ?? 0 } }),
  });
  const todo = {
    id: 'td-9',
    listId: 'tl-9',
    text: 'Dentist',
    due: '2026-06-14',
    calEventId: 'due-9',
    updatedAt: 5,
  };
  const entry = { id: 'due-9', title: 'Dentist', date: '2026-06-14', notes: 'Bring the card', updatedAt: 5 };
  Object.assign(state.lists.todo, { lists: [{ id: 'tl-9' }], items: [todo] });
  state.calendar = { events: [entry], deleted: [] };
  const change = (updatedAt: number, fields: object) => {
    const item = { ...state.lists.todo.items[0], ...fields, updatedAt };
    return { kind: 'list-op', id: `phone-${updatedAt}`, ts: updatedAt, domain: 'todo', op: 'item', item };
  };
  await fold(change(20, { due: '2026-06-20', time: '09:30' }));
  expect(state.calendar.events).toMatchObject([
    { ...entry, date: '2026-06-20', time: '09:30', updatedAt: 6 },
  ]);
  // Written before that on the other computer, and only heard of now.
  const theirs = { ...entry, notes: 'Bring both cards', date: '2026-06-20', updatedAt: 10 };
  await fold({ ...theirs, kind: 'calendar' }, change(30, { color: 'red' }));
  expect(state.calendar.events).toMatchObject([{ ...theirs, time: '09:30', updatedAt: 11 }]);

  // The phone colours it before it hears that she has moved the entry twice.
  const old = structuredClone(state.lists.todo.items[0]!);
  const moveTo = (date: string) => changeCalEvent('due-9', () => ({ date }));
  await moveTo('2026-06-21');
  await moveTo('2026-06-22');
  const [later, ahead] = [state.lists.todo.items[0]!, Date.now() + 60_000];
  expect(later.due).toBe('2026-06-22');
  state.listOps = [];
  await fold({ ...change(ahead, {}), item: { ...old, color: 'green', updatedAt: ahead } });
  const both = { color: 'green', due: '2026-06-22', updatedAt: ahead + 1 };
  expect(state.lists.todo.items).toMatchObject([both]);
  expect(state.listOps).toMatchObject([{ domain: 'todo', item: both, ts: ahead + 1 }]);
  expect(state.calendar.events).toMatchObject([{ date: '2026-06-22' }]);
  // Once it has, it may well go back to an earlier day.
  await fold(change(ahead + 9, { due: '2026-06-21' }));
  expect([state.lists.todo.items[0]?.due, state.calendar.events[0]?.date]).toEqual([
    '2026-06-21',
    '2026-06-21',
  ]);

  // It moves the entry itself too, and leaves the to-do as it is.
  const says = () =>
    [state.lists.todo.items[0]!, state.calendar.events[0]!].map(({ due, date }: any) => due ?? date);
  const moved = (date: string, updatedAt: number) => ({ ...entry, date, updatedAt, kind: 'calendar' });
  await fold(moved('2026-06-25', ahead + 12), moved('2026-06-24', ahead + 11));
  expect(says()).toEqual(['2026-06-25', '2026-06-25']);

  await fold(change(ahead + 20, { due: '' }));
  expect(state.calendar.events).toEqual([]);
  // A new date brings it back, also there.
  await fold(change(ahead + 30, { text: 'Dentist for Ava', time: undefined }));
  expect(state.calendar.events).toEqual([]);
  await fold(change(ahead + 40, { due: '2026-06-28' }));
  expect(state.calendar.events).toMatchObject([
    { id: 'due-9', title: 'Dentist for Ava', date: '2026-06-28' },
  ]);
});

test('a to-do that was deleted before a phone renamed its date stays, and whoever deleted it hears so', async () => {
  fakeBridge({ 'storage:set': () => true, 'calendar:upsert-event': (event) => event as never });
  const item = { id: 'td-4', listId: 'tl-4', text: 'Dentist', calEventId: 'due-4', updatedAt: 5 };
  Object.assign(state.lists.todo, { lists: [{ id: 'tl-4' }], items: [item] });
  state.calendar = { events: [{ id: 'due-4', title: 'Dentist', updatedAt: 5 }], deleted: [] };
  await fold(
    { kind: 'calendar', id: 'due-4', title: 'Dentist at 9', updatedAt: 9 },
    { kind: 'list-op', domain: 'todo', op: 'del', itemId: 'td-4', id: 'del', ts: 8 },
  );
  expect(state.listOps).toMatchObject([{ op: 'item', item: { text: 'Dentist at 9' }, ts: 9 }]);
});

test.each(['td-8', 'seed-i-todo-td-8'])(
  'a to-do that arrives as %s after its entry was changed says the same as that',
  async (id) => {
    Object.assign(state.lists.todo, { lists: [{ id: 'tl-8' }], items: [] });
    state.calendar = { events: [{ id: 'due-8', title: 'Dentist at 9', updatedAt: 9 }], deleted: [] };
    const item = { id: 'td-8', listId: 'tl-8', text: 'Dentist', calEventId: 'due-8', updatedAt: 5 };
    await fold({ kind: 'list-op', id, ts: 5, domain: 'todo', op: 'item', item });
    expect(state.lists.todo.items).toMatchObject([{ text: 'Dentist at 9', updatedAt: 9 }]);
  },
);

test('what she writes on her other computer isn’t told as come from her phone', async () => {
  const moment = { text: 'First steps', _role: 'admin' };
  await fold({ ...moment, id: 'typed', _sentAt: Date.now() }, { ...moment, id: 'snapped' });
  expect([texts().length, arrivals.news.own]).toEqual([2, 1]);
});

test('a full copy of the family is no news', async () => {
  fakeBridge({ 'calendar:upsert-event': (event) => event as never });
  const list = { kind: 'list-op', domain: 'todo', op: 'item', _role: 'coparent' };
  const date = { kind: 'calendar', title: 'Swimming', date: '2027-01-05', updatedAt: 5, _role: 'coparent' };
  const told = (id: string) => ({ ...list, id, ts: 5, item: { id: `td-${id}`, text: 'Tent', updatedAt: 5 } });
  await fold(told('seed-i-todo-a'), { ...date, id: 'cal-a', _made: 'coparent' });
  expect([arrivals.news.list, arrivals.news.cal]).toEqual([0, 0]);
  await fold(told('b'), { ...date, id: 'cal-b' });
  expect([arrivals.news.list, arrivals.news.cal]).toEqual([1, 1]);
});

test('a caption from a clock that is a day ahead silences nobody, and is corrected there too', async () => {
  const tomorrow = Date.now() + 86_400_000;
  state.events = [{ id: 'm9' }];
  const ahead = cap('m9', tomorrow, 'Frist');
  await fold(cap('m9', Date.now(), 'Early'), ahead);
  expect(texts()).toEqual(['Frist']);
  await fold(cap('m9', Date.now() + 1, 'Second'));
  expect(texts()).toEqual(['Second']);
  emitSyncOp({ kind: 'event-cap', eventId: 'm9', text: 'First' });
  expect(state.listOps.at(-1)?.ts).toBeGreaterThan(tomorrow);
  await fold(ahead);
  expect(texts()).toEqual(['Second']);
});

test.each([
  ['before', 6],
  ['in the same millisecond as', 7],
])('a contact keeps what was changed %s a phone turned the newsletter on, in either order', async (_, ts) => {
  const person = { id: 'nan', name: 'Nan', email: 'nan@mail.example', canReceive: false };
  const edit = { kind: 'people-op', id: 'p2', ts, person: { ...person, mobile: '1', updatedAt: ts } };
  const turnOn = { kind: 'people-nl-op', id: 'nl', ts: 7, email: 'Nan@mail.example', subscribed: true };
  for (const ops of [
    [edit, turnOn],
    [turnOn, edit],
  ]) {
    state.people = [{ ...person, updatedAt: 5 }];
    await fold(...ops, ...ops);
    expect(state.people).toMatchObject([{ mobile: '1', canReceive: true, updatedAt: 7 }]);
  }
  // On the other parent's computer too, where the admin's change wins a tie.
  for (const isCoParent of [false, true]) {
    Object.assign(state, { people: [], config: { isCoParent } });
    await fold({ ...edit, id: 'p3', person: { ...person, updatedAt: 8 } }, { ...turnOn, _role: 'admin' });
    expect(state.people).toMatchObject([{ canReceive: false, updatedAt: 8 }]);
  }
  // A full copy may tell of one that was deleted here since.
  state.people = [];
  await fold({ ...turnOn, id: 'seed-nl-nan' });
  expect(state.people).toEqual([]);
});

test('who left the contacts before this computer joined is still named on photos', async () => {
  const person = { id: 'nana', _deleted: true, updatedAt: 5, name: 'Nana Rose' };
  await fold({ kind: 'people-op', id: 'seed-del-nana', ts: 5, person });
  expect(namesOf(['nana'])).toEqual(['Nana Rose']);
});

test.each([true, false])(
  'a contact that comes back gets the newsletter as was said last: %s',
  async (subscribed) => {
    const person = { id: 'nan', name: 'Nan', email: 'nan@mail.example', canReceive: !subscribed };
    state.people = [{ ...person, updatedAt: 5 }];
    const told = (ts: number, more: object) => ({
      kind: 'people-op',
      id: `nan ${ts}`,
      ts,
      person: { ...more, updatedAt: ts },
    });
    await fold(
      { kind: 'people-nl-op', id: 'switch', ts: 9, email: person.email, subscribed },
      told(7, { id: 'nan', _deleted: true }),
    );
    expect(state.people).toEqual([]);
    await fold(told(8, person));
    expect(state.people).toMatchObject([{ name: 'Nan', canReceive: subscribed }]);
  },
);

test.each([
  ['shopping', 'container', 'delContainer'],
  ['notes', 'item', 'del'],
] as const)(
  'what was hidden in %s and is shared again by a clock far ahead stays',
  async (domain, op, del) => {
    const [now, ahead] = [Date.now(), Date.now() + 3_600_000];
    const change = { kind: 'list-op', domain, _role: 'admin' };
    const written = (ts: number, more = {}) => ({
      ...change,
      op,
      [op]: { id: 'l-1', updatedAt: ts },
      ts,
      ...more,
    });
    const deleted = (ts: number) => ({ ...change, op: del, containerId: 'l-1', itemId: 'l-1', ts });
    const held = () => [...state.lists.shopping.cats, ...state.lists.notes.items].map(({ id }) => id);
    // Both parents had hidden it, and that arrives after all else.
    await fold(
      written(ahead + 1, { again: ahead }),
      written(now - 2000),
      deleted(ahead),
      deleted(now - 1000),
    );
    expect(held()).toEqual(['l-1']);
    await fold(deleted(now + 60_000));
    expect(held(), 'deleted on a phone since').toEqual([]);
  },
);

test('phones can read the time of what is written right after a deletion from a clock that is ahead', async () => {
  const updatedAt = Date.now() + 60_000;
  await fold({ kind: 'health-op', id: 'h1', op: 'delete', updatedAt });
  emitSyncOp({ kind: 'event-cap', eventId: 'm1', text: 'Hello' });
  expect(state.listOps.at(-1)?.ts).toBe(updatedAt);
});
