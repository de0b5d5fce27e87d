import { beforeEach, expect, test, vi } from 'vitest';
import type { MediaEntry } from '../../../shared/media-objects';
import { fakeBridge } from '../../core/fake-bridge';
import { ensureLettersCards, state } from '../../core/state';
import { _sync } from '../../core/sync-state';
import { beAuthor } from '../../sharing/fake-author';
import { _mediaVisReconcileDesk, checkStamps } from './reconcile';
import { _mediaVisResolverDesk, _mvisDecl, _withVis } from './visibility';

let listing: { ok: true; eventIds: string[]; items: MediaEntry[] | null } | { ok: false; error: string };
let posts: [count: number, isPrivate: boolean][];
let refuse: string;
let meanwhile: () => void;
let ratchets: number;
let now = Date.UTC(2026, 0, 1);

beforeEach(async () => {
  // Each test begins with a pass that is due.
  now += 60 * 60 * 1000;
  vi.useFakeTimers({ toFake: ['Date'], now });
  posts = [];
  refuse = '';
  meanwhile = () => undefined;
  ratchets = 0;
  fakeBridge({
    'storage:set': () => true,
    'relay:snapshot-read': () => ({ ok: true, snapshot: null }),
    'relay:media-list': () => listing,
    'relay:media-vis': ({ ids, priv }) => {
      if (refuse) return { ok: false, error: refuse };
      posts.push([ids.length, priv]);
      meanwhile();
      return { ok: true, restamped: ids.length * 2, refused: 1 };
    },
    'relay:media-vis-ratchet': () => {
      ratchets++;
      return { ok: true };
    },
  });
  _sync.relay = { paired: true, url: '', account: '' };
  state.config = {
    folders: [{ id: 'open', name: '' }],
    folderVisibility: { hidden: { visibility: 'custom' }, health: { visibility: 'family' } },
    folderReach: { here: 'local' },
  };
  state.events = [];
  ensureLettersCards();
  await beAuthor();
});

function listed(items: MediaEntry[] | null): void {
  listing = { ok: true, eventIds: [], items };
}

test('one rule decides for all that the relay holds of a moment or a letter, and what isn’t known is closed', () => {
  state.events = [
    { id: 'm' },
    { id: 'filed', folderId: 'open' },
    { id: '- own', scope: 'private' },
    { id: '- hidden', folderId: 'hidden' },
    { id: '- here', folderId: 'here' },
    { id: '- unknown folder', folderId: 'constructor' },
    { id: '- dose', type: 'medicine' },
    { id: 'h-1', type: 'health-record', scope: 'shared', folderId: 'health' },
    { id: '- h', type: 'health-record', folderId: 'health' },
    { id: '- record here', type: 'health-record', scope: 'shared', folderId: 'here' },
    { id: '- record', type: 'health-record', scope: 'shared', folderId: 'hidden' },
  ];
  const { folders, items } = state.lettersCards;
  for (let depth = 1; depth <= 51; depth++)
    folders[`f${depth}`] = { id: `f${depth}`, parentId: depth > 1 ? `f${depth - 1}` : null };
  folders['private'] = { id: 'private', scope: 'private' };
  folders['below'] = { id: 'below', parentId: 'private' };
  folders['round'] = { id: 'round', parentId: 'round' };
  const letters = { top: '', deep: 'f50', '-deeper': 'f51', '-below': 'below', '-round': 'round' };
  for (const [id, folderId] of Object.entries({ ...letters, '-lost': 'constructor' }))
    items[`lc-${id}`] = { id: `lc-${id}`, folderId };

  const keys = [...state.events.map(({ id }) => id), ...Object.keys(items)];
  const rule = _mediaVisResolverDesk()!;
  expect(keys.filter((key) => rule(key) === 'private')).toEqual(
    keys.filter((key) => key.includes('- ') || key.startsWith('lc--')),
  );
  expect(
    ['t-m', 'm-px', 'm-ed', 'm-ed-px', 'm-ov', 't-', '', 'gone', 't-lc-gone'].map(_mvisDecl).join(''),
  ).toBe('000001111');
  expect(_withVis([{ eventId: 'm-ed', path: '/m' }])).toEqual([{ eventId: 'm-ed', path: '/m', priv: '0' }]);

  // Records that can't be read.
  state.events = [null as never];
  _mediaVisResolverDesk();
  expect(_mvisDecl('m')).toBe('1');
});

