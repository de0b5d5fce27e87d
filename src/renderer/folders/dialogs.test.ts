// @vitest-environment happy-dom
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { Config, Moment, QueuedOp } from '../../shared/document';
import { listenForActions } from '../core/actions';
import { listenForDialogs } from '../core/forms/dialogs';
import { fakeBridge } from '../core/fake-bridge';
import { state } from '../core/state';
import { _sync } from '../core/sync-state';
import { becomesAuthor } from '../sharing/author';
import { folders as joinFolders } from '.';
import { deleteFolderRequest } from './delete';
import { openSaveToFolder } from './save-to';
import { openFolderReachModal } from './where-lives';
import { editFolderVisibility } from './who-sees';

let disk: { takes: boolean; missing: number; answers: boolean };

beforeAll(() => {
  listenForActions();
  listenForDialogs();
  joinFolders();
});
beforeEach(() => {
  disk = { takes: true, missing: 0, answers: true };
  fakeBridge({
    'storage:set': () => disk.takes,
    'media:stat-paths': ({ paths }) =>
      disk.answers
        ? {
            ok: true,
            totalBytes: paths.length * 2 ** 20,
            present: 0,
            missingCount: disk.missing,
            missingSample: [],
          }
        : { ok: false },
  });
  document.body.innerHTML = '<main id="mainview"></main><p id="toast"></p>';
  state.listOps = [];
  state.people = [{ id: 'nana', name: 'Nana', canContribute: true }, { id: 'pete' }];
  state.lettersCards = { folders: {}, items: {} };
  state.config = { folders: [{ id: 'f1', name: 'School', icon: '🎓' }] };
  state.events = [{ id: 'm1', scope: 'shared', text: 'First day', photo: '/a.jpg' }];
});

const said = () => document.getElementById('toast')?.textContent;
const dialogText = () => document.querySelector('.dialog')?.textContent.replace(/\s+/g, ' ').trim() ?? '';
const told = () => state.listOps.map(({ id: _id, ts: _ts, ...op }: QueuedOp) => op);

async function press(label: string): Promise<void> {
  const buttons = [...document.querySelectorAll('button')];
  const button = buttons.find(({ textContent }) => textContent.trim().startsWith(label));
  if (!button) throw new Error(`No button "${label}" in: ${dialogText()}`);
  button.click();
  await vi.waitFor(() => undefined);
}

test('a moment is filed, told to the other devices, and taken out again', async () => {
  openSaveToFolder('m1');
  expect(dialogText()).not.toContain('Remove from folder');
  await press('🎓 School');
  await vi.waitFor(() => expect(said()).toBe('Saved to 🎓 School ✓ · still in the newsletter'));
  expect([state.events[0]?.folderId, dialogText()]).toEqual(['f1', '']);
  openSaveToFolder('m1');
  await press('🎓 School ✓');
  openSaveToFolder('m1');
  await press('✕ Remove from folder');
  await vi.waitFor(() => expect(said()).toBe('Removed from folder'));
  expect(told()).toEqual(['f1', ''].map((folderId) => ({ kind: 'event-folder', eventId: 'm1', folderId })));

  disk.takes = false;
  state.events[0]!.scope = 'private';
  openSaveToFolder('m1');
  await press('🎓 School');
  await vi.waitFor(() => expect(said()).toMatch(/Couldn’t write/));
  expect(told()).toHaveLength(2);
});

test('who files a moment away hears that the newsletter which is scheduled still brings it', async () => {
  Object.assign(state.events[0]!, { newsletterPublished: true });
  state.newsletters = [{ id: 'nl', publishedEventIds: ['m1'], scheduledFor: Date.now() + 60_000 }];
  openSaveToFolder('m1');
  await press('🎓 School');
  const words = 'Saved to 🎓 School ✓ · still in the newsletter that is scheduled';
  await vi.waitFor(() => expect(said()).toBe(words));
  state.newsletters = [];
});

