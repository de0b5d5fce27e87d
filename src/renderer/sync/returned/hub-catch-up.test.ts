// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { fakeBridge } from '../../core/fake-bridge';
import { provide } from '../../core/hooks';
import { state } from '../../core/state';
import { _sync } from '../../core/sync-state';
import { becomesAuthor } from '../../sharing/author';
import { noArrivals } from '../arrivals';
import { _hubCatchUp, _hubCatchUpPlan, hubCatchUpSaved } from './hub-catch-up';

const projection = {
  cp: 1,
  folders: [
    { id: 'gallery' },
    { id: 'held', name: 'Held' },
    { id: 'dead', name: 'Deleted here' },
    { id: 'taken', name: 'Withdrawn' },
    { id: 'computer', reach: 'local' },
    { id: 'new', name: 'School', icon: '🎓', cp: true },
  ],
  withdrawnFolders: ['taken', 'gallery', '', 7],
  withdrawn: ['m-taken'],
  timeline: [
    { id: 'm-held' },
    { id: 'm-dead' },
    { id: 'm-taken' },
    { id: 'm-in-taken', folderId: 'taken' },
    { id: 'm-in-dead', folderId: 'dead' },
    { id: 'm-nowhere', folderId: 'nobody lists it' },
    {
      id: 'film',
      ts: 5,
      type: 'video',
      caption: 'Waves',
      folderId: 'new',
      hasVideo: true,
      addedAt: 6,
      nl: 'out',
    },
    {
      id: 'photo',
      cp: 1,
      kidId: 'ava',
      hasPhoto: true,
      pe: 1,
      peAt: 9,
      imported: 1,
      snap: 1,
      ov: 1,
      nl: 'sent',
    },
    {},
  ],
};
const document = {
  config: {
    folders: [{ id: 'held' }, { id: 'taken' }],
    folderVisibility: { taken: { visibility: 'family' as const } },
    deletedFolders: { dead: 1 },
    deletedMoments: { 'm-dead': 1 },
  },
  events: [{ id: 'm-held' }, { id: 'm-taken' }, { id: 'other', folderId: 'taken' }],
};

test('a joined computer makes up for what it lacks, and for nothing that was deleted or taken back', () => {
  const moment = { ts: 0, type: 'note', title: '', text: '', kidId: null, folderId: null };
  const ops = [
    {
      kind: 'folder-op',
      _role: 'coparent',
      folder: { id: 'new', name: 'School', icon: '🎓', visibility: 'family' },
    },
    {
      ...moment,
      id: 'film',
      ts: 5,
      type: 'video',
      text: 'Waves',
      folderId: 'new',
      _role: 'admin',
      _videoPending: true,
      addedAt: 6,
      newsletterExclude: true,
    },
    {
      ...moment,
      id: 'photo',
      kidId: 'ava',
      _role: 'coparent',
      photo: 1,
      photoEdited: true,
      photoEditedAt: 9,
      source: 'import',
      imp: 'snapchat',
      ov: 1,
      newsletterPublished: true,
    },
  ];
  state.config = {};
  expect(_hubCatchUpPlan(projection, document)).toEqual({
    ops,
    dropFolders: ['taken'],
    dropMoments: ['m-taken'],
  });
  expect(_hubCatchUpPlan({ ...projection, cp: 0 }, document).ops).toEqual([]);
  // The family's own archive keeps what the other parent no longer sees.
  state.config = { archiveMachine: true };
  expect(_hubCatchUpPlan(projection, document)).toMatchObject({ dropFolders: [], dropMoments: [] });
});

test('what was taken back goes without a trace, and the relay hears of it once that is saved', async () => {
  const seen: string[] = [];
  const removed: string[] = [];
  provide({ folderRemoved: (id) => void removed.push(id) });
  fakeBridge({
    'relay:hub-snapshot': () => ({ ok: true, changed: true, snap: projection, tag: 't1' }),
    'relay:hub-snapshot-seen': ({ tag }) => (seen.push(tag), { ok: true }),
  });
  Object.assign(state, structuredClone(document));
  const arrivals = noArrivals('coparent');
  expect(await _hubCatchUp(arrivals)).toEqual([]);
  state.config.isCoParent = true;
  expect((await _hubCatchUp(arrivals)).length).toBe(3);
  expect([state.events, state.config.folders, state.config.folderVisibility, removed, seen]).toEqual([
    [{ id: 'm-held' }],
    [{ id: 'held' }],
    {},
    ['taken'],
    [],
  ]);
  expect([arrivals.events, arrivals.settings]).toEqual([true, true]);
  hubCatchUpSaved();
  hubCatchUpSaved();
  expect(seen).toEqual(['t1']);
});

test('a computer out of a backup takes in what came since the phones lead the family, and tells them nothing of it', async () => {
  fakeBridge({
    'relay:snapshot-read': () => ({ ok: true, snapshot: { cp: 1 } }),
    'relay:hub-snapshot': () => ({ ok: true, changed: true, snap: projection, tag: 't2' }),
  });
  Object.assign(state, structuredClone(document));
  state.config = {};
  _sync.relay.replaces = 'broken';
  const devices = { me: { role: 'admin', at: 2 } };
  await becomesAuthor({ ok: true, self: 'me', roster: { me: { joinedAt: 1 } }, devices });
  const moments = (await _hubCatchUp(noArrivals('admin'))).flatMap(({ kind, id }) => (kind ? [] : [id]));
  delete _sync.relay.replaces;
  // Any other one of hers takes nothing from there, and knows all the same who leads.
  expect(await _hubCatchUp(noArrivals('admin'))).toEqual([]);
  expect(_sync.phoneLeads).toBe(true);
  expect(moments.length).toBeGreaterThan(0);
  expect(Object.keys(state.config._fromPhones ?? {})).toEqual(moments);
});

test('a snapshot that a computer writes isn’t read again after every change', async () => {
  let read = 0;
  fakeBridge({ 'relay:hub-snapshot': () => (read++, { ok: true, changed: false, notHub: true }) });
  state.config = { isCoParent: true };
  vi.useFakeTimers();
  for (const hours of [0, 0.9, 0.1]) {
    vi.advanceTimersByTime(hours * 3_600_000);
    await _hubCatchUp(noArrivals('coparent'));
  }
  vi.useRealTimers();
  expect([read, _sync.phoneLeads]).toEqual([2, false]);
});