test('what was hidden closes first, in bounded steps that go on until all is done', async () => {
  const many = (count: number, name: string, vis?: 'private' | 'shared'): MediaEntry[] =>
    Array.from({ length: count }, (_, i) => ({ eventId: `${name}${i}`, vis, role: 'admin' }));
  const shared = many(3, 'shown', 'private');
  state.events = shared.map(({ eventId: id }) => ({ id }));
  listed([
    ...shared,
    { eventId: 't-shown0', vis: 'private' },
    ...many(41, 'gone', 'shared'),
    { eventId: 'hers', vis: 'shared', role: 'coparent' },
  ]);
  expect(await _mediaVisReconcileDesk()).toEqual({
    at: now,
    listed: 46,
    toPrivate: 41,
    toShared: 3,
    toReveal: 4,
    restamped: 88,
    refused: 3,
    posts: 3,
    more: false,
    ratchet: false,
    err: '',
  });
  expect(posts).toEqual([
    [40, true],
    [1, true],
    [3, false],
  ]);

  // Nothing new in the family: ten posts a pass, and the next one needn't wait.
  expect(await _mediaVisReconcileDesk()).toBeNull();
  listed(many(12 * 40, 'gone', 'shared'));
  expect(await _mediaVisReconcileDesk(true)).toMatchObject({ posts: 10, more: true });
  refuse = 'HTTP 500';
  expect(await _mediaVisReconcileDesk()).toMatchObject({ posts: 0, more: true, err: 'vis:HTTP 500' });
  refuse = '';
  expect(await _mediaVisReconcileDesk()).toMatchObject({ posts: 10, more: true });
  // A whole folder is hidden at once.
  state.events.push({ id: 'new', folderId: 'hidden' });
  expect(await _mediaVisReconcileDesk()).toMatchObject({ posts: 12, more: false });
  expect(ratchets).toBe(0);
});

test('unstamped media close for good only when every stamp is known to be right', async () => {
  state.events = [{ id: 'm' }];
  const err = async () => (await _mediaVisReconcileDesk(true))?.err;
  listing = { ok: false, error: 'offline' };
  expect(await err()).toBe('list');
  listed([{ eventId: 'm' }]);
  expect(await err()).toBe('old-relay');
  // It tells the keys alone, so nobody knows what would go dark.
  listed(null);
  expect(await err()).toBe('old-relay');
  listed([{ eventId: 'm' }, { eventId: 'gone', vis: 'private' }]);
  expect(await _mediaVisReconcileDesk(true)).toMatchObject({ toShared: 1, toReveal: 0, ratchet: false });
  expect(ratchets).toBe(0);

  listed([{ eventId: 'm', vis: 'shared' }]);
  expect(await _mediaVisReconcileDesk(true)).toMatchObject({ ratchet: true });
  expect(state.config.mvisRatchet).toBe(now);
  listed([{ eventId: 'm' }, { eventId: 'gone', vis: 'private' }]);
  expect(await _mediaVisReconcileDesk(true)).toMatchObject({ toReveal: 1 });
  listed([]);
  await _mediaVisReconcileDesk(true);
  expect(ratchets).toBe(1);
});

test('what a parent hides while others are stamped stays closed', async () => {
  state.events = [{ id: 'shown' }, { id: 'hidden meanwhile' }];
  listed([
    { eventId: 'gone', vis: 'shared' },
    ...state.events.map(({ id }) => ({ eventId: id, vis: 'private' as const })),
  ]);
  meanwhile = () => (state.events[1]!.scope = 'private');
  await _mediaVisReconcileDesk();
  expect(posts).toEqual([
    [1, true],
    [1, false],
  ]);
  // What was decided before that is looked at once more.
  expect(await _mediaVisReconcileDesk()).not.toBeNull();
});

test('only the family’s own computer looks, every ten minutes and when something may be stamped wrongly', async () => {
  listed([]);
  const looks = async () => !!(await _mediaVisReconcileDesk());
  for (const role of [{ coParent: true }, { archiveOnly: true }, { paired: false }]) {
    _sync.relay = { paired: true, url: '', account: '', ...role };
    expect(await looks()).toBe(false);
  }
  _sync.relay = { paired: true, url: '', account: '' };
  expect([await looks(), await looks()]).toEqual([true, false]);
  vi.setSystemTime(now + 10 * 60 * 1000);
  expect([await looks(), await looks()]).toEqual([true, false]);
  // The files of an import come closed, and before their moment.
  state.events.push({ id: 'imported', source: 'import', _photoRef: { mediaId: 'imported' } });
  expect([await looks(), await looks()]).toEqual([true, false]);
  // It was open when its way to the relay began.
  checkStamps([{ eventId: 'hidden meanwhile', priv: '0' }]);
  expect([await looks(), await looks()]).toEqual([true, false]);
});