test('who hides a moment in a folder hears that the other parent keeps it, and who takes it out that he sees it', async () => {
  state.config.folderVisibility = { f1: { visibility: 'custom' } };
  state.config.parentNames = { coparent: 'Ben' };
  _sync.relay.paired = true;
  openSaveToFolder('m1');
  await press('🎓 School');
  const words = 'Saved to 🎓 School ✓ · still in the newsletter · Ben keeps what was shared before.';
  await vi.waitFor(() => expect(said()).toBe(words));

  // The folder's own word outlives it, and nothing else shows that the moment is still hidden.
  state.events[0]!.folderOnly = true;
  const deleting = deleteFolderRequest('f1');
  expect(dialogText()).toContain('Your timeline then shows what was only in it: 1 moment.');
  await press('Delete');
  await deleting;
  expect(said()).toBe('Folder deleted ✓ — what was in it still isn’t sent to Ben');
  openSaveToFolder('m1');
  expect(dialogText()).toContain('🔒 Ben doesn’t see this one now');
  await press('✕ Remove from folder');
  await vi.waitFor(() => expect(said()).toBe('Removed from folder · now 👪 Both parents'));
  openSaveToFolder('m1');
  expect(dialogText()).not.toContain('Ben');
  _sync.relay.paired = false;
});

test('the admin keeps a folder to herself and the people she picks; nobody else is offered the choice', async () => {
  editFolderVisibility('f1');
  await press('🔒 Admin only');
  await press('Save');
  const record = { visibility: 'custom', parentIds: ['nana'] };
  await vi.waitFor(() => expect(said()).toBe('Folder visibility updated ✓'));
  expect([state.config.folderVisibility, told()]).toEqual([
    { f1: record },
    [{ kind: 'folder-vis-op', folderId: 'f1', visibility: 'custom' }],
  ]);
  state.config.isCoParent = true;
  editFolderVisibility('f1');
  expect(document.querySelectorAll('.dialog .chip')).toHaveLength(0);
  expect(dialogText()).toContain('managed by the family admin');
});

const picture: Moment = { id: 'p', folderId: 'f1', photo: '/a.jpg' };
const local: Config = { folderReach: { f1: 'local' } };

test.each<[string, Config, Moment[], { missing?: number; answers?: boolean }, string, string | null]>([
  [
    'leaves the cloud',
    {},
    // The flag stands for the clip's still.
    [picture, { ...picture, video: '/a.mp4', photo: 1 }],
    {},
    'the only full-quality copy',
    '💻 Keep it on this computer only',
  ],
  ['an original is missing', {}, [picture], { missing: 1 }, '1 of its photos & videos isn’t safely', null],
  ['a picture is on its way', {}, [picture, { ...picture, photo: 1 }], {}, '1 of its photos', null],
  ['the disk can’t be asked', {}, [picture], { answers: false }, 'Couldn’t check', null],
  [
    'goes to the phones',
    local,
    [picture, { ...picture, photo: null, video: '/a.mp4' }],
    {},
    'Share it and 1 photo and 1 video (about 2 MB) will upload',
    '📱 Share this folder to phones',
  ],
  [
    'nothing to share',
    local,
    [],
    {},
    'Share it and nothing yet will upload',
    '📱 Share this folder to phones',
  ],
  [
    'only the admin’s, and hers to back up',
    { folderVisibility: { f1: { visibility: 'custom' } } },
    [picture],
    {},
    'The full-quality photos & videos stay on this',
    '💻 Keep it on this computer only',
  ],
  ['a co-parent', { isCoParent: true }, [picture], {}, 'done by the family admin', null],
  ['an archive machine', { ...local, archiveMachine: true }, [picture], {}, 'on this computer only', null],
])('where a folder lives: %s', async (_, config, moments, answer, words, button) => {
  Object.assign(state.config, structuredClone(config));
  Object.assign(disk, answer);
  state.events = moments;
  await openFolderReachModal('f1');
  expect(dialogText()).toContain(words);
  expect(document.querySelector('[data-do="confirmFolderReachFlip"]')?.textContent.trim() ?? null).toBe(
    button,
  );
  if (!button) return;
  await press(button);
  await vi.waitFor(() => expect(said()).toMatch(/✓$/));
  expect(state.config.folderReach).toEqual(config === local ? {} : { f1: 'local' });
});

test('her second computer promises no phone what only she sees', async () => {
  const member = { kind: 'desktop', joinedAt: 1 };
  const device = { at: 9, lastPush: null, deniedAt: null, role: 'admin' };
  const roster = { self: { ...member, joinedAt: 2 }, first: member };
  await becomesAuthor({ ok: true, self: 'self', roster, devices: { self: device, first: device } });
  state.config.folderVisibility = { f1: { visibility: 'custom' } };
  for (const folderReach of [{}, { f1: 'local' }] as const) {
    Object.assign(state.config, { folderReach });
    await openFolderReachModal('f1');
    expect(dialogText()).toContain('What you add to this folder here stays on this computer');
    expect(dialogText()).not.toContain('Share');
  }
});
