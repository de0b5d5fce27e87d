import { describe, expect, test } from 'vitest';
import type { Effect } from '../document';
import { applyOp, KinhavenOps, type ReducerContext } from './index';

type Fields = Record<string, any>;

const NOW = Date.UTC(2026, 4, 20);
const HOUR = 3_600_000;
const DAY = 24 * HOUR;

interface Case {
  name: string;
  given?: Fields;
  op: Fields;
  as?: ReducerContext;
  /** What is asked of the device, in order; a leading "+" says that the document changed. */
  answer: string;
  /** The parts of the document that matter. When it didn't change and none is named: all of it, as it was. */
  leaves?: Fields;
}

function run({ given, op, as, answer, leaves }: Case): void {
  const state: Fields = structuredClone(given ?? {});
  const { changed, effects } = applyOp(state, op, { now: () => NOW, uid: () => 'new', ...as });
  expect([changed ? '+' : '-', ...effects.map(told)].join(' | ')).toBe(answer);
  if (leaves) expectParts(state, leaves, 'the document');
  else if (!changed) expect(state).toEqual(given ?? {});
}

/** Compares what is named; an empty record or list is empty, and `undefined` says that a field isn't there. */
function expectParts(actual: any, expected: any, path: string): void {
  if (typeof expected !== 'object' || expected === null || Object.keys(expected).length === 0) {
    expect(actual, path).toEqual(expected);
    return;
  }
  expect(actual, path).toBeTypeOf('object');
  if (Array.isArray(expected)) expect(actual, path).toHaveLength(expected.length);
  for (const key of Object.keys(expected)) expectParts(actual[key], expected[key], `${path}.${key}`);
}

function told(effect: Effect): string {
  const [[key, value], ...more] = Object.entries(effect) as [[string, unknown]];
  expect(more).toEqual([]);
  return `${key} ${typeof value === 'string' ? value : JSON.stringify(value)}`;
}

const momentsSaved = 'persist events | render timeline';
const settingsSaved = 'persist config | render settings';
const foldersSaved = 'persist config | render folderStrip | render settings';

describe('which rule an op meets', () => {
  test.each<Case>([
    { name: 'no kind and no id', op: {}, answer: '- | unknown (no-kind)' },
    { name: 'a kind without what it is about', op: { kind: 'media-req' }, answer: '- | unknown media-req' },
    {
      name: 'a kind that nobody knows, with an id: a moment',
      op: { kind: 'note', id: 'm1' },
      answer: `+ | ${momentsSaved}`,
      leaves: { events: [{ id: 'm1', kind: 'note' }] },
    },
    {
      name: 'a name inherited by every record is no kind',
      op: { kind: 'constructor' },
      answer: '- | unknown constructor',
    },
    {
      name: 'a subject that can be no id',
      op: { kind: 'event-cap', eventId: {}, id: 'o1' },
      answer: '-',
    },
    { name: 'a phone asks for media', op: { kind: 'media-req', eventId: 'm1' }, answer: '- | mediaReq m1' },
    {
      name: 'a phone asks for small pictures',
      op: { kind: 'thumb-req', ids: ['m1', 'm2', null] },
      answer: '- | thumbReq ["m1","m2"]',
    },
    {
      name: 'an e-mail filed elsewhere',
      op: { kind: 'file-email-op', relayId: 'r1' },
      answer: '- | fileEmail {"kind":"file-email-op","relayId":"r1"}',
    },
  ])('$name', run);

  test('what is no record is nothing at all', () => {
    for (const op of [undefined, null, 'event-del', 5, [{ id: 'm1' }]]) {
      expect(applyOp({}, op)).toEqual({ changed: false, effects: [] });
    }
  });
});

