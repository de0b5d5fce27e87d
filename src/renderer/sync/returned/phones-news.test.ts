// @vitest-environment happy-dom
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import type { Moment } from '../../../shared/document';
import { fakeBridge } from '../../core/fake-bridge';
import { ensureLettersCards, ensureLists, ensureMemory, state } from '../../core/state';
import { _sync } from '../../core/sync-state';
import { becomesAuthor } from '../../sharing/author';
import { readPhonesCopy } from '../../sharing/lacking';
import { noArrivals } from '../arrivals';
import { foldOp } from '../fold';
import { askForCopy, isFromPhones, phonesNews } from './phones-news';
import { buildPhoneSnapshot } from '../snapshot/build';

const backedUp = Date.now() - 9_000_000;
const since = backedUp + 1000;
let copy: unknown;
/** By this computer's clock. */
let writtenAt: number | undefined;
let asked: number;
const DAY = 86_400_000;

beforeEach(() => {
  asked = 0;
  fakeBridge({
    'storage:set': () => true,
    'relay:seed-request': () => ({ ok: true, pending: ++asked > 0 }),
    'photo:thumb': () => ({ ok: true, dataUrl: 'data:small' }),
    'calendar:upsert-event': (event) => event as never,
    'calendar:delete-event': (id, at = 0) => ({ ok: true, tombstone: { id, at } }),
    'media:purge-deleted': () => ({ ok: true, removed: [], kept: [] }),
    'relay:snapshot-read': () => ({
      ok: true,
      snapshot: copy as Record<string, unknown>,
      writtenAt,
    }),
  });
  writtenAt = undefined;
  state.config = {
    folders: [{ id: 'f1', name: 'School' }],
    folderVisibility: { f1: { visibility: 'custom', parentIds: [] } },
    _toldPhonesAt: backedUp,
  };
  Object.assign(state, { lists: null, lettersCards: null, memory: null, listOps: [], newsletters: [] });
  ensureLists();
  ensureLettersCards();
  ensureMemory();
  state.family = [{ id: 'kid-ava', name: 'Ava', dob: '2019-03-02', _at: { name: 5 } }];
  state.people = [{ id: 'nana', name: 'Nana', updatedAt: 5 }];
  state.calendar = {
    events: [
      { id: 'swim', title: 'Swim', date: '2026-07-01', scope: 'private', updatedAt: 5 },
      { id: 'dentist', title: 'Dentist', date: '2026-07-02', srcUid: 'kept', updatedAt: 5 } as never,
      { id: 'cancelled', title: 'Cancelled', date: '2026-07-03', updatedAt: 5 },
    ],
    deleted: [],
  };
  state.lists.todo.lists.push({ id: 'tl-home', name: 'Home', updatedAt: 5 } as never);
  state.lettersCards.folders['lcf-1'] = { id: 'lcf-1', name: 'Box', updatedAt: 5 };
  state.lists.todo.items = [
    { id: 'td-1', listId: 'tl-home', text: 'Bins', updatedAt: 5 },
    { id: 'td-2', listId: 'tl-home', text: 'Ticked off for good', updatedAt: 5 },
  ];
  state.events = [
    { id: 'first', text: 'Old words', tags: ['nana'], addedAt: 5, _at: { text: 5, folderId: 5 } },
    { id: 'mistake', text: 'Deleted since', addedAt: 5 },
    {
      id: 'h-0',
      type: 'health-record',
      title: 'Rash',
      text: 'On the arm',
      scope: 'shared',
      _at: { title: 5 },
    },
  ];
});

