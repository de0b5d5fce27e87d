// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Moment } from '../../shared/document';
import { toast } from '../core/basics';
import { state } from '../core/state';
import { _sync } from '../core/sync-state';
import { _archiveFlushNow, _archiveOfferMoment } from './archive-offer';
import { addEvent, saidOf } from './store';

let answer: object | undefined;
let offered: object[];
let said: string[];

beforeEach(() => {
  vi.useFakeTimers();
  document.body.innerHTML = '<i id="toast"></i>';
  said = [];
  vi.spyOn(document.getElementById('toast') as HTMLElement, 'textContent', 'set').mockImplementation(
    (text) => {
      said.push(String(text));
    },
  );
  offered = [];
  const call = async (offer?: object): Promise<unknown> => {
    if (offer) offered.push(offer);
    if (!answer) throw new Error('no host');
    return answer;
  };
  vi.stubGlobal('kinhaven', {
    relay: { archiveMomentEnqueue: call, archiveMomentFlush: () => call() },
    storage: { set: async () => true },
  });
  _sync.relay.archiveOnly = true;
  state.config = {
    folders: [{ id: 'mine' }, { id: 'here' }],
    folderVisibility: { mine: { visibility: 'custom' } },
    folderReach: { here: 'local' },
  };
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  _sync.relay.archiveOnly = false;
});

const photo: Moment = { id: 'a', type: 'moment', photo: '/a.jpg', scope: 'shared' };

test('only a photo that the phones may have is offered, and what stays is explained', async () => {
  answer = { ok: true };
  const stays: [Partial<Moment>, string | null][] = [
    [{ photo: null }, null],
    [{ scope: 'private' }, null],
    [{ type: 'quote' }, null],
    [{ folderId: 'here' }, null],
    [{ source: 'import' }, null],
    [{ video: '/a.mp4' }, '🎬 Saved on this computer.'],
    [{ folderId: 'mine' }, '🔒 Saved on this computer.'],
  ];
  for (const [fields] of stays) await _archiveOfferMoment({ ...photo, ...fields });
  expect(offered).toEqual([]);
  await vi.advanceTimersByTimeAsync(0);
  expect(said).toEqual(stays.flatMap(([, words]) => (words ? expect.stringContaining(words) : [])));
  await _archiveOfferMoment({ ...photo, source: 'import', folderId: 'mine' }, { moved: true });
  expect(offered).toEqual([{ ...photo, source: 'import', folderId: 'mine', movedByUser: true }]);
  _sync.relay.archiveOnly = false;
  await _archiveOfferMoment(photo);
  expect(offered).toHaveLength(1);
});

test('the host’s answer decides what a parent hears, and a queued photo goes at once', async () => {
  const lost = '⚠️ Saved on this computer, but it couldn’t be queued for your phones.';
  for (const each of [
    { ok: true, already: true },
    { ok: false, skipped: 'import' },
    { ok: false, error: 'x' },
    undefined,
  ]) {
    answer = each;
    await _archiveOfferMoment(photo);
  }
  await vi.advanceTimersByTimeAsync(0);
  expect(said).toEqual([lost, lost]);
  answer = { ok: true, queued: true, sent: ['a', 'del-x', 'b'] };
  await _archiveOfferMoment(photo);
  await vi.advanceTimersByTimeAsync(1);
  expect(said.slice(2)).toEqual(['📱 Sending to your phones…', '📱 2 photos sent to your phones ✓']);
});

test('what stays on this computer is told last', async () => {
  Object.assign(state, { events: [], view: 'settings' });
  toast(saidOf(await addEvent({ type: 'video', video: '/a.mp4' }), 'Filed to the archive ✓'));
  await vi.advanceTimersByTimeAsync(0);
  expect(said).toEqual([
    'Filed to the archive ✓ — on this computer only',
    expect.stringContaining('Videos added here stay on it'),
  ]);
});

test('each photo that couldn’t go is explained once', async () => {
  const reasons = ['folder-not-on-phones', 'file-missing', 'too-large'];
  answer = {
    ok: true,
    sent: ['a'],
    parked: [{ id: 'del-a', reason: 'refused-403' }, ...reasons.map((reason) => ({ id: 'b', reason }))],
  };
  await _archiveFlushNow();
  await vi.advanceTimersByTimeAsync(0);
  expect(said).toEqual(
    [
      'Sent to your phones ✓',
      'delete it there too',
      'isn’t on your phones',
      'no longer on this computer',
      'refused it',
    ].map((words) => expect.stringContaining(words)),
  );
});