describe('moments', () => {
  const hers = { id: 'm1', photo: 'a.jpg', _role: 'coparent' };
  const deleted = `+ | persist config | ${momentsSaved}`;

  test.each<Case>([
    {
      name: 'the co-parent deletes his photo after exactly a day',
      given: { events: [{ ...hers, addedAt: NOW - DAY }] },
      op: { kind: 'event-del', eventId: 'm1', _role: 'coparent' },
      as: { bin: true },
      answer: deleted,
      leaves: { events: [], config: { deletedMoments: { m1: NOW } } },
    },
    {
      name: 'a moment later she may not',
      given: { events: [{ ...hers, addedAt: NOW - DAY - 1 }] },
      op: { kind: 'event-del', eventId: 'm1', _role: 'coparent' },
      answer: '- | deleteBlocked m1',
      leaves: { events: [{ id: 'm1' }] },
    },
    {
      name: 'the age is told by the older fields too; without any it is old',
      given: { events: [{ ...hers, created_ts: '2026-05-19T12:00:00Z', ts: '2020-01-01' }] },
      op: { kind: 'event-del', targetId: 'm1', _role: 'coparent' },
      answer: deleted,
    },
    {
      name: 'a photo without any time is an old one',
      given: { events: [hers] },
      op: { kind: 'event-del', eventId: 'm1', _role: 'coparent' },
      answer: '- | deleteBlocked m1',
    },
    {
      name: 'a lock of no length',
      given: { events: [{ ...hers, addedAt: NOW - 1 }] },
      op: { kind: 'event-del', eventId: 'm1', _role: 'coparent' },
      as: { mediaLockMs: 0 },
      answer: '- | deleteBlocked m1',
    },
    {
      name: 'her note of last month',
      given: { events: [{ id: 'm1', text: 'Tooth', _role: 'coparent', addedAt: NOW - 30 * DAY }] },
      op: { kind: 'event-del', eventId: 'm1', _role: 'coparent' },
      answer: deleted,
    },
    {
      name: "a sender without a role can't delete what the admin added",
      given: { events: [{ id: 'm1', text: 'Tooth' }] },
      op: { kind: 'event-del', eventId: 'm1', _role: '' },
      answer: '- | deleteBlocked m1',
    },
    {
      name: 'the admin deletes into the bin, which holds no media',
      given: { events: [{ id: 'm1', text: 'Beach', photo: 'a.jpg', _photo: { b64: 'AAAA' } }] },
      op: { kind: 'event-del', eventId: 'm1', _role: 'admin' },
      as: { bin: true },
      answer: `+ | persist config | persist config | ${momentsSaved}`,
      leaves: {
        config: {
          recentlyDeleted: {
            m1: { at: NOW, kind: 'moment', ev: { id: 'm1', text: 'Beach', photo: 1, _photo: undefined } },
          },
        },
      },
    },
    {
      name: 'a bulk add that is undone leaves the bin alone',
      given: { events: [{ id: 'm1' }] },
      op: { kind: 'event-del', eventId: 'm1', noBin: true },
      as: { bin: true },
      answer: deleted,
    },
    {
      name: 'a delete in advance that stands',
      given: { config: { _pendingCpDeletes: { m1: 1 } } },
      op: { ...hers, addedAt: NOW },
      answer: '- | persist config | persist config',
      leaves: { events: [], config: { _pendingCpDeletes: {}, deletedMoments: { m1: NOW } } },
    },
    {
      name: "a delete in advance that wasn't hers to make",
      given: { config: { _pendingCpDeletes: { m1: 1 } } },
      op: { id: 'm1', _role: 'admin' },
      answer: `+ | persist config | deleteBlocked m1 | ${momentsSaved} | notify {"type":"own"}`,
      leaves: { events: [{ id: 'm1' }], config: { _pendingCpDeletes: {} } },
    },
    {
      name: 'a new moment of the other parent, filed before it came',
      given: { config: { _pendingFolderFiles: { m1: { folderId: 'f1', meta: { from: 'Nana' } } } } },
      op: { id: 'm1', _videoRef: { n: 2 }, _role: 'coparent' },
      answer: `+ | ${momentsSaved} | notify {"type":"moment"} | fileMoment {"eventId":"m1","folderId":"f1","meta":{"from":"Nana"}} | persist config`,
      leaves: {
        events: [{ id: 'm1', from: 'Nana', _videoPending: true }],
        config: { _pendingFolderFiles: {} },
      },
    },
    {
      name: 'thousands of imported moments are announced by who imports them',
      op: { id: 'm1', source: 'import', _role: 'coparent' },
      answer: `+ | ${momentsSaved}`,
    },
    {
      name: 'media that are here stay',
      given: { events: [{ id: 'm1', photo: 'a.jpg' }] },
      op: { id: 'm1', photo: 1 },
      answer: '-',
      leaves: { events: [{ photo: 'a.jpg' }] },
    },
    {
      name: 'left out of newsletters',
      given: { events: [{ id: 'm1' }] },
      op: { kind: 'event-nl', eventId: 'm1', exclude: 1 },
      answer: `+ | ${momentsSaved}`,
      leaves: { events: [{ newsletterExclude: true, updatedAt: NOW }] },
    },
    {
      name: 'went out in a newsletter of the other parent, whose clock is ahead',
      given: { events: [{ id: 'm1' }], config: { lastNewsletterAt: 7 } },
      op: { kind: 'event-nl', eventId: 'm1', exclude: false, published: true, ts: NOW + 9 },
      answer: `+ | ${momentsSaved} | persist config`,
      leaves: { events: [{ newsletterPublished: true }], config: { lastNewsletterAt: NOW } },
    },
    {
      name: 'a picture that was edited already at that time',
      given: { events: [{ id: 'm1', photo: 'b.jpg', photoEditedAt: 5 }] },
      op: { kind: 'photo-edit', eventId: 'm1', photo: 'c.jpg', editedAt: 5 },
      answer: '-',
    },
    {
      name: 'the unedited picture again',
      given: { events: [{ id: 'm1', photo: 'b.jpg', origPhoto: 'a.jpg', photoEditedAt: 5 }] },
      op: { kind: 'photo-edit', eventId: 'm1', photo: 'a2.jpg', editedAt: 6, revert: true },
      answer: `+ | mediaRefresh m1 | ${momentsSaved}`,
      leaves: { events: [{ photo: 'a2.jpg', origPhoto: undefined, photoEdited: false, photoEditedAt: 6 }] },
    },
    {
      name: 'a phone asks for the unedited picture: everybody gets it',
      given: { events: [{ id: 'm1', photo: 'b.jpg', origPhoto: 'a.jpg', photoEditedAt: 5 }] },
      op: { kind: 'photo-edit', eventId: 'm1', revertReq: true, editedAt: 5 },
      answer: `+ | broadcast {"kind":"photo-edit","eventId":"m1","photo":"a.jpg","editedAt":${NOW},"revert":true} | mediaRefresh m1 | ${momentsSaved}`,
      leaves: { events: [{ photo: 'a.jpg', origPhoto: undefined, photoEdited: false, photoEditedAt: NOW }] },
    },
    {
      name: 'but not out of a folder that is kept to the admin',
      given: {
        events: [{ id: 'm1', photo: 'b.jpg', origPhoto: 'a.jpg', folderId: 'f1' }],
        config: { folderVisibility: { f1: { visibility: 'custom' } } },
      },
      op: { kind: 'photo-edit', eventId: 'm1', revertReq: true },
      answer: `+ | mediaRefresh m1 | ${momentsSaved}`,
    },
  ])('$name', run);

  test("a moment that moves out of the co-parent's sight is marked until it comes back", () => {
    const state: Fields = {
      events: [{ id: 'm1' }, { id: 'm2', folderId: 'secret' }],
      config: { folderVisibility: { secret: { visibility: 'custom' }, taxes: { visibility: 'custom' } } },
    };
    const file = (eventId: string, folderId: string | null) =>
      applyOp(state, { kind: 'event-folder', eventId, folderId }, { now: () => NOW }).effects.map(told);
    const filed = ['persist events', 'render timeline', 'render folderStrip'];

    expect(file('m1', 'taxes')).toEqual([
      'persist config',
      'fileMoment {"eventId":"m1","folderId":"taxes","meta":null}',
      ...filed,
    ]);
    file('m2', 'taxes');
    expect(state.config.cpWithdrawn).toEqual({ m1: NOW });
    expect(state.events[0].folderId).toBeUndefined();
    file('m1', null);
    expect(state.config.cpWithdrawn).toEqual({});
  });

  test('what is remembered of the past is bounded, the oldest goes first', () => {
    const numbered = (count: number, entry: (at: number) => unknown) =>
      Object.fromEntries(Array.from({ length: count }, (_, at) => [`x${at}`, entry(at)]));
    const state: Fields = {
      events: [{ id: 'm1' }],
      config: {
        deletedMoments: numbered(400, (at) => at + 1),
        _pendingCpDeletes: numbered(200, (at) => at + 1),
        recentlyDeleted: {
          ...numbered(1000, (at) => ({ at: NOW - 1000 + at })),
          old: { at: NOW - 30 * DAY - 1 },
        },
      },
    };
    const context = { now: () => NOW, bin: true };
    applyOp(state, { kind: 'event-del', eventId: 'm1' }, context);
    applyOp(state, { kind: 'event-del', eventId: 'm2', _role: 'coparent' }, context);
    const { deletedMoments, _pendingCpDeletes, recentlyDeleted } = state.config;
    for (const [map, count, newest] of [
      [deletedMoments, 400, 'm1'],
      [_pendingCpDeletes, 200, 'm2'],
      [recentlyDeleted, 1000, 'm1'],
    ]) {
      expect(Object.keys(map)).toHaveLength(count);
      expect(Object.keys(map)[0]).toBe('x1');
      expect(map).toHaveProperty(newest);
    }
  });
});

