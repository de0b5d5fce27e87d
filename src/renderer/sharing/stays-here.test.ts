// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import type { Moment } from '../../shared/document';
import { $, toast } from '../core/basics';
import { provide } from '../core/hooks';
import { state } from '../core/state';
import { _sync } from '../core/sync-state';
import { saidOf, saidOfChange } from '../moments/store';
import { keptByOthers, mayHide, saidHere, sharedRecordWords, sharedWords } from './stays-here';

test('who speaks of sharing says where that is true, and where it isn’t', () => {
  state.config = {
    folders: [{ id: 'f1' }, { id: 'f2' }, { id: 'f3' }],
    folderVisibility: { f2: { visibility: 'custom' } },
    folderReach: { f3: 'local' },
  };
  const dose: Moment = { id: 'm', type: 'medicine', addedAt: 2 };
  const photo: Moment = { id: 'm', photo: '/a.jpg', addedAt: 2 };
  const cases: [role: object, Moment, isHere: boolean][] = [
    [{}, { ...dose, folderId: 'f1' }, false],
    [{}, { ...dose, folderId: 'f3' }, true],
    // An archive computer tells by itself what becomes of a photo.
    [{ archiveOnly: true, coParent: true }, dose, true],
    [{ archiveOnly: true, coParent: true }, photo, false],
    [{ archiveOnly: true }, { ...photo, type: 'health-record', scope: 'shared' }, true],
    [{ archiveOnly: true }, { ...photo, type: 'first' }, true],
    [{ archiveOnly: true }, { ...photo, type: 'video', video: '/a.mp4' }, true],
    [{ archiveOnly: true }, { ...photo, type: 'video', video: '/a.mp4', source: 'import' }, false],
    [{ archiveOnly: true }, { ...dose, _role: 'admin' }, false],
    [{ archiveOnly: true, flippedAt: 3 }, dose, false],
    // The other parent kept the folder to herself after it was shared.
    [{ coParent: true }, { ...photo, folderId: 'f2' }, true],
    [{ coParent: true }, { ...photo, folderId: 'f1' }, false],
  ];
  for (const [role, moment, isHere] of cases) {
    _sync.relay = { paired: true, url: '', account: '', ...role };
    expect([saidOf(moment, 'Filed ✓'), sharedWords('👪 Shared', moment)]).toEqual(
      isHere ? ['Filed ✓ — on this computer only', '💻 On this computer only'] : ['Filed ✓', '👪 Shared'],
    );
  }
  _sync.relay = { paired: true, url: '', account: '' };
  const hers: Moment = { ...dose, folderId: 'f2' };
  expect([saidOf(hers, 'Filed ✓'), sharedWords('👪 Shared', hers)]).toEqual(['Filed ✓', '🔒 Admin only']);
  _sync.relay = { paired: true, url: '', account: '', archiveOnly: true };
  // A new photo goes to the phones. What is written on it later doesn't.
  const theirs: Moment = { id: 'm', photo: '/a.jpg', _role: 'admin' };
  expect([saidOf(theirs, 'Filed ✓'), saidOfChange(theirs, 'Saved ✓')]).toEqual([
    'Filed ✓',
    'Saved ✓ — on this computer only',
  ]);
  // Nobody expects that of what is private.
  expect(saidOf({ ...dose, scope: 'private' }, 'Filed ✓')).toBe('Filed ✓');
  _sync.relay = { paired: true, url: '', account: '', coParent: true };
  state.config = { isCoParent: true };
  const film: Moment = { id: 'm', type: 'video', video: '/a.mp4' };
  expect([saidOf(film, 'Filed ✓'), saidOf({ ...film, _role: 'coparent' }, 'Filed ✓')]).toEqual([
    'Filed ✓ — the film stays on this computer',
    'Filed ✓',
  ]);
});

test('whoever has joined is told of, named or not, and nobody from a family that was left', () => {
  let isTaken: boolean | undefined;
  provide({ isSeatTaken: () => isTaken });
  state.config = {};
  expect(keptByOthers()).toBe('');
  isTaken = true;
  expect(keptByOthers()).toBe('Your co-parent keeps what was shared before.');
  state.config.parentNames = { coparent: 'Hannah' };
  expect(keptByOthers()).toBe('Hannah keeps what was shared before.');
  isTaken = false;
  expect(keptByOthers()).toBe('');
});

test('an archive computer hides only what nobody else has, and says of each deed that it stays there', () => {
  _sync.relay = { paired: true, url: '', account: '', archiveOnly: true };
  state.config = { _othersHave: { made: null, changed: { photo: '' } } };
  const lists = ['made', 'changed', 'theirs'].map((id) => ({ id }));
  expect(lists.map(mayHide)).toEqual([true, false, false]);
  expect(lists.map((list) => sharedRecordWords('👪 Shared', list))).toEqual([
    '💻 On this computer only',
    '👪 Shared',
    '👪 Shared',
  ]);
  expect([saidHere('Event deleted'), saidHere('💻 On this computer only')]).toEqual([
    'Event deleted — on this computer only',
    '💻 On this computer only',
  ]);
  // Cut off from the family too, it says so once.
  document.body.innerHTML = '<i id="toast"></i>';
  _sync.relay.authLost = '2026-06-01T00:00:00Z';
  for (const words of ['Event deleted — on this computer only', '💻 On this computer only']) {
    toast(saidHere(words), { sync: true });
    expect($('toast')!.textContent).toBe(words);
  }
  _sync.relay.archiveOnly = false;
  expect([lists.every(mayHide), saidHere('Event deleted')]).toEqual([true, 'Event deleted']);
});
