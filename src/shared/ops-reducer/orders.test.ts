import { describe, expect, test } from 'vitest';
import { applyOp } from './index';

// What one device receives late, another receives first, and everything can arrive again. Each case is folded in
// every order, in every order twice over, and with each op repeated at once.

type Fields = Record<string, any>;

interface Case {
  name: string;
  given?: Fields;
  ops: Fields[];
  /** The part of the document that counts. */
  look: (state: Fields) => unknown;
  ends: unknown;
}

const NOW = Date.UTC(2026, 4, 20);
const HOUR = 3_600_000;
const ids = (records: Fields[] | undefined): string[] => (records ?? []).map((record) => record.id);

const anyOrder: Case[] = [
  {
    name: 'a deleted moment stays deleted',
    ops: [
      { id: 'm1', text: 'Beach', _role: 'coparent' },
      { kind: 'event-del', eventId: 'm1', _role: 'admin' },
    ],
    look: (state) => [ids(state.events), state.config.deletedMoments],
    ends: [[], { m1: NOW }],
  },
  {
    name: 'the co-parent deletes a photo that he has just added',
    ops: [
      { id: 'm1', photo: 1, addedAt: NOW - HOUR, _role: 'coparent' },
      { kind: 'event-del', eventId: 'm1', _role: 'coparent' },
    ],
    look: (state) => [ids(state.events), state.config.deletedMoments],
    ends: [[], { m1: NOW }],
  },
  {
    name: "the co-parent can't delete what the admin added, nor her own photos of last week",
    ops: [
      { id: 'm1', text: 'First steps', _role: 'admin' },
      { id: 'm2', photo: 1, addedAt: NOW - 7 * 24 * HOUR, _role: 'coparent' },
      { kind: 'event-del', eventId: 'm1', _role: 'coparent' },
      { kind: 'event-del', eventId: 'm2', _role: '' },
    ],
    look: (state) => ids(state.events).toSorted(),
    ends: ['m1', 'm2'],
  },
  {
    name: 'a moment gets the photo of whichever delivery has it',
    ops: [
      { id: 'm1', text: 'Beach' },
      { id: 'm1', text: 'Beach', photo: 1 },
    ],
    look: (state) => state.events.map((moment: Fields) => [moment.id, moment.photo]),
    ends: [['m1', 1]],
  },
  {
    name: 'what was told while filing reaches the moment',
    ops: [
      { id: 'm1', type: 'photo', kidId: 'k1' },
      { kind: 'event-folder', eventId: 'm1', folderId: 'gallery', meta: { type: 'drawing', kidId: '' } },
    ],
    look: (state) => state.events,
    ends: [{ id: 'm1', type: 'drawing', kidId: null }],
  },
  {
    name: 'the newest picture stands, and the untouched one is kept',
    given: { events: [{ id: 'm1', photo: 'a.jpg' }] },
    ops: [
      { kind: 'photo-edit', eventId: 'm1', photo: 'b.jpg', editedAt: 5 },
      { kind: 'photo-edit', eventId: 'm1', photo: 'c.jpg', editedAt: 9 },
      { kind: 'photo-edit', eventId: 'm1', photo: 'd.jpg', editedAt: 7 },
    ],
    look: (state) => state.events,
    ends: [
      {
        id: 'm1',
        photo: 'c.jpg',
        origPhoto: 'a.jpg',
        photoEdited: true,
        photoEditedAt: 9,
        updatedAt: NOW,
      },
    ],
  },
  {
    name: 'a calendar event deleted after its last change stays deleted, also at the same time',
    ops: [
      { kind: 'calendar', id: 'e1', title: 'Swimming', updatedAt: 5 },
      { kind: 'calendar', id: 'e1', title: 'Swimming lesson', updatedAt: 9 },
      { kind: 'calendar', id: 'e1', _deleted: true, updatedAt: 9 },
    ],
    look: (state) => state.calendar,
    ends: { events: [], deleted: { e1: 9 } },
  },
  {
    name: 'the latest writer of a record wins',
    ops: [
      { kind: 'calendar', id: 'e1', title: 'Dentist', updatedAt: 5 },
      { kind: 'calendar', id: 'e1', title: 'Dentist, 9:30', updatedAt: 6 },
      { kind: 'list-op', domain: 'shopping', op: 'item', item: { id: 'i1', text: 'Milk', updatedAt: 5 } },
      { kind: 'list-op', domain: 'shopping', op: 'item', item: { id: 'i1', text: 'Oat milk', updatedAt: 6 } },
    ],
    look: (state) => [state.calendar.events, state.lists.shopping.items],
    ends: [
      [{ id: 'e1', title: 'Dentist, 9:30', updatedAt: 6 }],
      [{ id: 'i1', text: 'Oat milk', updatedAt: 6, owner: 'admin' }],
    ],
  },
  {
    name: 'so it does for letters and learned senders',
    ops: [
      { kind: 'list-op', domain: 'letters', op: 'item', item: { id: 'c1', text: 'Dear Mia', updatedAt: 6 } },
      { kind: 'list-op', domain: 'letters', op: 'item', item: { id: 'c1', text: 'Dear', updatedAt: 5 } },
      {
        kind: 'list-op',
        domain: 'memory',
        op: 'memrule',
        rule: { email: 'a@b.c', child: 'Mia', updatedAt: 6 },
      },
      {
        kind: 'list-op',
        domain: 'memory',
        op: 'memrule',
        rule: { email: 'a@b.c', child: null, updatedAt: 5 },
      },
    ],
    look: (state) => [state.lettersCards.items.c1.text, state.memory.senderRules['a@b.c'].child],
    ends: ['Dear Mia', 'Mia'],
  },
  {
    name: 'a stale delete never takes a newer health record',
    ops: [
      { kind: 'health-op', id: 'h1', title: 'Flu', updatedAt: 5 },
      { kind: 'health-op', id: 'h1', op: 'delete', updatedAt: 8 },
      { kind: 'health-op', id: 'h1', title: 'Influenza', updatedAt: 9 },
    ],
    look: (state) => state.events.map((record: Fields) => record.title),
    ends: ['Influenza'],
  },
  {
    name: 'the region that was set last holds',
    ops: [
      { kind: 'holiday-region-op', region: 'AU-NSW', updatedAt: 5 },
      { kind: 'holiday-region-op', region: 'none', updatedAt: 9 },
      { kind: 'holiday-region-op', region: 'AU', updatedAt: 7 },
    ],
    look: (state) => state.config,
    ends: { holidayRegion: 'none', holidayRegionAt: 9 },
  },
  {
    name: 'a deleted contact stays deleted',
    ops: [
      { kind: 'people-op', person: { id: 'p1', name: 'Grandma', updatedAt: 5 } },
      { kind: 'people-op', person: { id: 'p1', _deleted: true, updatedAt: 7 } },
      { kind: 'people-op', person: { id: 'p1', name: 'Nana', updatedAt: 7 } },
    ],
    look: (state) => [state.people ?? [], state.config.deletedPeople],
    ends: [[], { p1: 7 }],
  },
  {
    name: 'each parent has read what that parent read',
    ops: [
      { kind: 'email-triage-op', relayId: 'r1', act: 'read', who: 'admin', ts: 10 },
      { kind: 'email-triage-op', relayId: 'r1', act: 'file', who: 'coparent', folderName: 'School', ts: 20 },
      { kind: 'email-triage-op', relayId: 'r1', act: 'delete', ts: 30 },
    ],
    look: (state) => state.config.emailTriage,
    ends: { r1: { r: { admin: 10, coparent: 20 }, f: { n: 'School', t: 20 }, d: 30 } },
  },
  {
    name: "a folder's media stay on the computer, whether the folder or the wish came first",
    ops: [
      { kind: 'folder-op', folder: { id: 'f1', name: 'Taxes' } },
      { kind: 'folder-reach-op', folderId: 'f1', reach: 'local' },
    ],
    look: (state) => [state.config.folders[0].reach, state.config.folderReach],
    ends: ['local', { f1: 'local' }],
  },
];