describe('folders', () => {
  const trips = { id: 'f1', name: 'Trips', icon: '✈️' };
  const removed =
    '+ | persist config | persist events | render folderStrip | render settings | folderRemoved f1';

  test.each<Case>([
    {
      name: 'a new one from the co-parent, whose media stay on the computer',
      given: { config: { folderReach: { f1: 'local' } } },
      op: { kind: 'folder-op', folder: { id: 'f1', visibility: 'custom' }, _role: 'coparent' },
      answer: `+ | ${foldersSaved} | folderTab {"id":"f1","name":"Folder","type":"custom","icon":"📁","created_ts":"2026-05-20T00:00:00.000Z","_role":"coparent","reach":"local"}`,
      leaves: { config: { folderVisibility: { f1: { visibility: 'custom', parentIds: [] } } } },
    },
    {
      name: 'a deleted one never comes back',
      given: { config: { deletedFolders: { f1: 5 } } },
      op: { kind: 'folder-op', folder: trips },
      answer: '-',
    },
    {
      name: 'the co-parent renames it, but sharing it is not his',
      given: { config: { folders: [trips], folderVisibility: { f1: { visibility: 'custom' } } } },
      op: {
        kind: 'folder-op',
        folder: { id: 'f1', name: '  Our trips ', visibility: 'family' },
        _role: 'coparent',
      },
      answer: `+ | ${foldersSaved}`,
      leaves: {
        config: {
          folders: [{ id: 'f1', name: 'Our trips', icon: '✈️' }],
          folderVisibility: { f1: { visibility: 'custom' } },
        },
      },
    },
    {
      name: 'a name of blanks is none',
      given: { config: { folders: [trips] } },
      op: { kind: 'folder-op', folder: { id: 'f1', name: '  ', icon: '✈️' } },
      answer: '-',
    },
    {
      name: 'the co-parent deletes the one that he has just made; its moments go back to the timeline',
      given: {
        config: {
          folders: [{ ...trips, _role: 'coparent', created_ts: new Date(NOW - 2 * HOUR).toISOString() }],
          folderVisibility: { f1: { visibility: 'family' } },
        },
        events: [{ id: 'm1', folderId: 'f1' }],
      },
      op: { kind: 'folder-op', folder: { id: 'f1', _deleted: true }, _role: 'coparent' },
      as: { bin: true },
      answer: removed,
      leaves: {
        config: { folders: [], folderVisibility: {}, deletedFolders: { f1: NOW } },
        events: [{ folderId: null }],
      },
    },
    ...[
      { ...trips, created_ts: new Date(NOW).toISOString() },
      { ...trips, _role: 'coparent', created_ts: new Date(NOW - 25 * HOUR).toISOString() },
      { ...trips, _role: 'coparent' },
    ].map((folder) => ({
      name: `but not ${JSON.stringify(folder)}`,
      given: { config: { folders: [folder] } },
      op: { kind: 'folder-op', folder: { id: 'f1', _deleted: true }, _role: 'coparent' },
      answer: '- | deleteBlocked f1',
    })),
    {
      name: 'the moments of a folder that was kept to the admin stay out of sight',
      given: {
        config: {
          folders: [trips],
          folderVisibility: { f1: { visibility: 'custom' } },
          folderReach: { f1: 'local' },
        },
        events: [{ id: 'm1', folderId: 'f1' }],
      },
      op: { kind: 'folder-op', folder: { id: 'f1', _deleted: true } },
      as: { bin: true },
      answer: removed.replace('+ |', '+ | persist config |'),
      leaves: {
        config: {
          folders: [],
          folderVisibility: { f1: { visibility: 'custom' } },
          folderReach: {},
          recentlyDeleted: { 'f:f1': { kind: 'folder', folder: trips, vis: { visibility: 'custom' } } },
        },
        events: [{ folderId: 'f1' }],
      },
    },
    {
      name: 'kept to the admin from now on: withdrawn from the co-parent',
      given: { config: { folders: [trips] } },
      op: { kind: 'folder-vis-op', folderId: 'f1', visibility: 'custom' },
      answer: `+ | persist config | ${settingsSaved}`,
      leaves: {
        config: { cpWithdrawnFolders: { f1: NOW }, folderVisibility: { f1: { visibility: 'custom' } } },
      },
    },
    {
      name: 'and shared again',
      given: { config: { folders: [trips], cpWithdrawnFolders: { f1: 5 } } },
      op: { kind: 'folder-op', folder: { id: 'f1', visibility: 'family' } },
      answer: `+ | persist config | ${foldersSaved}`,
      leaves: { config: { cpWithdrawnFolders: {}, folderVisibility: { f1: { visibility: 'family' } } } },
    },
    {
      name: 'a folder that was never here was never hers',
      op: { kind: 'folder-vis-op', folderId: 'f1', visibility: 'custom' },
      answer: `+ | ${settingsSaved}`,
      leaves: { config: { folderVisibility: { f1: { visibility: 'custom', parentIds: [] } } } },
    },
    {
      name: 'the co-parent decides nothing here',
      op: { kind: 'folder-vis-op', folderId: 'f1', visibility: 'family', _role: 'coparent' },
      answer: '-',
    },
    {
      name: 'media may travel again; ops that were taken for moments go',
      given: {
        config: { folders: [{ ...trips, reach: 'local' }], folderReach: { f1: 'local' } },
        events: [{ id: 'm1' }, { id: 'o1', kind: 'folder-reach-op' }],
      },
      op: { kind: 'folder-reach-op', folderId: 'f1', reach: 'cloud' },
      answer: `+ | ${momentsSaved} | ${foldersSaved}`,
      leaves: {
        config: { folders: [{ ...trips, reach: undefined }], folderReach: {} },
        events: [{ id: 'm1' }],
      },
    },
  ])('$name', run);
});

