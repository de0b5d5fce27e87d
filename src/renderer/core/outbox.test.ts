import { beforeEach, expect, test } from 'vitest';
import type { ListChange, QueuedOp } from '../../shared/document';
import { fakeBridge } from './fake-bridge';
import { provide } from './hooks';
import {
  _lcFolderPrivate,
  _lcWireItem,
  _lid,
  _photoSrc,
  emitListOp,
  emitSyncOp,
  outboxTaken,
} from './outbox';
import { ensureLettersCards, ensureLists, state } from './state';

let written: QueuedOp[][];

beforeEach(() => {
  written = [];
  fakeBridge({
    'storage:set': (key, value) => {
      if (key === 'listOps') written.push(structuredClone(value as QueuedOp[]));
      return true;
    },
  });
  state.listOps = [];
  state.lists = null as never;
  state.lettersCards = null as never;
  ensureLists();
  ensureLettersCards();
});

const settled = () => new Promise((done) => setTimeout(done));

test('an op is stamped, keeps its own id and holds the record as it was', async () => {
  const item = { id: 'td-1', listId: 'tl-1', text: 'Milk' };
  emitListOp({ domain: 'todo', op: 'item', item });
  item.text = 'Bread';
  emitSyncOp({ kind: 'event-del', id: 'mine', ts: 1, eventId: 'm1' });
  await settled();
  expect(state.listOps).toEqual([
    {
      kind: 'list-op',
      id: expect.stringMatching(/^op-[0-9a-z]{8}-[0-9a-f]{6}$/),
      ts: expect.any(Number),
      domain: 'todo',
      op: 'item',
      item: { id: 'td-1', listId: 'tl-1', text: 'Milk' },
    },
    { kind: 'event-del', id: 'mine', ts: expect.any(Number), eventId: 'm1' },
  ]);
  expect(state.listOps[1]?.ts).toBeGreaterThan(1);
  expect(written.at(-1)).toEqual(state.listOps);
});

test('ops leave the outbox oldest first, and only once a push took them', async () => {
  const emit = (from: number, to: number) => {
    for (let i = from; i < to; i++) emitSyncOp({ kind: 'event-del', id: `op-${i}`, eventId: `m${i}` });
  };
  emit(0, 700);
  await settled();
  expect(state.listOps).toHaveLength(700);

  const handed = [...state.listOps];
  emit(700, 701);
  outboxTaken(handed);
  emit(701, 702);
  await settled();
  expect(state.listOps).toHaveLength(602);
  expect(written.at(-1)).toHaveLength(602);
  expect([state.listOps[0]?.id, state.listOps.at(-1)?.id]).toEqual(['op-100', 'op-701']);
});

test('a burst is written once, and no write waits for the disk', async () => {
  for (let i = 0; i < 50; i++) emitSyncOp({ kind: 'event-del', eventId: `m${i}` });
  await Promise.resolve();
  emitSyncOp({ kind: 'event-del', eventId: 'last' });
  await Promise.resolve();
  expect(written.map((ops) => ops.length)).toEqual([50, 51]);
});

test('content of private lists, notes and letters stays here; deletes always travel', () => {
  state.lists.todo.lists = [{ id: 'open' }, { id: 'own', scope: 'private' }];
  state.lists.shopping.cats = [{ id: 'gifts', scope: 'private' }];
  state.lettersCards.folders = {
    top: { id: 'top', parentId: null, scope: 'private' },
    middle: { id: 'middle', parentId: 'top', scope: 'shared' },
    low: { id: 'low', parentId: 'middle' },
  };
  const cases: [ListChange, boolean][] = [
    [{ domain: 'todo', op: 'item', item: { id: '1', listId: 'open', scope: 'private' } }, true],
    [{ domain: 'todo', op: 'item', item: { id: '1', listId: 'own' } }, false],
    [{ domain: 'todo', op: 'item', item: { id: '1', listId: 'unknown' } }, true],
    [{ domain: 'todo', op: 'del', itemId: '1' }, true],
    [{ domain: 'todo', op: 'container', container: { id: 'own', scope: 'private' } }, false],
    [{ domain: 'todo', op: 'delContainer', containerId: 'own' }, true],
    [{ domain: 'shopping', op: 'item', item: { id: '1', catId: 'gifts' } }, false],
    [{ domain: 'notes', op: 'item', item: { id: '1', scope: 'private' } }, false],
    [{ domain: 'notes', op: 'item', item: { id: '1' } }, true],
    [{ domain: 'letters', op: 'item', item: { id: '1', folderId: 'low', scope: 'shared' } }, false],
    [{ domain: 'letters', op: 'item', item: { id: '1', scope: 'private' } }, false],
    [{ domain: 'letters', op: 'item', item: { id: '1', folderId: null } }, true],
    [{ domain: 'letters', op: 'folder', folder: { id: 'new', parentId: 'low' } }, false],
    [{ domain: 'letters', op: 'delFolder', folderId: 'top' }, true],
    [{ domain: 'memory', op: 'memdel', email: 'a@b.cd' }, true],
  ];
  for (const [change, travels] of cases) {
    state.listOps = [];
    emitListOp(change);
    expect(state.listOps.length === 1, JSON.stringify(change)).toBe(travels);
  }
});

test('letters folders in a circle end the walk', () => {
  state.lettersCards.folders = { a: { id: 'a', parentId: 'b' }, b: { id: 'b', parentId: 'a' } };
  expect(_lcFolderPrivate('a')).toBe(false);
});

test('a photo that lives on the relay travels as its flag, one picked here as it is', () => {
  provide({ _drainedItemPath: (id) => (id === 'home' ? '/archive/home.jpg' : '') });
  const here = { id: 'here', photo: '/archive/here.jpg' };
  expect(_lcWireItem(here)).toBe(here);
  expect(_lcWireItem({ id: 'home', photo: '/archive/home.jpg' })).toEqual({ id: 'home', photo: 1 });
  expect(_lcWireItem({ id: 'x', _photoRef: { mediaId: 'x' } })).toEqual({ id: 'x', photo: 1 });
  expect([1, true, '1', null, '', undefined].map((photo) => _photoSrc(photo as never)).join('')).toBe('');
  expect(_photoSrc('data:image/png;base64,AA')).toBe('data:image/png;base64,AA');
});

test('ids made in the same millisecond never meet', () => {
  const now = Date.now();
  const ids = Array.from({ length: 20_000 }, () => _lid('td', now));
  expect(ids[0]).toMatch(/^td-[0-9a-z]{8}-[0-9a-f]{6}$/);
  expect(new Set(ids).size).toBe(ids.length);
});
