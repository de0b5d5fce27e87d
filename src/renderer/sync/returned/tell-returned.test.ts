import { beforeEach, expect, onTestFinished, test } from 'vitest';
import type { Roster } from '../../../shared/bridge/relay-mailbox';
import type { Moment } from '../../../shared/document';
import { fakeBridge } from '../../core/fake-bridge';
import { ensureLettersCards, ensureLists, ensureMemory, state } from '../../core/state';
import { _sync } from '../../core/sync-state';
import { backupLostUntil, copyFor, endOwnWait, tellReturned, unsentLostUntil } from './tell-returned';

const DAY = 86_400_000;
const now = Date.UTC(2026, 4, 20);
const ago = (days: number) => now - days * DAY;
let sent: { id: string }[] | null;
let isOnline: boolean;
let supplied: string[];

beforeEach(() => {
  sent = null;
  isOnline = true;
  supplied = [];
  fakeBridge({
    'relay:device-seeded': ({ deviceId }) => (supplied.push(deviceId), { ok: true }),
    'storage:set': () => true,
    'relay:push-full': ({ events }) => {
      sent = events as { id: string }[];
      return isOnline ? { ok: true, count: events.length } : { ok: false };
    },
  });
  const moment = (id: string, days: number, _role?: 'admin' | 'coparent') => ({
    id,
    addedAt: ago(days),
    ...(_role && { _role }),
  });
  Object.assign(state, { lists: null, lettersCards: null, memory: null, family: [], people: [] });
  ensureLists();
  ensureLettersCards();
  ensureMemory();
  state.config = {
    isCoParent: true,
    deletedMoments: { 'deleted here': ago(3) },
    _heardUntil: { hers: ago(35) },
  };
  state.calendar = {
    events: [
      { id: 'swim', updatedAt: ago(5) },
      { id: 'old', updatedAt: ago(90) },
    ],
    deleted: [],
  };
  state.events = [
    moment('before', 60),
    moment('made here', 20),
    moment('of his phone', 10, 'coparent'),
    { ...moment('hers', 40, 'admin'), text: 'First steps', _at: { text: ago(2) } },
    { ...moment('her record', 50, 'admin'), type: 'health-record', scope: 'shared', _at: { title: ago(2) } },
    moment('of her phone', 9, 'admin'),
  ];
});

const rosterOf = (hers: object, at = now): Roster => ({
  self: 'me',
  roster: {
    me: { joinedAt: ago(300) },
    hers: { joinedAt: ago(400), ...hers },
    'phone-1': { rejoinedAt: now },
  },
  devices: { me: { at: now }, hers: { at, role: 'admin' } },
});

test('a computer that comes back gets what was made and changed here meanwhile, as it is now, until it got through', async () => {
  const back = rosterOf({ rejoinedAt: ago(0.1), seedDue: { at: ago(0.1) } });
  isOnline = false;
  expect(await tellReturned(back)).toBe(false);
  isOnline = true;
  expect(await tellReturned(back)).toBe(true);
  expect(sent?.map(({ id }) => id)).toEqual([
    'seed-del-deleted here',
    'swim',
    'made here',
    'of his phone',
    'her record',
    'of her phone',
    'seed-event-cap-hers',
  ]);
  expect(sent?.at(-1)).toMatchObject({ text: 'First steps', _at: { text: ago(2) } });
  sent = null;
  expect([await tellReturned(back), sent]).toEqual([false, null]);
  // Nobody else sends the family's own computer a copy, and it is promised none any longer.
  expect(supplied).toEqual(['hers']);
});

test('where the phones lead, nobody counts as supplied by one that was off in the same month', async () => {
  onTestFinished(() => {
    delete _sync.phoneLeads;
  });
  const isSupplied = async (phoneLeads: boolean, rejoinedAt: number) => {
    _sync.phoneLeads = phoneLeads;
    state.config._heardUntil = { hers: ago(70) };
    supplied = [];
    const { roster, ...answer } = rosterOf({ rejoinedAt: ago(1), seedDue: { at: ago(1) } });
    await tellReturned({ ...answer, roster: { ...roster, me: { joinedAt: ago(300), rejoinedAt } } });
    return supplied.length > 0;
  };
  expect([await isSupplied(true, ago(5)), await isSupplied(true, ago(60))]).toEqual([false, true]);
  expect(await isSupplied(false, ago(5))).toBe(true);
});