describe('lists, letters and health', () => {
  const list = (change: Fields): Fields => ({ kind: 'list-op', ...change });
  const todo = { id: 't1', text: 'Book dentist', listId: 'l1', calEventId: 'e1', updatedAt: 5 };

  test.each<Case>([
    {
      name: 'the other parent ticks a to-do that has a calendar entry',
      given: { lists: { todo: { lists: [], items: [todo] } } },
      op: list({ domain: 'todo', op: 'item', item: { ...todo, done: true }, _role: 'coparent' }),
      answer: '+ | calEventDelete e1 | persist lists | notify {"type":"todoDone","text":"Book dentist"}',
    },
    {
      name: 'the same tick again',
      given: { lists: { todo: { lists: [], items: [{ ...todo, done: true }] } } },
      op: list({ domain: 'todo', op: 'item', item: { ...todo, done: true }, _role: 'coparent' }),
      answer: '+ | persist lists | notify {"type":"list"}',
    },
    {
      name: "an owner that the sender claims doesn't count",
      op: list({ domain: 'notes', op: 'item', item: { id: 'n1', owner: 'admin' }, _role: 'coparent' }),
      answer: '+ | persist lists | notify {"type":"list"}',
      leaves: {
        lists: { notes: { items: [{ id: 'n1', owner: 'coparent' }] }, todo: { lists: [], items: [] } },
      },
    },
    {
      name: "the co-parent doesn't change who sees what the admin owns",
      given: { lettersCards: { items: { c1: { id: 'c1', owner: 'admin', scope: 'private' } }, folders: {} } },
      op: list({ domain: 'letters', op: 'item', item: { id: 'c1', scope: 'shared' }, _role: 'coparent' }),
      answer: '+ | persist lists | notify {"type":"list"}',
      leaves: { lettersCards: { items: { c1: { id: 'c1', owner: 'admin', scope: 'private' } } } },
    },
    {
      name: 'a list keeps the fields that the op leaves out',
      given: {
        lists: { todo: { lists: [{ id: 'l1', name: 'Home', icon: '🏠', owner: 'admin' }], items: [] } },
      },
      op: list({ domain: 'todo', op: 'container', container: { id: 'l1', name: 'House' } }),
      answer: '+ | persist lists',
      leaves: { lists: { todo: { lists: [{ id: 'l1', name: 'House', icon: '🏠', owner: 'admin' }] } } },
    },
    {
      name: 'notes have no lists',
      op: list({ domain: 'notes', op: 'container', container: { id: 'l1' } }),
      answer: '-',
    },
    {
      name: 'a recipe list goes with its recipes',
      given: {
        lists: {
          recipes: {
            lists: [{ id: 'l1' }],
            items: [
              { id: 'r1', listId: 'l1' },
              { id: 'r2', listId: 'l2' },
            ],
          },
        },
      },
      op: list({ domain: 'recipes', op: 'delContainer', containerId: 'l1' }),
      answer: '+ | persist lists | listPhotoDel {"domain":"recipes","ids":["r1"]}',
      leaves: { lists: { recipes: { lists: [], items: [{ id: 'r2' }] } } },
    },
    ...(
      [
        [
          'data:image/png;base64,AA',
          ' | listPhoto {"domain":"recipes","id":"r1","photo":"data:image/png;base64,AA"}',
        ],
        [1, ''],
        ['', ' | listPhotoDel {"domain":"recipes","ids":["r1"]}'],
      ] as const
    ).map(([photo, more]) => ({
      name: `a recipe whose photo is ${JSON.stringify(photo)}`,
      op: list({ domain: 'recipes', op: 'item', item: { id: 'r1', photo } }),
      answer: `+ | persist lists${more}`,
    })),
    {
      name: 'a deleted letter leaves its moment, outside the letters',
      given: {
        lettersCards: { items: { c1: { id: 'c1' } }, folders: {} },
        events: [{ id: 'm1', lcItemId: 'c1', folderId: 'letters' }],
      },
      op: list({ domain: 'letters', op: 'del', itemId: 'c1' }),
      answer: `+ | ${momentsSaved} | persist lists`,
      leaves: {
        lettersCards: { items: {} },
        events: [{ id: 'm1', lcItemId: undefined, folderId: null, updatedAt: NOW }],
      },
    },
    {
      name: 'a sender forgotten elsewhere',
      given: { memory: { senderRules: { 'a@b.c': {} } } },
      op: list({ domain: 'memory', op: 'memdel', email: 'a@b.c', _role: 'coparent' }),
      answer: '+ | persist lists',
      leaves: { memory: { senderRules: {} } },
    },
    {
      name: 'a new health record is private unless it says shared',
      op: { kind: 'health-op', id: 'h1', scope: 'family', updatedAt: 5, _role: 'coparent' },
      answer: '+ | persist events | render health',
      leaves: {
        events: [
          {
            id: 'h1',
            type: 'health-record',
            folderId: 'health',
            newsletterExclude: true,
            scope: 'private',
            kidId: null,
            hkind: 'other',
            ts: '2026-05-20T00:00:00.000Z',
            title: '',
            growth: null,
            _healthUpdatedAt: 5,
          },
        ],
      },
    },
    {
      name: "the co-parent's edit of a private one leaves it private, and its photo there",
      given: { events: [{ id: 'h1', scope: 'private', photo: 'a.jpg', _healthUpdatedAt: 5 }] },
      op: { kind: 'health-op', id: 'h1', scope: 'shared', title: 'Flu', updatedAt: 5, _role: 'coparent' },
      answer: '+ | persist events | render health',
      leaves: { events: [{ scope: 'private', photo: 'a.jpg', title: 'Flu' }] },
    },
    {
      name: 'how new health records start',
      given: { config: { healthShare: { k1: 'private' } } },
      op: { kind: 'health-share-op', kidKey: 'k1', scope: 'shared' },
      answer: '+ | persist config',
      leaves: { config: { healthShare: { k1: 'shared' } } },
    },
  ])('$name', run);
});

