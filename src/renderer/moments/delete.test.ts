// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Moment } from '../../shared/document';
import { answerQuestions } from '../core/fake-answers';
import { fakeBridge } from '../core/fake-bridge';
import { letGo } from '../core/records/loose-files';
import { state } from '../core/state';
import { _sync } from '../core/sync-state';
import { canDeleteEvent, deleteEventConfirm } from './delete';
import { _drainLedger, _saveDrainLedger } from './drain-ledger';

const hour = 3_600_000;
let done: string[];
let disk: { works: boolean };

beforeEach(() => {
  document.body.innerHTML = '<i id="toast"></i>';
  done = [];
  disk = { works: true };
  localStorage.clear();
  fakeBridge({
    'storage:set': (key) => (done.push(`save ${key}`), disk.works),
    'media:purge-deleted': ({ eventId, paths }) => {
      done.push(`purge ${eventId}: ${paths.join(' ')}`);
      return { ok: true, removed: paths, kept: [] };
    },
    'archive:moment-retract': ({ id }) => (done.push(`retract ${id}`), { ok: true }),
  });
  answerQuestions(
    (text) => done.push(`asked: ${text}`) > 0,
    (text) => done.push(`told: ${text}`),
  );
  const lettersCards = { folders: {}, items: {} };
  Object.assign(state, { config: {}, lettersCards, listOps: [], newsletters: [], view: 'settings' });
});
afterEach(() => {
  vi.unstubAllGlobals();
  Object.assign(_sync.relay, { coParent: false, archiveOnly: false, flippedAt: null });
});

const toast = (): string | null | undefined => document.getElementById('toast')?.textContent;

test('a computer that joined may delete photos for a day after they were added, whenever they were taken', () => {
  const now = Date.parse('2026-06-01T12:00:00Z');
  const iso = (ago: number): string => new Date(now - ago * hour).toISOString();
  const cases: [Partial<Moment>, boolean][] = [
    [{ text: 'only words', addedAt: 1 }, true],
    [{ photo: 1, addedAt: now - 24 * hour, ts: iso(9999) }, true],
    [{ photo: 'a.jpg', addedAt: now - 24 * hour - 1, ts: iso(0) }, false],
    [{ video: 'a.mp4', created_ts: iso(25), ts: iso(0) }, false],
    [{ photo: 'a.jpg', ts: iso(1) }, true],
    [{ photo: 'a.jpg' }, false],
  ];
  const verdicts = (): boolean[] => cases.map(([moment]) => canDeleteEvent({ id: 'm', ...moment }, now).ok);
  expect(verdicts()).toEqual(cases.map(() => true));
  _sync.relay.coParent = true;
  expect(verdicts()).toEqual(cases.map(([, ok]) => ok));
});

test('a moment goes with its files, leaves its tombstone and takes itself back from the phones', async () => {
  _sync.relay.archiveOnly = true;
  state.events = [
    { id: 'a', addedAt: 1, photo: '/edited.jpg', origPhoto: '/taken.jpg', video: 1, poster: 'data:x' },
    { id: 'b' },
  ];
  _saveDrainLedger({
    a: '/taken.jpg',
    'a-px': '/small.jpg',
    'a-ed': '/edited.jpg',
    'a-ed-px': '/small-edit.jpg',
    b: '/b.jpg',
  });
  state.config.deletedMoments = Object.fromEntries(Array.from({ length: 400 }, (_, i) => [`old-${i}`, i]));
  await deleteEventConfirm('a');
  expect(done).toEqual([
    'asked: Delete this entry? This cannot be undone.',
    'save events',
    'save config',
    'retract a',
    expect.stringContaining('save listOps'),
  ]);
  await letGo();
  expect(done.at(-1)).toBe('purge a: /edited.jpg /taken.jpg /small.jpg /small-edit.jpg');
  const deleted = state.config.deletedMoments;
  expect([Object.keys(deleted).length, 'old-0' in deleted, 'a' in deleted]).toEqual([400, false, true]);
  expect([state.events, { ..._drainLedger() }, toast()]).toEqual([
    [{ id: 'b' }],
    { b: '/b.jpg' },
    'Deleted ✓',
  ]);
  expect(state.listOps).toEqual([expect.objectContaining({ kind: 'event-del', eventId: 'a' })]);
});

test('a disk that takes nothing leaves everything as it was', async () => {
  disk.works = false;
  const events = [{ id: 'a' }, { id: 'b', photo: '/b.jpg', newsletterPublished: true }, { id: 'c' }];
  state.events = [...events];
  state.newsletters = [{ id: 'june', publishedEventIds: ['b'], scheduledFor: Date.now() + hour }];
  await deleteEventConfirm('b');
  expect(done[0]).toMatch(/^asked: Delete this entry\? .*newsletter that is scheduled/s);
  expect([state.events, state.config.deletedMoments, state.listOps, done.slice(1)]).toEqual([
    events,
    {},
    [],
    ['save events'],
  ]);
  expect(toast()).toContain('Couldn’t delete');
});

test('whose a deleted health record was is still known if a phone, which doesn’t know it, writes it anew', async () => {
  const made = { _role: 'coparent', addedAt: 1 } as const;
  state.events = [
    { id: 'cut', type: 'health-record', title: 'Cut', ...made },
    { id: 'sea', text: 'Sea', ...made },
  ];
  for (const id of ['cut', 'sea']) await deleteEventConfirm(id);
  expect(state.config._filesLeft).toEqual({ cut: made });
});

test('the others hear of it even if the window closes before the disk has answered', async () => {
  state.events = [{ id: 'a' }];
  void deleteEventConfirm('a');
  await vi.waitFor(() => expect(state.events).toEqual([]));
  dispatchEvent(new Event('beforeunload'));
  expect(state.listOps).toEqual([expect.objectContaining({ kind: 'event-del', eventId: 'a' })]);
});

test('a private moment goes quietly, an old photo stays, and a film on its way is named', async () => {
  _sync.relay.coParent = true;
  state.config.parentNames = { admin: 'Mia' };
  state.events = [
    { id: 'private', scope: 'private' },
    { id: 'old', photo: 1, addedAt: 1 },
    { id: 'film', _videoPending: true, _role: 'admin' },
  ];
  state.config.isCoParent = true;
  for (const id of ['private', 'old', 'film', 'gone']) await deleteEventConfirm(id);
  expect(toast()).toBe('Deleted here ✓ — Mia keeps it');
  expect(state.events.map(({ id }) => id)).toEqual(['old']);
  expect(state.listOps).toEqual([expect.objectContaining({ eventId: 'film' })]);
  expect(done.filter((each) => /^(told|asked)/.test(each)).slice(1)).toEqual([
    expect.stringMatching(/^told: Only Mia can delete photos and videos after 24 hours\.\n\n/),
    expect.stringMatching(/^asked: This video is still arriving from Mia’s phone\.\n\n/),
  ]);
});

test('an archive says that the phones keep what came from them', async () => {
  _sync.relay.archiveOnly = true;
  // Of one that was made before the handover nobody is told either.
  _sync.relay.flippedAt = 100;
  state.events = [
    { id: 'theirs', _role: 'admin', addedAt: 101 },
    { id: 'before', addedAt: 99 },
    { id: 'own', addedAt: 101 },
  ];
  const said: unknown[] = [];
  for (const id of ['theirs', 'before', 'own']) {
    await deleteEventConfirm(id);
    said.push(toast());
  }
  const isKept = 'Deleted here ✓ — your phones keep it';
  expect(said).toEqual([isKept, isKept, 'Deleted ✓']);
});