/** What the stolen computer did after its last backup, and told the phones. */
async function goOn(): Promise<void> {
  const { config, calendar, lists } = state;
  state.events = [
    { ...state.events[0]!, text: 'New words', folderId: 'f1' },
    { ...state.events[2]!, title: 'Chickenpox', text: '', scope: 'private' },
    { id: 'later', text: 'Later', photo: '/later.jpg', tags: ['nana'], addedAt: since },
    { id: 'film', type: 'video', video: '/film.mp4', addedAt: since },
    { id: 'dose', type: 'medicine', kidId: 'kid-ava', med: { name: 'Drops', dose: '2' }, addedAt: since },
    {
      id: 'h-1',
      type: 'health-record',
      hkind: 'growth',
      title: 'Measured',
      scope: 'private',
      addedAt: since,
    },
  ];
  const gone = { _gone: { 'td-2': since }, _goneAs: { 'td-2': 'todo del' } };
  Object.assign(config, { deletedMoments: { mistake: since }, ...gone });
  config.folders = [
    { id: 'f1', name: 'Big school' },
    { id: 'f2', name: 'Beach', icon: '🏖' },
  ];
  Object.assign(config, {
    healthShare: { 'kid-ava': 'shared' },
    folderVisibility: { f1: { visibility: 'family' } },
  });
  lists.todo.lists = lists.todo.lists.map((list) => ({ ...list, name: 'House' }));
  state.lettersCards.folders['lcf-1'] = { id: 'lcf-1', name: 'Treasures', updatedAt: since };
  Object.assign(config, { holidayRegion: 'NZ', holidayRegionAt: since });
  config.emailTriage = { 'mail-1': { r: { admin: since } } };
  state.family = [
    { ...state.family[0]!, name: 'Ava Rose' },
    { id: 'kid-theo', name: 'Theo' },
  ];
  state.people[0] = { id: 'nana', name: 'Nana', mobile: '0400', updatedAt: since };
  calendar.events = [
    calendar.events[0]!,
    { ...calendar.events[1]!, date: '2026-08-02', updatedAt: since },
    { id: 'judo', title: 'Judo', recurring: 'weekly', recUntil: '2026-08-31', updatedAt: since },
  ];
  calendar.deleted = [{ id: 'cancelled', at: since }];
  lists.todo.items = [{ ...lists.todo.items[0]!, done: true, updatedAt: since }];
  lists.notes.items.push({
    id: 'nt-1',
    text: 'Shoe sizes',
    owner: 'coparent',
    createdAt: since,
    updatedAt: since,
  });
  state.lettersCards.items['lc-1'] = { id: 'lc-1', kind: 'letter', subject: 'For you', updatedAt: since };
  copy = JSON.parse(JSON.stringify(await buildPhoneSnapshot(since + 1000)));
}

/** `_putBackAfter`: what this very computer has told the phones before. */
async function restore(_putBackAfter?: number): Promise<void> {
  const backup = structuredClone({ ...state });
  await goOn();
  Object.assign(state, backup);
  state.config._putBackAfter = _putBackAfter;
  await readPhonesCopy();
  for (const op of await phonesNews()) await fold(op);
}

/** What phones have of these. */
async function withEvents(events: Moment[]): Promise<object> {
  const { events: own } = state;
  state.events = events;
  const made = await buildPhoneSnapshot(since + 1000);
  state.events = own;
  return made;
}

const fold = (op: object) => foldOp({ ...op }, noArrivals('admin'), { silent: true });
const idsOf = (records: readonly { id: string }[]) => records.map(({ id }) => id);

test('a computer that a backup was put back on has what the family did since, and nothing that was deleted', async () => {
  await restore();
  const { events, calendar, lists, people, family, config, lettersCards } = state;
  expect(new Set(idsOf(events))).toEqual(new Set(['first', 'later', 'film', 'dose', 'h-0', 'h-1']));
  const find = (id: string) => events.find((moment) => moment.id === id);
  expect([find('first'), find('later'), find('dose'), find('h-0'), find('h-1')]).toMatchObject([
    { text: 'New words', folderId: 'f1', tags: ['nana'] },
    { text: 'Later', photo: 1 },
    { med: { name: 'Drops', dose: '2' } },
    { title: 'Chickenpox', text: '', scope: 'private' },
    { type: 'health-record', title: 'Measured', scope: 'private' },
  ]);
  expect(calendar.events).toMatchObject([
    { id: 'swim', scope: 'private' },
    { id: 'dentist', date: '2026-08-02', srcUid: 'kept' },
    { id: 'judo', recUntil: '2026-08-31' },
  ]);
  expect(lists.todo.items).toMatchObject([{ id: 'td-1', done: true }]);
  expect(lists.notes.items).toMatchObject([{ id: 'nt-1', owner: 'coparent' }]);
  expect(family).toMatchObject([
    { id: 'kid-ava', name: 'Ava Rose' },
    { id: 'kid-theo', name: 'Theo' },
  ]);
  expect([people[0], lettersCards.items['lc-1']]).toMatchObject([{ mobile: '0400' }, { subject: 'For you' }]);
  expect(config.folders).toMatchObject([
    { id: 'f1', name: 'Big school' },
    { id: 'f2', name: 'Beach' },
  ]);
  expect(config).toMatchObject({
    folderVisibility: { f1: { visibility: 'family' } },
    healthShare: { 'kid-ava': 'shared' },
  });
  expect([lists.todo.lists.at(-1), lettersCards.folders['lcf-1']]).toMatchObject([
    { name: 'House' },
    { name: 'Treasures' },
  ]);
  expect(config).toMatchObject({ holidayRegion: 'NZ', emailTriage: { 'mail-1': { r: { admin: since } } } });
  expect(await phonesNews()).toEqual([]);
});