describe('calendar, names and people', () => {
  const event = { id: 'e1', title: 'Ballet', scope: 'private', updatedAt: 5 };
  const saved = 'persist calendar | render calendar';

  test.each<Case>([
    {
      name: "the co-parent's edit keeps the scope; the sender's role is no part of the event",
      given: { calendar: { events: [event] } },
      op: { kind: 'calendar', ...event, title: 'Ballet, 4 pm', scope: 'shared', _role: 'coparent' },
      answer: `+ | ${saved} | notify {"type":"cal"}`,
      leaves: {
        calendar: { events: [{ ...event, title: 'Ballet, 4 pm', kind: undefined, _role: undefined }] },
      },
    },
    {
      name: 'the admin sets it',
      given: { calendar: { events: [event] } },
      op: { kind: 'calendar', ...event, scope: 'shared', _role: 'admin' },
      answer: `+ | ${saved}`,
      leaves: { calendar: { events: [{ ...event, scope: 'shared' }] } },
    },
    {
      name: 'an older revision',
      given: { calendar: { events: [event] } },
      op: { kind: 'calendar', ...event, updatedAt: 4 },
      answer: '-',
      leaves: { calendar: { events: [event], deleted: {} } },
    },
    {
      name: 'a delete of what was never here is remembered',
      op: { kind: 'calendar', id: 'e1', _deleted: true },
      answer: '-',
      leaves: { calendar: { events: [], deleted: { e1: NOW } } },
    },
    {
      name: 'a cleared family name, and a parent who gives none',
      given: { config: { familyName: 'Miller', parentNames: { admin: 'Jo', coparent: '' } } },
      op: { kind: 'names-op', admin: '', coparent: 'Sam', familyName: '  ' },
      answer: `+ | ${settingsSaved}`,
      leaves: { config: { parentNames: { admin: 'Jo', coparent: 'Sam' }, familyName: undefined } },
    },
    {
      name: 'a long family name',
      op: { kind: 'names-op', familyName: ` ${'x'.repeat(70)}` },
      answer: `+ | ${settingsSaved}`,
      leaves: { config: { familyName: 'x'.repeat(60) } },
    },
    ...['au', 'AU-', 'AUS', ''].map((region) => ({
      name: `"${region}" is no region`,
      op: { kind: 'holiday-region-op', region, id: 'o1' },
      answer: '-',
    })),
    {
      name: 'a child without a name',
      op: { kind: 'family-op', child: { id: 'k1', dob: '2020-02-29' } },
      answer: '+ | persist family | render family',
      leaves: { family: [{ id: 'k1', name: 'Child', dob: '2020-02-29' }] },
    },
    {
      name: 'the same child again',
      given: { family: [{ id: 'k1', name: 'Mia', dob: '' }] },
      op: { kind: 'family-op', child: { id: 'k1', name: 'Mia', photoData: '' } },
      answer: '-',
    },
    {
      name: "a contact's newer copy supersedes the delete",
      given: { config: { deletedPeople: { p1: 5 } } },
      op: { kind: 'people-op', person: { id: 'p1', updatedAt: 6, email: null, secret: 1 } },
      answer: '+ | persist config | persist people | render settings',
      leaves: {
        config: { deletedPeople: {} },
        people: [
          { id: 'p1', name: 'Contact', relationship: 'other', email: null, updatedAt: 6, secret: undefined },
        ],
      },
    },
    {
      name: 'the newsletter for an address that is known in other letters',
      given: { people: [{ id: 'p1', email: 'Nana@Home.example', updatedAt: 9 }] },
      op: { kind: 'people-nl-op', email: 'nana@home.example', subscribed: true, ts: 5 },
      answer: '+ | persist people | render settings',
      leaves: { people: [{ id: 'p1', canReceive: true, updatedAt: 9 }] },
    },
    {
      name: 'for a new reader',
      op: { kind: 'people-nl-op', email: 'Al@b.c', subscribed: true, ts: 5 },
      answer: '+ | persist people | render settings',
      leaves: {
        people: [{ id: 'new', name: 'Al@b.c', relationship: 'friend', canReceive: true, updatedAt: 5 }],
      },
    },
    {
      name: 'nobody to take off the list',
      op: { kind: 'people-nl-op', email: 'al@b.c', subscribed: false },
      answer: '-',
    },
  ])('$name', run);

  test("a computer's own list of deleted events is left to its store", () => {
    const tombstones = [{ id: 'e1', at: 9 }];
    const state: Fields = { calendar: { events: [], deleted: tombstones } };
    const fold = (op: Fields) => applyOp(state, { kind: 'calendar', id: 'e1', ...op }).changed;
    expect(fold({ updatedAt: 5 })).toBe(true);
    expect(fold({ updatedAt: 7, _deleted: true })).toBe(true);
    expect(fold({ updatedAt: 7 })).toBe(false);
    expect(JSON.stringify(state.calendar)).toBe('{"events":[],"deleted":[{"id":"e1","at":9}]}');
  });
});

