// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Config, Moment } from '../../shared/document';
import { fakeBridge } from '../core/fake-bridge';
import { state } from '../core/state';
import { _sync } from '../core/sync-state';
import { _snapDirty, setSnapDirty } from '../sharing/ask-for-pass';
import { NOT_SAVED } from '../sharing/change';
import { _folderOnlyHomeless, filedInto } from './moment';
import { addEvent, saidOf, updateEventText } from './store';

const now = new Date(2026, 5, 1, 20, 30);
let disk: { works: boolean; events: Moment[] };

beforeEach(() => {
  vi.useFakeTimers({ now });
  disk = { works: true, events: [] };
  fakeBridge({
    'storage:set': (key, value) => {
      if (key === 'events' && disk.works) disk.events = structuredClone(value as Moment[]);
      return disk.works;
    },
  });
  state.config = {};
  state.events = [];
  state.listOps = [];
  state.view = 'settings';
});
afterEach(() => {
  _sync.relay.archiveOnly = false;
  vi.useRealTimers();
});

test('a moment is completed, keeps what its maker gave it, and is on disk before anybody is told', async () => {
  const made = await addEvent({ type: 'moment', text: 'First swim', ts: '' });
  const record = await addEvent({ type: 'health-record' });
  const given = {
    id: 'fe-1-a0',
    ts: '2020-01-02T03:04:05.000Z',
    addedAt: 5,
    type: 'note',
    scope: 'private',
  } as const;
  await addEvent({ ...given });
  expect(disk.events).toEqual([
    {
      id: expect.stringMatching(/^[0-9a-f-]{36}$/),
      ts: now.toISOString(),
      addedAt: now.getTime(),
      type: 'moment',
      text: 'First swim',
      scope: 'shared',
    },
    expect.objectContaining({ id: record.id, scope: 'private' }),
    given,
  ]);
  expect(state.events[0]).toBe(made);
  expect([saidOf(made, 'Filed ✓'), state.listOps]).toEqual(['Filed ✓', []]);
});

test('what the disk refused isn’t called saved, and goes in with the next save', async () => {
  disk.works = false;
  const moment = await addEvent({ type: 'moment' });
  expect(saidOf(moment, 'Filed ✓')).toBe(NOT_SAVED);
  disk.works = true;
  await addEvent({ type: 'moment' });
  expect(disk.events).toHaveLength(2);
});

test('a new caption follows the moment, but not into what is kept from the others', async () => {
  state.config = {
    folders: [{ id: 'f_family' }, { id: 'f_mine' }, { id: 'f_here' }],
    folderVisibility: { f_mine: { visibility: 'custom' } },
    folderReach: { f_here: 'local' },
  };
  state.events = [
    { id: 'a', scope: 'shared', folderId: 'f_family', text: 'old' },
    { id: 'private', scope: 'private' },
    { id: 'unscoped' },
    { id: 'admin-only', scope: 'shared', folderId: 'f_mine' },
    { id: 'computer-only', scope: 'shared', folderId: 'f_here' },
  ];
  for (const { id } of state.events) await updateEventText(id, id === 'a' ? '' : 'new');
  await updateEventText('gone', 'new');
  expect(disk.events.map(({ text }) => text)).toEqual(['', 'new', 'new', 'new', 'new']);
  expect(disk.events[0]?.editedTs).toBe(now.toISOString());
  expect(state.listOps).toMatchObject([
    { kind: 'event-cap', eventId: 'a', text: '' },
    { kind: 'event-cap', eventId: 'unscoped', text: 'new' },
  ]);

  // The phones of this parent show the moments that the other one doesn't get.
  _sync.relay.paired = true;
  setSnapDirty(false);
  await updateEventText('admin-only', 'newer');
  _sync.relay.paired = false;
  expect(_snapDirty).toBe(true);
});

test('a moment shows on the timeline once its only folder is gone', () => {
  const folders = [{ id: 'f1' }];
  const cases: [string | null, Config, boolean][] = [
    [null, {}, true],
    ['medical', {}, false],
    ['f1', { folders }, false],
    ['f1', { folders, deletedFolders: { f1: 1 } }, true],
    ['f2', { folders }, true],
    ['f2', { folders, isCoParent: true }, false],
    ['f2', { folders, isCoParent: true, deletedFolders: { f2: 1 } }, true],
  ];
  for (const [folderId, config, homeless] of cases) {
    state.config = config;
    expect([folderId, config, _folderOnlyHomeless({ folderId })]).toEqual([folderId, config, homeless]);
  }
  state.config = { folders: [{ id: 'f1', kind: 'gallery' }] };
  // The gallery and its collections show pictures alone.
  const inGallery = [
    { photo: '/a.jpg', type: 'photo' },
    { photo: '/a.pdf', type: 'document' },
    { type: 'note' },
  ];
  for (const folderId of ['gallery', 'f1'])
    expect(inGallery.map((moment) => _folderOnlyHomeless({ folderId, ...moment }))).toEqual([
      false,
      true,
      true,
    ]);
  expect([filedInto('f1'), filedInto('')]).toEqual([
    { folderId: 'f1', folderOnly: true },
    { folderId: null, folderOnly: false },
  ]);
});
