import { beforeEach, expect, test, vi } from 'vitest';
import { fakeBridge } from '../core/fake-bridge';
import { ensureLettersCards, ensureLists, state } from '../core/state';
import {
  isLacking,
  lacksAnything,
  lacksMoments,
  lacksShared,
  readPhonesCopy,
  takePhonesNews,
  withLacking,
} from './lacking';

const DAY = 86_400_000;
let copy: Record<string, unknown>;

beforeEach(() => {
  fakeBridge({
    'storage:set': () => true,
    'relay:snapshot-read': () => ({ ok: true, snapshot: structuredClone(copy) }),
  });
  Object.assign(state, { events: [], family: [], people: [], newsletters: [], listOps: [] });
  state.config = { folders: [{ id: 'school', name: 'School' }], _toldPhonesAt: 100 };
  state.calendar = { events: [], deleted: [] };
  state.lists = null as never;
  ensureLists();
  state.lettersCards = null as never;
  ensureLettersCards();
});

const mine = () => ({
  updatedAt: 9,
  familyName: '',
  timeline: state.events.map(({ id, ts }) => ({ id, ts })),
  kids: [] as object[],
  lists: { todo: { items: state.lists.todo.items } },
  emailTriage: {},
});

test('what the phones had and this computer lacks rides on until it is here again or is deleted', async () => {
  copy = {
    updatedAt: 50,
    flip: 40,
    familyName: 'The Marlows',
    timeline: ['here', 'lost', 'deleted', 'deleted lately', 'oldest'].map((id, i) => ({
      id,
      ts: `2026-01-0${9 - i}`,
    })),
    kids: [{ id: 'ava' }],
    lists: {
      todo: { items: [{ id: 'milk' }, { id: 'ticked off' }, { id: 'on a deleted list', listId: 'party' }] },
    },
    emailTriage: { mail: { d: 1 } },
  };
  state.events = [
    { id: 'here', ts: '2026-01-09' },
    { id: 'new', ts: '2026-01-02' },
  ];
  Object.assign(state.config, { deletedMoments: { deleted: 1 }, _gone: { 'deleted lately': 1 } });
  const op = { kind: 'list-op', ts: 1, domain: 'todo' } as const;
  state.listOps = [
    { ...op, id: 'o', op: 'del', itemId: 'ticked off' },
    { ...op, id: 'p', op: 'delContainer', containerId: 'party' },
  ];
  expect(await readPhonesCopy()).toBe(false);
  expect(['lost', 'here', 'deleted', 'ava'].map(isLacking)).toEqual([true, false, false, true]);
  const [lost, oldest] = [
    { id: 'lost', ts: '2026-01-08' },
    { id: 'oldest', ts: '2026-01-05' },
  ];
  expect(withLacking(mine())).toEqual({
    updatedAt: 9,
    familyName: 'The Marlows',
    timeline: [{ id: 'here', ts: '2026-01-09' }, lost, oldest, { id: 'new', ts: '2026-01-02' }],
    kids: [{ id: 'ava' }],
    lists: { todo: { items: [{ id: 'milk' }] } },
    emailTriage: { mail: { d: 1 } },
  });

  state.events.push({ id: 'lost' }, { id: 'oldest' });
  state.family = [{ id: 'ava' }];
  expect(lacksAnything()).toBe(true);
  state.lists.todo.items.push({ id: 'milk' } as never);
  expect([lacksAnything(), withLacking(mine())]).toEqual([false, mine()]);
});

test('a computer hears what the phones have unless it wrote that itself and lost nothing since', async () => {
  const cases = [
    // It was never noted that the moments couldn't be read.
    [{ _toldPhonesAt: 50 }, true],
    [{ _toldPhonesAt: 50, _putBackAfter: 40 }, false],
    // The other computer's clock is behind.
    [{ _toldPhonesAt: 70 }, true],
    [{ _putBackAfter: 50 }, false],
    [{ _toldPhonesAt: 50, _lostRecords: 'maybe' }, false],
    [{ _toldPhonesAt: 50, _lostRecords: 'gone' }, true],
  ] as const;
  copy = { updatedAt: 50, timeline: [{ id: 'lost' }] };
  takePhonesNews();
  for (const [config, hears] of cases) {
    state.config = config;
    await readPhonesCopy();
    expect([takePhonesNews() !== null, lacksMoments()]).toEqual([hears, true]);
  }
  copy = { updatedAt: 50, timeline: [] };
  state.config = { _toldPhonesAt: 50 };
  await readPhonesCopy();
  expect(takePhonesNews()).toBeNull();
});

test('an item stays with the phones until its list is here too', async () => {
  const todo = { lists: [{ id: 'jobs' }], items: [{ id: 'bins', listId: 'jobs' }] };
  copy = { lists: { todo } };
  await readPhonesCopy();
  Object.assign(state.lists.todo, { lists: [], items: todo.items });
  const none = { lists: { todo: { lists: [], items: [] } } };
  expect(withLacking(none)).toEqual(copy);
  state.lists.todo.lists.push({ id: 'jobs' } as never);
  expect(withLacking(none)).toEqual(none);
});

test('a full copy waits for what both parents should have, but not for ever', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const hers = {
    folders: [{ id: 'diary', visibility: 'custom' }],
    index: [{ id: 'm1', ty: 'photo', f: 'diary' }],
    health: [{ id: 'h1', scope: 'private' }],
    newsletters: [{ id: 'n1' }],
    newsletter: { id: 'n1' },
  };
  copy = hers;
  await readPhonesCopy();
  expect([lacksAnything(), lacksShared()]).toEqual([true, false]);
  for (const more of [
    { index: [{ id: 'm2', ty: 'photo', f: 'school' }] },
    { health: [{ id: 'h2', scope: 'shared' }] },
    { lists: { todo: { items: [{ id: 't1' }] } } },
    { lists: { wishlist: { lists: [{ id: 'w1' }] } } },
  ]) {
    copy = { ...hers, ...more };
    await readPhonesCopy();
    expect(lacksShared()).toBe(true);
  }
  vi.setSystemTime(Date.now() + 14 * DAY);
  expect(lacksShared()).toBe(false);
});

test('what another computer hid stays hidden, whatever older settings say here', async () => {
  copy = {
    updatedAt: 101,
    folders: [
      { id: 'school', visibility: 'custom', reach: 'local' },
      { id: 'unknown', visibility: 'custom' },
    ],
    healthShare: { ava: 'private', theo: 'shared' },
  };
  state.family = [{ id: 'ava' }, { id: 'theo' }];
  const { folders, _toldPhonesAt } = state.config;
  await readPhonesCopy();
  expect(state.config).toEqual({
    folders,
    _toldPhonesAt,
    folderVisibility: { school: { visibility: 'custom', parentIds: [] } },
    folderReach: { school: 'local' },
    healthShare: { ava: 'private' },
  });
  // This computer has written since: its own settings are the newer ones. Unless it only tried.
  for (const [_toldPhonesAt, isHidden] of [[101, false] as const, [100, true] as const]) {
    state.config = { folders, _toldPhonesAt, _snapLast: { at: 102, ok: false } };
    await readPhonesCopy();
    expect(!!state.config.folderVisibility).toBe(isHidden);
  }
});