describe('inbox and newsletters', () => {
  const triage = (entry: Fields) => ({ config: { emailTriage: { r1: entry } } });
  const triaged = '+ | persist config | render inbox';
  const issue = { id: 'n1', sentAt: 5, items: [{ eventId: 'm1' }, { text: 'Hello' }], thumb: 1 };
  const issuesSaved = 'persist newsletters | render newsletter';

  test.each<Case>([
    {
      name: 'unread again, for one parent',
      given: triage({ r: { admin: 10, coparent: 10 } }),
      op: { kind: 'email-triage-op', relayId: 'r1', act: 'unread', who: 'admin', ts: 20 },
      answer: triaged,
      leaves: triage({ r: { admin: undefined, coparent: 10 }, ur: { admin: 20 } }),
    },
    {
      name: 'a late filing that is older than the reopening still tells who has read',
      given: triage({ ft: 20 }),
      op: { kind: 'email-triage-op', relayId: 'r1', act: 'file', folderName: 'School', who: 'admin', ts: 10 },
      answer: triaged,
      leaves: triage({ f: undefined, ft: 20, r: { admin: 10 } }),
    },
    {
      name: 'somebody who is no parent files, and reads nothing',
      op: {
        kind: 'email-triage-op',
        relayId: 'r1',
        act: 'file',
        folderName: 'x'.repeat(100),
        who: 'partner',
      },
      answer: triaged,
      leaves: triage({ f: { n: 'x'.repeat(80), t: NOW }, r: undefined }),
    },
    {
      name: 'an act that nobody knows',
      op: { kind: 'email-triage-op', relayId: 'r1', act: 'snooze' },
      answer: '-',
      leaves: triage({}),
    },
    {
      name: 'a phone saves an issue and asks to send it',
      op: { kind: 'newsletter-op', op: 'save', newsletter: issue, send: true },
      answer: `+ | ${issuesSaved} | newsletter {"mode":"save","entryId":"n1","alreadySent":false,"send":true}`,
      leaves: {
        newsletters: [
          {
            id: 'n1',
            sentAt: 5,
            title: 'Family newsletter',
            month: '',
            year: '',
            items: issue.items,
            html: '',
            publishedEventIds: ['m1'],
            sent: false,
            thumb: undefined,
          },
        ],
      },
    },
    {
      name: 'the same save again sends nothing',
      given: { newsletters: [{ id: 'n1', sent: true, sentAt: 7 }] },
      op: { kind: 'newsletter-op', op: 'save', newsletter: issue, send: true },
      answer: `+ | ${issuesSaved} | newsletter {"mode":"save","entryId":"n1","alreadySent":false,"send":false}`,
      leaves: { newsletters: [{ id: 'n1', sent: true, sentAt: 7 }] },
    },
    {
      name: 'the phone has sent it itself: its moments are used up',
      given: { events: [{ id: 'm1' }] },
      op: { kind: 'newsletter-op', op: 'save', newsletter: { items: [{ eventId: 'm1' }] }, alreadySent: 1 },
      answer: `+ | ${issuesSaved} | newsletter {"mode":"save","entryId":"nl-${NOW}","alreadySent":true,"send":false} | persist events`,
      leaves: { newsletters: [{ sent: true, sentAt: NOW }], events: [{ newsletterPublished: true }] },
    },
    {
      name: "another family's issue is sent already",
      op: { kind: 'newsletter-op', op: 'save', newsletter: { id: 'n1', received: true, fromFamily: 'Lee' } },
      answer: `+ | ${issuesSaved} | newsletter {"mode":"save","entryId":"n1","alreadySent":false,"send":false}`,
      leaves: { newsletters: [{ received: true, fromFamily: 'Lee', sent: true }] },
    },
    {
      name: 'marked as sent',
      given: { newsletters: [{ id: 'n1', publishedEventIds: ['m1'] }], events: [{ id: 'm1' }] },
      op: { kind: 'newsletter-op', op: 'mark-sent', id: 'n1' },
      answer: '+ | persist newsletters | persist events | render newsletter',
      leaves: { newsletters: [{ sent: true, sentAt: NOW }], events: [{ newsletterPublished: true }] },
    },
    {
      name: 'marked as sent before',
      given: { newsletters: [{ id: 'n1', sent: true }] },
      op: { kind: 'newsletter-op', op: 'mark-sent', id: 'n1' },
      answer: '-',
    },
    {
      name: 'to be sent by this computer',
      op: { kind: 'newsletter-op', op: 'send', id: 'n1' },
      answer: '- | newsletter {"mode":"send","id":"n1"}',
      leaves: { newsletters: [] },
    },
  ])('$name', run);

  test('the record of dealt-with mail keeps 90 days, and of those the newest 400', () => {
    const recent = Array.from({ length: 401 }, (_, at) => [`r${at}`, { r: { admin: NOW - 500 + at } }]);
    const state = {
      config: {
        emailTriage: Object.fromEntries([
          ['old', { d: NOW - 91 * DAY }],
          ['empty', {}],
          ['unread', { d: 1, ur: { coparent: NOW } }],
          ...recent,
        ]),
      },
    };
    expect(KinhavenOps.pruneEmailTriage(state, NOW)).toBe(true);
    expect(Object.keys(state.config.emailTriage)).toEqual(['unread', ...recent.slice(2).map(([id]) => id)]);
    expect(KinhavenOps.pruneEmailTriage(state, NOW)).toBe(false);
  });
});
