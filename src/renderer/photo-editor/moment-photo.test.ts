// @vitest-environment happy-dom
import { beforeEach, expect, test, vi, type Mock } from 'vitest';
import type { Moment } from '../../shared/document';
import { answerQuestions } from '../core/fake-answers';
import { fakeBridge } from '../core/fake-bridge';
import { state } from '../core/state';
import { _peDefaults } from './params';
import { editMomentPhoto, revertMomentPhoto } from './moment-photo';

let disk: boolean;
let confirmed: Mock<(question: string) => boolean>;
let refreshed: string[];
let saved: { dataUrl: string; name?: string }[];

beforeEach(() => {
  document.body.innerHTML = '<i id="toast"></i>';
  confirmed = vi.fn<(question: string) => boolean>(() => true);
  answerQuestions(confirmed);
  vi.spyOn(Date, 'now').mockImplementation(() => 5000 + saved.length);
  disk = true;
  saved = [];
  refreshed = [];
  fakeBridge({
    'storage:set': () => disk,
    'relay:media-refresh': ({ eventId }) => {
      refreshed.push(eventId);
      throw new Error('The relay can’t be reached');
    },
    'media:stat-paths': ({ paths }) => {
      const present = paths.filter((path) => path !== '/archive/lost.jpg').length;
      return { ok: true, totalBytes: 1, present, missingCount: paths.length - present, missingSample: [] };
    },
    'photos:save-data-url': (edit) => ({ ok: true, path: `/archive/edit-${saved.push(edit)}.jpg` }),
  });
  Object.assign(state, { config: {}, view: 'settings', family: [{ id: 'ava' }], listOps: [] });
});

const toast = () => document.getElementById('toast')?.textContent;
const edit = async () => ({ dataUrl: 'data:image/jpeg;base64,AA', params: _peDefaults() });
const cancel = async () => null;

function held(fields: Partial<Moment> = {}): Moment {
  const moment = { id: 'moment-of-the-sea', photo: '/archive/sea.jpg', ...fields };
  state.events = [moment];
  return moment;
}

test('edits keep the first original, a revert brings it back, and each tells the other devices', async () => {
  // Another device's clock was ahead when it edited this photo.
  const moment = held({ photoEditedAt: 9000 });
  await editMomentPhoto(moment.id, cancel);
  expect([state.listOps, saved]).toEqual([[], []]);
  await editMomentPhoto(moment.id, edit);
  await editMomentPhoto(moment.id, edit);
  expect(saved.map(({ name }) => name)).toEqual(['edited-moment-o-5000', 'edited-moment-o-5001']);
  expect(moment).toMatchObject({
    photo: '/archive/edit-2.jpg',
    origPhoto: '/archive/sea.jpg',
    photoEdited: true,
    photoEditedAt: 9002,
    updatedAt: 5002,
  });
  expect(toast()).toBe('Photo updated ✓ — ↩ original brings the untouched one back');

  await Promise.all([revertMomentPhoto(moment.id), revertMomentPhoto(moment.id)]);
  expect(confirmed).toHaveBeenCalledTimes(1);
  expect(moment).toEqual({
    id: moment.id,
    photo: '/archive/sea.jpg',
    photoEdited: false,
    photoEditedAt: 9003,
    updatedAt: 5002,
  });
  expect(toast()).toBe('Original restored ✓');
  const op = { kind: 'photo-edit', eventId: moment.id };
  expect(state.listOps).toEqual([
    expect.objectContaining({ ...op, photo: '/archive/edit-1.jpg', editedAt: 9001 }),
    expect.objectContaining({ ...op, photo: '/archive/edit-2.jpg', editedAt: 9002 }),
    expect.objectContaining({ ...op, photo: '/archive/sea.jpg', editedAt: 9003, revert: true }),
  ]);
  expect(state.listOps[0]).not.toHaveProperty('revert');
  // Never the copy under the moment's own id: that one is the original.
  expect(refreshed).toEqual(Array(3).fill(`${moment.id}-ed`));
});

test('an edit stays when its original is gone', async () => {
  const moment = held({ photoEdited: true, origPhoto: '/archive/lost.jpg' });
  await revertMomentPhoto(moment.id);
  expect([moment.photo, state.listOps]).toEqual(['/archive/sea.jpg', []]);
  expect(toast()).toBe('The original isn’t on this computer, so the edit stays');
});

test('a moment that stays on this computer is edited here and told to nobody', async () => {
  const hidden = { f1: { visibility: 'custom' as const, parentIds: [] } };
  for (const fields of [{ folderId: 'f1' }, { type: 'health-record', scope: 'private' as const }]) {
    state.config = { folderVisibility: hidden };
    const moment = held(fields);
    await editMomentPhoto(moment.id, edit);
    expect([moment.photoEdited, state.listOps, refreshed]).toEqual([true, [], []]);
  }
});

test('what the disk refused isn’t called saved, and a moment deleted meanwhile stays deleted', async () => {
  const moment = held();
  disk = false;
  await editMomentPhoto(moment.id, edit);
  expect(toast()).toContain('Couldn’t write to this computer’s disk');
  await editMomentPhoto(moment.id, () => {
    state.events = [];
    return edit();
  });
  expect([state.events, toast()]).toEqual([[], 'This moment was deleted while you edited its photo']);
});
