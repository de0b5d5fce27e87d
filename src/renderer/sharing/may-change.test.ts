import { beforeEach, expect, test } from 'vitest';
import { ensureLettersCards, ensureLists, state } from '../core/state';
import { asAllowed } from './may-change';

beforeEach(() => {
  state.config = {
    folders: [{ id: 'diary' }, { id: 'school' }, { id: 'scans' }],
    folderVisibility: { diary: { visibility: 'custom' } },
    folderReach: { scans: 'local' },
    healthShare: { theo: 'private' },
  };
  state.family = [{ id: 'ava' }, { id: 'theo' }];
  state.events = [
    { id: 'hidden', folderId: 'diary', text: 'Dear diary' },
    { id: 'scan', folderId: 'scans' },
    { id: 'open', folderId: 'school' },
    { id: 'rash', type: 'health-record', scope: 'private' },
    { id: 'dose', type: 'medicine', kidId: 'theo' },
  ];
  state.calendar = { events: [{ id: 'lawyer', scope: 'private' }, { id: 'swim' }], deleted: [] };
  Object.assign(state, { lists: null, lettersCards: null });
  ensureLists();
  ensureLettersCards();
  state.lists.todo = {
    lists: [{ id: 'ours' }, { id: 'gifts', scope: 'private' }],
    items: [
      { id: 'milk', listId: 'ours' },
      { id: 'ring', listId: 'gifts', calEventId: 'swim' },
    ],
  };
  state.lettersCards = {
    folders: { shut: { id: 'shut', scope: 'private' }, within: { id: 'within', parentId: 'shut' } },
    items: { own: { id: 'own', folderId: 'within' }, card: { id: 'card' } },
  };
});

const about = (kind: string, fields: object) => ({ kind, ...fields });
const list = (domain: string, fields: object) => ({ kind: 'list-op', domain, ...fields });

test.each<[string, object[], boolean]>([
  [
    'what is hidden from him',
    [
      ...['hidden', 'rash', 'dose'].flatMap((eventId) => [
        about('event-folder', { eventId, folderId: 'school' }),
        about('event-cap', { eventId, text: '' }),
        about('photo-edit', { eventId, photo: 1, editedAt: 9 }),
        about('event-del', { eventId }),
        about('media-req', { eventId }),
        about('health-op', { id: eventId, scope: 'shared' }),
        { id: eventId, photo: 'data:,' },
      ]),
      about('folder-op', { folder: { id: 'diary', name: 'Ours' } }),
      about('folder-op', { folder: { id: 'diary', _deleted: true } }),
      about('folder-reach-op', { folderId: 'diary', reach: 'cloud' }),
      about('calendar', { id: 'lawyer', done: true }),
      about('calendar', { id: 'lawyer', _deleted: true }),
      about('calendar', { id: 'swim', title: 'The date of a private to-do' }),
    ],
    false,
  ],
  [
    'who sees what',
    [
      about('folder-vis-op', { folderId: 'school', visibility: 'family' }),
      about('health-share-op', { kidKey: 'theo', scope: 'shared' }),
      about('health-share-op', { kidKey: 'adult:admin', scope: 'shared' }),
    ],
    false,
  ],
  [
    'by a road that isn’t his',
    [
      about('event-folder', { eventId: 'scan', folderId: 'school' }),
      about('event-folder', { eventId: 'open', folderId: 'diary' }),
      about('health-op', { id: 'open', op: 'delete' }),
    ],
    false,
  ],
  [
    'what he sees, and what isn’t here yet',
    [
      about('event-folder', { eventId: 'open', folderId: null }),
      about('event-cap', { eventId: 'scan', text: 'Report' }),
      about('event-cap', { eventId: 'later', text: 'His own' }),
      about('folder-op', { folder: { id: 'his', name: 'Football' } }),
      about('health-share-op', { kidKey: 'ava', scope: 'private' }),
      about('health-share-op', { kidKey: 'adult:coparent', scope: 'shared' }),
      { id: 'new', folderId: 'unknown' },
    ],
    true,
  ],
])('the other parent changes %s', (_, ops, may) => {
  for (const op of ops) {
    expect(!!asAllowed({ ...op, _role: 'coparent' }, 'admin'), JSON.stringify(op)).toBe(may);
    expect(!!asAllowed({ ...op, _role: 'admin' }, 'admin'), 'her own phone').toBe(true);
  }
});

test('a private list or letter is this computer’s own, whoever still has an old copy', () => {
  const mine = [
    list('todo', { op: 'item', item: { id: 'ring', listId: 'ours' } }),
    list('todo', { op: 'item', item: { id: 'new', listId: 'gifts' } }),
    list('todo', { op: 'del', itemId: 'ring' }),
    list('todo', { op: 'container', container: { id: 'gifts', scope: 'shared' } }),
    list('todo', { op: 'delContainer', containerId: 'gifts' }),
    list('letters', { op: 'item', item: { id: 'own' } }),
    list('letters', { op: 'del', itemId: 'own' }),
    list('letters', { op: 'delFolder', folderId: 'within' }),
  ];
  const ours = [
    list('todo', { op: 'item', item: { id: 'milk', listId: 'ours', done: true } }),
    list('letters', { op: 'del', itemId: 'card' }),
    list('letters', { op: 'item', item: { id: 'new' } }),
  ];
  const taken = [...mine, ...ours].filter((op) => asAllowed({ ...op, _role: 'admin' }, 'coparent'));
  expect(taken).toEqual(ours);
});

test('on his computer she changes nothing that he has made private, nor whom he tells of a child’s health', () => {
  const [mine, ours] = [
    [
      about('calendar', { id: 'lawyer', done: true }),
      about('health-op', { id: 'rash', text: 'As it was' }),
      about('event-del', { eventId: 'rash' }),
      about('health-share-op', { id: 'seed-health-ava', kidKey: 'ava', scope: 'private' }),
    ],
    [
      about('calendar', { id: 'later' }),
      about('event-del', { eventId: 'hidden' }),
      about('health-share-op', { id: 'of her phone', kidKey: 'ava', scope: 'private' }),
    ],
  ];
  const taken = [...mine, ...ours].filter((op) => asAllowed({ ...op, _role: 'admin' }, 'coparent'));
  expect(taken).toEqual(ours);
  expect(asAllowed({ ...mine[0], _role: 'coparent' }, 'coparent'), 'his own phone').toBeTruthy();
});

test('he gets no pictures by a newsletter or a request either, and opens no folder by renaming it', () => {
  const items = [{ eventId: 'hidden' }, { eventId: 'open' }, { text: 'Hello' }];
  const allowed = (op: object) => asAllowed({ ...op, _role: 'coparent' }, 'admin');
  expect(allowed({ kind: 'newsletter-op', op: 'save', newsletter: { id: 'n', items } })).toMatchObject({
    newsletter: { items: items.slice(1) },
  });
  expect(allowed({ kind: 'thumb-req', ids: ['hidden', 'open'] })).toMatchObject({ ids: ['open'] });
  const folder = { id: 'school', name: 'School', visibility: 'family' };
  expect(allowed({ kind: 'folder-op', folder })?.['folder']).toEqual({ id: 'school', name: 'School' });
});

test('a full copy says who made a moment, and the other parent’s makes none his own', () => {
  const made = (_role: string, _made: string) => asAllowed({ id: 'm', _role, _made }, 'admin');
  expect([made('coparent', 'admin'), made('admin', 'coparent'), made('coparent', 'coparent')]).toEqual([
    { id: 'm', _role: 'admin' },
    { id: 'm', _role: 'coparent' },
    { id: 'm', _role: 'coparent' },
  ]);
});