test('the family’s own computer waits for nothing when there is no other one', async () => {
  const { roster, devices, ...rest } = rosterOf({ seedDue: { at: now } });
  await endOwnWait({ ...rest, roster, devices, self: 'hers' });
  expect(supplied).toEqual([]);
  await endOwnWait({ ...rest, roster, devices: { ...devices, me: { role: 'archive' } }, self: 'hers' });
  expect(supplied).toEqual(['hers']);
  // A backup of the other one was put back here, which was in use beside it.
  _sync.relay.replaces = 'me';
  const brokeAgo = (days: number) => ({ ...devices, me: { role: 'admin', at: ago(days) } });
  await endOwnWait({ ...rest, roster, devices: brokeAgo(0.5), self: 'hers' });
  expect(supplied).toHaveLength(1);
  await endOwnWait({ ...rest, roster, devices: brokeAgo(1.5), self: 'hers' });
  expect(supplied).toHaveLength(2);
  delete _sync.relay.replaces;
});

test('one that takes the place of another gets all that was made here, and one that is in use gets nothing twice', async () => {
  state.config._heardUntil = {};
  await tellReturned(rosterOf({}));
  expect([sent, state.config._heardUntil]).toEqual([null, { hers: now }]);
  state.config._heardUntil = { hers: ago(8) };
  await tellReturned(rosterOf({}, ago(3)));
  expect(state.config._heardUntil).toEqual({ hers: ago(8) });
  state.config._heardUntil = {};
  await tellReturned(rosterOf({ joinedAt: ago(1) }));
  expect(sent?.map(({ id }) => id)).toEqual(expect.arrayContaining(['before', 'made here', 'old']));
});

test('where the phones lead, a computer that was off for over a month lacks some of what they sent, until it is sent again', () => {
  const back = { joinedAt: ago(300), rejoinedAt: ago(2), seedDue: { at: ago(2) } };
  const lost = (me: object, others = {}) =>
    unsentLostUntil({ self: 'me', roster: { me, ...others }, devices: { me: { at: now } } });
  const hers = { hers: { joinedAt: ago(400) } };
  expect([lost(back), lost({ ...back, seedDue: null }), lost({ ...back, rejoinedAt: ago(40) })]).toEqual([
    ago(2),
    0,
    0,
  ]);
  // Another computer fills it, until a phone leads.
  expect(lost(back, hers)).toBe(0);
  _sync.phoneLeads = true;
  expect(lost(back, hers)).toBe(ago(2));
  delete _sync.phoneLeads;
});

test('where the phones lead, one out of a backup lacks what came after that, unless the other parent’s computer fills it', () => {
  const me = { joinedAt: ago(2) };
  const lost = (others = {}, at = now) =>
    backupLostUntil({ self: 'me', roster: { me, ...others }, devices: { me: { at: now }, his: { at } } });
  const his = { his: { joinedAt: ago(400) } };
  expect(lost()).toBe(0);
  _sync.relay.replaces = 'broken';
  expect([lost(), lost(his), lost(his, ago(3))]).toEqual([ago(2), 0, ago(2)]);
  // To his nobody sends it, once a phone leads.
  _sync.relay.coParent = true;
  expect(lost(his)).toBe(0);
  _sync.phoneLeads = true;
  expect(lost(his)).toBe(ago(2));
  delete _sync.phoneLeads;
  delete _sync.relay.replaces;
  delete _sync.relay.coParent;
});

test.each([
  ['leads', true],
  ['doesn’t lead', false],
])(
  'after a month off a computer tells no old words of children and captions where a phone %s',
  async (_, phoneLeads) => {
    _sync.phoneLeads = phoneLeads;
    onTestFinished(() => {
      delete _sync.phoneLeads;
    });
    state.family = [{ id: 'ava', name: 'Ava', notes: 'Allergic to nuts' }];
    state.config.healthShare = { ava: 'private', _family: 'shared' };
    const item = (id: string, days: number) => ({ id, updatedAt: ago(days), catId: 'food' });
    state.lists.shopping.cats = [{ id: 'food' }];
    state.lists.shopping.items = [item('maybe deleted', 9), item('new', 1)];
    state.lists.notes.items = [item('old note', 9)];
    const { roster, ...answer } = rosterOf({ joinedAt: now });
    const me = { seedDue: { at: ago(2) }, rejoinedAt: ago(2) };
    const copy = await copyFor({ ...answer, roster: { ...roster, me } });
    const told = copy.map(({ kind }) => kind);
    expect([told.includes('family-op'), told.includes('event-cap')]).toEqual([!phoneLeads, !phoneLeads]);
    const health = copy.filter(({ kind }) => kind === 'health-share-op').map(({ scope }) => scope);
    expect(health).toEqual(phoneLeads ? ['private'] : ['private', 'shared']);
    const items = copy.filter(({ op }) => op === 'item').map((each) => (each['item'] as Moment).id);
    expect(items).toEqual([...(phoneLeads ? [] : ['maybe deleted']), 'new', 'old note']);
    expect(copy).toContainEqual(expect.objectContaining({ id: 'hers', text: 'First steps' }));
  },
);
