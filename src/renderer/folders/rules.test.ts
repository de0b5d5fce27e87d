import { beforeEach, expect, test } from 'vitest';
import type { Moment } from '../../shared/document';
import { guessFolderIcon } from '../core/records/folder-types';
import { state } from '../core/state';
import { _cpSharedFolders, _folderIsAdminOnly, _folderIsLocalOnly } from '../sharing/folders';
import {
  _deletedFoldersForSnapshot,
  DELETED_FOLDER_KEEP_MS,
  folderItemCount,
  isGalleryFolderId,
} from './rules';

beforeEach(() => {
  state.config = {
    folders: [
      { id: 'health' },
      { id: 'old', name: 'From before folders had records' },
      { id: 'shared' },
      { id: 'kept' },
      { id: 'art', kind: 'gallery' },
    ],
    folderVisibility: {
      shared: { visibility: 'family' },
      kept: { visibility: 'custom', parentIds: ['p1'] },
      gone: { visibility: 'custom' },
      odd: {},
      letters: { visibility: 'custom' },
    },
    folderReach: { shared: 'local' },
    deletedFolders: { gone: 1, left: 1 },
  };
});

test.each([
  [null, false],
  ['', false],
  ['shared', false],
  ['old', false],
  ['kept', true],
  ['gone', true],
  ['left', false],
  ['odd', true],
  ['never-heard-of', true],
  ['constructor', true],
  ['health', false],
  ['medical', false],
  ['letters', true],
])('moments of folder %j are kept from the co-parent: %s', (folderId, kept) => {
  expect(_folderIsAdminOnly(folderId)).toBe(kept);
});

test('a computer-only folder holds its moments back, and its name still goes to the co-parent', () => {
  expect(['shared', 'kept', 'constructor', null].map((id) => _folderIsLocalOnly(id))).toEqual([
    true,
    false,
    false,
    false,
  ]);
  expect(_cpSharedFolders().map(({ id }) => id)).toEqual(['health', 'old', 'shared', 'art']);
});

test('the built-in folders count what their screens show', () => {
  const moments: Partial<Moment>[] = [
    { type: 'moment' },
    { type: 'moment', folderId: 'shared' },
    { type: 'drawing', photo: 1 },
    { type: 'drawing' },
    { type: 'photo', photo: '/a.jpg', folderId: 'gallery' },
    { type: 'medicine', folderId: 'shared' },
    { type: 'photo', folderId: 'health' },
  ];
  state.events = moments.map((moment, i) => ({ id: `m${i}`, ...moment }));
  state.lettersCards = { folders: {}, items: { a: { id: 'a' }, b: { id: 'b', folderId: 'lcf' } } };
  const counts = ['timeline', 'gallery', 'health', 'letters', 'shared', 'constructor'].map(folderItemCount);
  expect(counts).toEqual([1, 2, 2, 2, 2, 0]);
  expect([isGalleryFolderId('art'), isGalleryFolderId('gallery'), isGalleryFolderId('old')]).toEqual([
    true,
    true,
    false,
  ]);
});

test('phones hear of a deleted folder for sixty days', () => {
  const now = 10 * DELETED_FOLDER_KEEP_MS;
  const deletedFolders = { just: now - DELETED_FOLDER_KEEP_MS, late: now - DELETED_FOLDER_KEEP_MS - 1 };
  expect(_deletedFoldersForSnapshot({ deletedFolders }, now)).toEqual({ just: now - DELETED_FOLDER_KEEP_MS });
});

test('a name suggests its sign, the first hit in the table', () => {
  expect(['Party pics', 'Smart kids', 'Grandma', 'SPAIN'].map(guessFolderIcon)).toEqual([
    '📸',
    '🎨',
    '📁',
    '✈️',
  ]);
});
