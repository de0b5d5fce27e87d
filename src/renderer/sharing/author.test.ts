import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { Roster } from '../../shared/bridge/relay-mailbox';
import type { Result } from '../../shared/result';
import { fakeBridge } from '../core/fake-bridge';
import { state } from '../core/state';
import { _sync } from '../core/sync-state';
import { becomesAuthor, isAuthor, mailsForPhones, standsIn, yieldToPhone } from './author';

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
/** By the relay's clock. */
const now = 1_000 * DAY;

interface Device {
  joined: number;
  /** Days ago. */
  seen?: number;
  role?: string;
  kind?: string;
  denied?: number;
}

let reads: number;
let copy: () => Record<string, unknown> | null;
let answer: Result<Roster>;

beforeEach(async () => {
  reads = 0;
  copy = () => null;
  fakeBridge({
    'relay:snapshot-read': () => {
      reads++;
      return { ok: true, snapshot: copy() };
    },
    'relay:devices': () => answer,
  });
  state.config = {};
  state.calendar = { events: [], deleted: [] };
  _sync.relay = { paired: true, url: '', account: 'a' };
  // Whatever an earlier test left.
  await becomesAuthor(rosterOf({ other: { joined: 0 } }));
});

function rosterOf(members: { [id: string]: Device }): Roster & { ok: true } {
  const { roster, devices }: Pick<Roster, 'roster' | 'devices'> = { roster: {}, devices: {} };
  for (const [id, { joined, seen = 0, role = 'admin', kind = 'desktop', denied }] of Object.entries(
    members,
  )) {
    roster[id] = { kind, joinedAt: now - joined * DAY };
    const deniedAt = denied === undefined ? null : now - denied * DAY;
    devices[id] = { at: now - seen * DAY, lastPush: null, deniedAt, role };
  }
  return { ok: true, roster, devices, self: 'self' };
}

const first = { joined: 100 };
const later = { joined: 10 };

test.each<[string, { [id: string]: Device }, boolean]>([
  ['alone', { self: first }, true],
  ['the first of two', { self: first, other: later }, true],
  ['beside an earlier one', { self: later, other: first }, false],
  ['beside an earlier one that was off overnight', { self: later, other: { joined: 100, seen: 0.9 } }, false],
  ['in place of one that is off for a day', { self: later, other: { joined: 100, seen: 1 } }, true],
  [
    'in place of one that lost its access',
    { self: later, other: { joined: 100, seen: 0.5, denied: 0.2 } },
    true,
  ],
  [
    'beside one that was let in again',
    { self: later, other: { joined: 100, seen: 0.5, denied: 0.7 } },
    false,
  ],
  ['that joined at the same moment', { self: first, other: first }, false],
  [
    'beside the other parent’s, an archive and a phone',
    {
      self: later,
      his: { joined: 100, role: 'coparent' },
      archive: { joined: 100, role: 'archive' },
      'phone-1': first,
      phone2: { joined: 100, kind: 'phone' },
    },
    true,
  ],
  ['that joined by the code of the other parent’s', { self: { joined: 100, role: 'coparent' } }, false],
  ['that hasn’t pulled yet', { other: later }, false],
  ['on a relay without a roster', {}, true],
])('whether a computer %s speaks for the family', async (_, members, speaks) => {
  expect([await becomesAuthor(rosterOf(members)), isAuthor(), reads]).toEqual([
    speaks,
    speaks,
    Number(speaks),
  ]);
});

test('a computer that came out of a backup does the work of the one that it replaces, but for a day after that is opened again', async () => {
  _sync.relay.replaces = 'other';
  const does = async (joined: number, seen: number) => {
    answer = rosterOf({ self: { joined }, other: { joined: 100, seen } });
    return [await becomesAuthor(answer), await mailsForPhones()];
  };
  // It moved this morning; the old one was opened an hour ago, and then not for a day.
  expect(await does(0.3, 0.4)).toEqual([true, true]);
  expect(await does(10, 0.04)).toEqual([false, false]);
  expect(await does(10, 1)).toEqual([true, true]);
});

const his = { joined: 100, role: 'coparent' };