/** Here the order of arrival decides, on every device of the family. `other` is where another order ends. */
const thisOrder: (Case & { otherwise: { order: number[]; ends: unknown } })[] = [
  {
    name: 'captions and names have no time: the last to arrive holds',
    given: { events: [{ id: 'm1' }] },
    ops: [
      { kind: 'event-cap', eventId: 'm1', text: 'Sand' },
      { kind: 'event-cap', eventId: 'm1', text: 'Sandcastle' },
      { kind: 'names-op', admin: 'Jo', familyName: 'Miller' },
      { kind: 'names-op', admin: 'Joanna', coparent: 'Sam' },
    ],
    look: (state) => [state.events[0].text, state.config.parentNames, state.config.familyName],
    ends: ['Sandcastle', { admin: 'Joanna', coparent: 'Sam' }, 'Miller'],
    otherwise: { order: [1, 0, 3, 2], ends: ['Sand', { admin: 'Jo', coparent: 'Sam' }, 'Miller'] },
  },
  {
    name: 'a list item leaves no tombstone',
    ops: [
      { kind: 'list-op', domain: 'todo', op: 'item', item: { id: 't1', updatedAt: 5 } },
      { kind: 'list-op', domain: 'todo', op: 'del', itemId: 't1' },
    ],
    look: (state) => ids(state.lists.todo.items),
    ends: [],
    otherwise: { order: [1, 0], ends: ['t1'] },
  },
  {
    name: "a folder's delete does nothing where the folder isn't held, and is final where it is",
    ops: [
      { kind: 'folder-op', folder: { id: 'f1', name: 'Trips' } },
      { kind: 'folder-op', folder: { id: 'f1', _deleted: true } },
    ],
    look: (state) => ids(state.config.folders),
    ends: [],
    otherwise: { order: [1, 0], ends: ['f1'] },
  },
  {
    name: 'reopening an e-mail takes back the filing that is there, and voids older ones that come later',
    ops: [
      { kind: 'email-triage-op', relayId: 'r1', act: 'file', folderName: 'School', ts: 10 },
      { kind: 'email-triage-op', relayId: 'r1', act: 'reopen', ts: 20 },
    ],
    look: (state) => state.config.emailTriage.r1,
    ends: { ft: 20 },
    otherwise: { order: [1, 0], ends: { f: { n: 'School', t: 10 } } },
  },
  {
    name: 'a contact changed after the delete comes back, unless the delete arrives last',
    ops: [
      { kind: 'people-op', person: { id: 'p1', _deleted: true, updatedAt: 7 } },
      { kind: 'people-op', person: { id: 'p1', name: 'Nana', updatedAt: 9 } },
    ],
    look: (state) => ids(state.people),
    ends: ['p1'],
    otherwise: { order: [1, 0], ends: [] },
  },
];