test('a season keeps its end where the copy is of a version that told phones nothing of it', async () => {
  const season = { id: 'soccer', title: 'Soccer', recurring: 'weekly', recUntil: '2026-09-30', updatedAt: 5 };
  state.calendar.events = [{ ...season, title: 'Squad', updatedAt: since }];
  copy = JSON.parse(
    JSON.stringify(await buildPhoneSnapshot(since + 1000), (name, value: unknown) =>
      name === 'recUntil' || name === 'recSkip' ? undefined : value,
    ),
  );
  state.calendar.events = [season];
  await readPhonesCopy();
  for (const op of await phonesNews()) await fold(op);
  expect(state.calendar.events[0]).toMatchObject({ title: 'Squad', recUntil: '2026-09-30' });
});

test('what was deleted since the backup stays deleted, whatever device made it', async () => {
  const made = { id: 'made on a phone', name: 'Made there' };
  Object.assign(state, { family: [made], newsletters: [{ id: 'phone-issue' }], people: [] });
  state.lists.todo.items = [{ id: 'phone-item', listId: 'tl-home', text: 'Bins', updatedAt: 5 }];
  const backup = structuredClone({ ...state });
  const deleted = [
    { kind: 'family-op', id: 'd1', child: { id: made.id, _deleted: true } },
    { kind: 'newsletter-op', op: 'delete', id: 'phone-issue' },
    { kind: 'list-op', id: 'd2', domain: 'todo', op: 'del', itemId: 'phone-item' },
    { kind: 'health-op', op: 'delete', id: 'h-0', updatedAt: since },
  ];
  for (const op of deleted) await fold({ ts: since, _role: 'admin', ...op });
  const told = await buildPhoneSnapshot(since + 1000);
  expect(told.gone.map(({ ts }) => ts).filter((ts) => !Number.isInteger(ts))).toEqual([]);
  copy = JSON.parse(JSON.stringify(told));
  Object.assign(state, backup);
  await readPhonesCopy();
  for (const op of await phonesNews()) await fold(op);
  const held = idsOf([...state.family, ...state.events, ...state.newsletters, ...state.lists.todo.items]);
  for (const id of [made.id, 'h-0', 'phone-issue', 'phone-item']) expect(held).not.toContain(id);
});

test('a computer that speaks for the first time takes over what was changed in private, and keeps what it changed since', async () => {
  delete state.config._toldPhonesAt;
  const known = { text: since - 500 };
  state.events = [
    { id: 'diary', text: 'Her first words', _at: known },
    { id: 'beach', text: 'Written here since', _at: { text: since + 5000 } },
  ];
  const hers = [
    { id: 'diary', text: 'Corrected in private' },
    { id: 'beach', text: 'Before that' },
  ];
  // The other computer's clock is a day ahead, or a day behind.
  for (const skew of [DAY, -DAY]) {
    copy = JSON.parse(JSON.stringify({ ...(await withEvents(hers)), updatedAt: since + 1000 + skew }));
    writtenAt = since + 1000;
    const before = structuredClone(state.events);
    await readPhonesCopy();
    for (const op of await phonesNews()) await fold(op);
    expect(state.events.map(({ text }) => text)).toEqual(
      expect.arrayContaining(['Corrected in private', 'Written here since']),
    );
    state.events = before;
  }
});