test.each<[string, { [id: string]: Device }, boolean]>([
  ['the first of hers', { self: first, other: later, his }, true],
  ['her second', { self: later, other: first }, false],
  ['his, beside hers', { self: his, hers: later }, false],
  ['his, where hers is gone', { self: his, hers: { joined: 99, seen: 14 } }, true],
  ['his second', { self: { ...his, joined: 10 }, other: his }, false],
])('of all computers one mails what a phone asks for: %s', async (_, members, mails) => {
  answer = rosterOf(members);
  expect(await mailsForPhones()).toBe(mails);
});

test.each<[string, { [id: string]: Device }, boolean]>([
  ['his, beside hers', { self: his, hers: { joined: 200 } }, true],
  ['hers, beside his', { self: first, his }, false],
  ['hers, where his is gone', { self: first, his: { ...his, seen: 14 } }, true],
  ['her second', { self: later, other: first }, false],
  [
    'the one that joined to keep the archive',
    { self: { joined: 300, role: 'archive' }, other: first },
    false,
  ],
])('once a phone leads the family, his computers mail before hers: %s', async (_, members, mails) => {
  answer = rosterOf(members);
  // Nothing is known of who leads this one.
  _sync.relay.account = 'handed over';
  // As the handover leaves it, and as the phone writes it.
  for (const led of [{ flip: 1 }, { cp: 1 }]) {
    copy = () => led;
    expect(await mailsForPhones()).toBe(mails);
  }
  // Whose turn it is doesn't depend on which of hers has handed over.
  _sync.relay.archiveOnly = true;
  expect(await mailsForPhones()).toBe(mails);
});

test('his first computer stands in where none of hers can fill a new one', () => {
  const among = (others: { [id: string]: Device }) =>
    standsIn(rosterOf({ self: his, hers: later, ...others }));
  expect([among({}), among({ second: { ...his, joined: 5 } })]).toEqual([true, true]);
  expect([among({ older: { ...his, joined: 200 } }), among({ self: later })]).toEqual([false, false]);
});

test('a relay that doesn’t answer changes nothing, and one that is too old knows a single computer', async () => {
  const offline = { ok: false, error: 'offline' } as const;
  expect(await becomesAuthor(offline)).toBe(false);
  expect(await becomesAuthor({ ok: false, error: 'devices 404' })).toBe(true);
  expect(await becomesAuthor(offline)).toBe(true);
  _sync.relay.archiveOnly = true;
  expect([isAuthor(), await becomesAuthor(offline)]).toEqual([false, false]);
});

test('nobody speaks before they have read what the phones have, nor while a phone leads', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const look = () => becomesAuthor(rosterOf({ self: first }));
  copy = () => {
    throw new Error('offline');
  };
  await expect(look()).rejects.toThrow('offline');
  expect(isAuthor()).toBe(false);
  copy = () => ({ cp: 1 });
  expect([await look(), await look(), reads, _sync.phoneLeads]).toEqual([false, false, 2, true]);
  copy = () => null;
  vi.setSystemTime(Date.now() + HOUR + 1);
  expect([await look(), await look(), reads, _sync.phoneLeads]).toEqual([true, true, 3, false]);
  yieldToPhone();
  expect([isAuthor(), await look(), _sync.phoneLeads]).toEqual([false, false, true]);
  vi.setSystemTime(Date.now() + HOUR + 1);
  expect(await look()).toBe(true);
  // Another one may have spoken while this computer slept.
  vi.setSystemTime(Date.now() + DAY);
  expect([await look(), reads]).toEqual([true, 5]);
});

test('one beside another of hers reads who leads only while a computer waits for its copy', async () => {
  delete _sync.phoneLeads;
  onTestFinished(() => {
    delete _sync.phoneLeads;
  });
  const family = rosterOf({ self: later, other: first });
  copy = () => ({ cp: 1 });
  expect([await becomesAuthor(family), reads, _sync.phoneLeads]).toEqual([false, 0, undefined]);
  family.roster['self']!.seedDue = { at: now };
  expect([await becomesAuthor(family), await becomesAuthor(family)]).toEqual([false, false]);
  expect([reads, _sync.phoneLeads]).toEqual([1, true]);
});
