import { beforeEach, expect, test } from 'vitest';
import type { Config, QueuedOp } from '../../shared/document';
import { fakeBridge } from '../core/fake-bridge';
import { state } from '../core/state';
import { _folderIsAdminOnly } from '../sharing/folders';
import {
  _emitFolderVis,
  _removeEmptyImportFolder,
  _setFolderReach,
  createCustomFolder,
  deleteFolder,
  setFolderVisibility,
} from './actions';

let diskTakes: boolean;

beforeEach(() => {
  diskTakes = true;
  fakeBridge({ 'storage:set': () => diskTakes });
  state.config = {};
  state.events = [];
  state.listOps = [];
});

/** What the family's other devices learn, without the marks of the outbox. */
function told(): object[] {
  const ops = state.listOps.map(({ id: _id, ts: _ts, ...op }: QueuedOp) => op);
  state.listOps = [];
  return ops;
}

test("a new folder is the admin's own until she shares it; a co-parent's is the family's at once", async () => {
  const made = (await createCustomFolder('  School trips ', ''))!;
  expect(made).toMatchObject({ name: 'School trips', type: 'custom', icon: '✈️' });
  expect([_folderIsAdminOnly(made.id), told()]).toEqual([true, []]);

  await setFolderVisibility(made.id, { visibility: 'family' });
  const definition = { id: made.id, name: 'School trips', icon: '✈️', visibility: 'family' };
  expect(told()).toEqual([
    { kind: 'folder-vis-op', folderId: made.id, visibility: 'family' },
    { kind: 'folder-op', folder: definition, again: 1, _at: expect.anything() },
  ]);

  state.config.isCoParent = true;
  const hers = (await createCustomFolder('Swimming', '⭐'))!;
  _emitFolderVis(made.id);
  expect(_folderIsAdminOnly(hers.id)).toBe(false);
  expect(told()).toEqual([
    { kind: 'folder-op', folder: { id: hers.id, name: 'Swimming', icon: '⭐', visibility: 'family' } },
  ]);
});

test('a name that exists is used again, and can become a collection of the gallery', async () => {
  const school = await createCustomFolder('School');
  expect([await createCustomFolder('school ', '⭐'), await createCustomFolder(' ')]).toEqual([school, null]);
  expect(school?.kind).toBeUndefined();
  expect(await createCustomFolder('SCHOOL', '', 'gallery')).toBe(school);
  expect(school?.kind).toBe('gallery');
});

test('a folder that the disk refuses is not there', async () => {
  const before = (await createCustomFolder('School')) && structuredClone(state.config);
  diskTakes = false;
  expect(await createCustomFolder('Holidays')).toBeNull();
  expect(state.config).toEqual(before);
});

test('deleting keeps the moments: of a family folder on the timeline, of others under its id, where it kept them', async () => {
  const ids = ['Ours', 'Mine', 'Here'].map(async (name) => (await createCustomFolder(name))!.id);
  const [ours, kept, here] = (await Promise.all(ids)) as [string, string, string];
  for (const id of [ours, here]) await setFolderVisibility(id, { visibility: 'family' });
  _setFolderReach(here, 'local', { emit: false });
  state.events = [ours, kept, here].map((folderId) => ({ id: folderId, folderId, folderOnly: true }));
  told();
  for (const id of [ours, kept, here]) await deleteFolder(id);

  expect(state.events.map(({ folderId }) => folderId)).toEqual([null, kept, here]);
  expect([ours, kept].map((id) => _folderIsAdminOnly(id))).toEqual([false, true]);
  const { folders, folderReach, folderVisibility, deletedFolders }: Config = state.config;
  expect(folders?.map(({ id }) => id)).toEqual(['health', 'gallery', 'timeline', 'letters']);
  expect([folderReach, Object.keys(folderVisibility!), Object.keys(deletedFolders!)]).toEqual([
    { [here]: 'local' },
    [kept],
    [ours, kept, here],
  ]);
  expect(told()).toEqual(
    [ours, kept, here].map((id) => ({ kind: 'folder-op', folder: { id, _deleted: true } })),
  );
});

test('an import takes back its folder only while nothing is in it', async () => {
  const { id } = (await createCustomFolder('Camera roll'))!;
  state.events = [{ id: 'm', folderId: id }];
  await _removeEmptyImportFolder(id);
  expect([state.config.folders?.length, told()]).toEqual([5, []]);
  state.events = [];
  await _removeEmptyImportFolder(id);
  expect([state.config.folders?.length, told().length]).toEqual([4, 1]);
});