test('the first whole copy of a moment brings what phones have no use for', async () => {
  await restore();
  const later = state.events.find(({ id }) => id === 'later')!;
  expect(isFromPhones(later)).toBe(true);
  const whole: Moment = { id: 'later', text: 'An older text', tags: ['nana'], photo: '/sent.jpg' };
  await fold({ ...whole, _role: 'coparent', _made: 'admin', _untold: ['all'] });
  expect(later).not.toHaveProperty('_untold');
  expect(later).toMatchObject({ text: 'Later', tags: ['nana'], photo: '/sent.jpg', _role: 'admin' });
  expect(isFromPhones(later)).toBe(false);
  // No computer sends its film: the relay has it, and is asked for it as long as this is known.
  const film = state.events.find(({ id }) => id === 'film')!;
  await fold({ id: 'film', type: 'video', poster: '/sent.jpg', tags: ['nana'], _role: 'admin' });
  expect([film.tags, isFromPhones(film)]).toEqual([['nana'], true]);
});

test('an older moment has the words that phones browse by until all of it arrives', async () => {
  const text = `${'Long ago '.repeat(20)}we were here`;
  const ts = '1999-05-01T10:00:00.000Z';
  const events = Array.from({ length: 151 }, (_, i) => ({ id: `m${i}`, ts: new Date(since).toISOString() }));
  copy = JSON.parse(JSON.stringify(await withEvents([...events, { id: 'old', ts, text }])));
  await readPhonesCopy();
  for (const op of await phonesNews()) await fold(op);
  const old = state.events.find(({ id }) => id === 'old')!;
  expect(old.text).toBe(`${text.slice(0, 80)}…`);
  await fold({ id: 'old', ts, text, _role: 'admin' });
  expect(old.text).toBe(text);
});

test('whoever puts an older backup back on the same computer gets what was in it', async () => {
  await restore(since + 1000);
  expect(state.events).toMatchObject([{ text: 'Old words' }, { text: 'Deleted since' }, { title: 'Rash' }]);
});

test('where a family begins anew with a backup, whoever comes back to it is asked once for what that lacks', async () => {
  copy = null;
  const { relay } = _sync;
  onTestFinished(() => void (_sync.relay = relay));
  const askedAmong = async (account: string, others: { [id: string]: string }, seenAt = DAY) => {
    _sync.relay = { ...relay, account, replaces: 'lost' };
    const members = Object.entries({ me: 'admin', ...others });
    const at = (id: string) => (id === 'lost' ? seenAt : DAY);
    const devices = Object.fromEntries(members.map(([id, role]) => [id, { role, at: at(id) }]));
    const roster = Object.fromEntries(members.map(([id]) => [id, { joinedAt: id === 'me' ? 1 : 2 }]));
    const answer = { ok: true, self: 'me', devices, roster } as const;
    await becomesAuthor(answer);
    await askForCopy(answer);
    return asked;
  };
  expect(await askedAmong('former', { lost: 'admin', his: 'coparent' })).toBe(0);
  expect(await askedAmong('new', { archive: 'archive' })).toBe(0);
  expect(await askedAmong('new', { his: 'coparent' })).toBe(1);
  expect(await askedAmong('new', { his: 'coparent' })).toBe(1);
  // The phones have news whenever the lost one turns up and is opened again.
  copy = { updatedAt: since };
  await readPhonesCopy();
  expect(await askedAmong('former', { lost: 'admin', his: 'coparent' }, 0)).toBe(2);
  expect(await askedAmong('former', { lost: 'admin', his: 'coparent' }, 0)).toBe(2);
  // It was only in repair, and has whole what the phones have in short.
  await phonesNews();
  expect(await askedAmong('former', { lost: 'admin' })).toBe(2);
  state.config._fromPhones = { later: true };
  expect(await askedAmong('former', { lost: 'admin' })).toBe(3);
  for (const seenAt of [0, DAY]) expect(await askedAmong('former', { lost: 'admin' }, seenAt)).toBe(3);
});
