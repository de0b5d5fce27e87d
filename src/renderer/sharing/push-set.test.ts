import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { TriageEntry } from '../../shared/document';
import { provide } from '../core/hooks';
import { emitListOp, emitSyncOp } from '../core/outbox';
import { ensureLettersCards, ensureLists, state } from '../core/state';
import { _sync } from '../core/sync-state';
import { _snapDirty, setSnapDirty, syncPushSoon } from './ask-for-pass';
import { opMayLeave } from './kinds';
import { _momentOpMayTravel, _triageForWireDesk, isSharedMoment, sharedCalendarForSync } from './push-set';

const day = 24 * 60 * 60 * 1000;
const passes: number[] = [];
provide({ syncNow: async () => void passes.push(Date.now()) });

beforeEach(() => {
  vi.useFakeTimers({ now: 0 });
  state.config = {};
  state.family = [{ id: 'ava' }, { id: 'theo' }];
  passes.length = 0;
});
afterEach(() => {
  _sync.relay.paired = false;
  vi.useRealTimers();
});

test('only what concerns somebody’s health can be kept from the other parent', () => {
  state.config.healthShare = { theo: 'private', 'adult:admin': 'shared' };
  state.events = [
    { id: 'an old private moment', type: 'moment', scope: 'private' },
    { id: 'shared record', type: 'health-record', scope: 'shared', kidId: 'theo' },
    { id: '- record', type: 'health-record' },
    { id: 'dose of a child', type: 'medicine', kidId: 'ava' },
    { id: '- dose of a private child', type: 'medicine', kidId: 'theo' },
    { id: '- older note of that child', type: 'health-note', kidId: 'theo' },
    { id: 'photo in health of a parent who shares', folderId: 'health', kidId: 'adult:admin' },
    { id: '- photo in health of one who never said', folderId: 'health', kidId: 'adult:coparent' },
    { id: '- dose of nobody', type: 'medicine' },
  ];
  expect(state.events.filter(isSharedMoment).map(({ id }) => id)).toEqual(
    state.events.map(({ id }) => id).filter((id) => !id.startsWith('-')),
  );
  const [moment, , record] = state.events;
  expect([moment, record, { ...moment, id: 'gone' }, null].map((each) => _momentOpMayTravel(each))).toEqual([
    true,
    false,
    false,
    false,
  ]);
});

test('the calendar goes without what is private, and with what was deleted', () => {
  ensureLists();
  state.lists.todo = {
    lists: [{ id: 'ours' }, { id: 'mine', scope: 'private' }],
    items: [
      { id: '1', listId: 'ours', calEventId: 'due' },
      { id: '2', listId: 'mine', calEventId: 'secret' },
    ],
  };
  const event = { id: 'due', title: 'Swim' };
  state.calendar = {
    events: [event, { id: 'secret' }, { id: 'own', scope: 'private' }],
    deleted: [{ id: 'gone', at: 7 }],
  };
  expect(sharedCalendarForSync()).toEqual([
    { ...event, kind: 'calendar' },
    { id: 'gone', kind: 'calendar', _deleted: true, updatedAt: 7 },
  ]);
  expect(event).not.toHaveProperty('kind');
});

test('what a parent makes private before the next push stays, also what waits in the outbox', async () => {
  vi.stubGlobal('kinhaven', { storage: { set: async () => true } });
  vi.setSystemTime(1);
  ensureLists();
  ensureLettersCards();
  state.listOps = [];
  const todo = { id: 't', listId: 'list', text: 'a gift' };
  const letter = { id: 'l', text: 'a letter' };
  state.lists.todo = { lists: [{ id: 'list' }, { id: 'mine', scope: 'private' }], items: [{ ...todo }] };
  state.lettersCards.items = { l: { ...letter } };
  state.config.folders = [{ id: 'f', name: 'Later' }];
  state.events = [{ id: 'm', text: 'a caption' }];
  emitListOp({ domain: 'todo', op: 'item', item: todo });
  emitListOp({ domain: 'letters', op: 'item', item: letter });
  emitSyncOp({ kind: 'folder-op', folder: { id: 'f', name: 'Later' } });
  emitSyncOp({ kind: 'event-cap', eventId: 'm', text: 'a caption' });
  expect(state.listOps.map(opMayLeave)).toEqual([true, true, true, true]);

  state.lists.todo.items[0]!.listId = 'mine';
  state.lettersCards.items['l']!.scope = 'private';
  state.config.folderVisibility = { f: { visibility: 'custom' } };
  state.events[0]!.folderId = 'f';
  emitSyncOp({ kind: 'event-del', eventId: 'm' });
  expect(state.listOps.map(opMayLeave)).toEqual([false, false, false, false, true]);
  // Both are deleted before anybody has heard of them.
  state.lists.todo.items = [];
  state.lettersCards.items = {};
  state.config._gone = { [todo.id]: day, [letter.id]: day };
  expect(state.listOps.slice(0, 2).map(opMayLeave)).toEqual([false, false]);
  await Promise.resolve();
  vi.unstubAllGlobals();
});

test('the phones get the newest triage of the last ninety days', () => {
  const now = 100 * day;
  const triage: Record<string, TriageEntry> = { old: { d: 9 * day }, just: { ft: 10 * day } };
  expect(Object.keys(_triageForWireDesk(triage, now))).toEqual(['just']);
  for (let i = 0; i < 500; i++) triage[`m${i}`] = { r: { admin: now - i } };
  const kept = Object.keys(_triageForWireDesk(triage, now));
  expect([kept.length, kept[0], kept.at(-1), _triageForWireDesk(null, now)]).toEqual([400, 'm0', 'm399', {}]);
});

test('a burst of changes ends in one pass, and in none without a family to sync with', () => {
  setSnapDirty(false);
  syncPushSoon();
  vi.advanceTimersByTime(5000);
  expect([passes, _snapDirty]).toEqual([[], false]);
  _sync.relay.paired = true;
  for (let i = 0; i < 10; i++) {
    syncPushSoon();
    vi.advanceTimersByTime(100);
  }
  vi.advanceTimersByTime(5000);
  expect([passes, _snapDirty]).toEqual([[5000 + 900 + 1500], true]);
});