function fold(given: Fields | undefined, ops: Fields[]): Fields {
  const state = structuredClone(given ?? {});
  for (const op of ops) applyOp(state, structuredClone(op), { now: () => NOW });
  return state;
}

function everyOrder<T>(list: T[]): T[][] {
  if (list.length < 2) return [list];
  return list.flatMap((first, at) => everyOrder(list.toSpliced(at, 1)).map((rest) => [first, ...rest]));
}

describe('in any order and however often', () => {
  test.each(anyOrder)('$name', ({ given, ops, look, ends }) => {
    for (const order of everyOrder(ops)) {
      const deliveries = [order, [...order, ...order], order.flatMap((op) => [op, op])];
      for (const delivered of deliveries) {
        expect(look(fold(given, delivered)), JSON.stringify(delivered)).toEqual(ends);
      }
    }
  });
});

describe('where the order of arrival decides', () => {
  test.each(thisOrder)('$name', ({ given, ops, look, ends, otherwise }) => {
    expect(look(fold(given, ops))).toEqual(ends);
    expect(look(fold(given, [...ops, ...ops]))).toEqual(ends);
    expect(
      look(
        fold(
          given,
          otherwise.order.map((at) => ops[at]!),
        ),
      ),
    ).toEqual(otherwise.ends);
  });
});
