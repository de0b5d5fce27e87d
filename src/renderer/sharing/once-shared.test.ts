import { beforeEach, expect, test } from 'vitest';
import { fakeBridge } from '../core/fake-bridge';
import { provide } from '../core/hooks';
import { state } from '../core/state';
import { stampChange } from './latest';
import {
  noteHiddenChange,
  noteLeftOut,
  noteRefusedChange,
  tellWhole,
  tellOfMoment,
  tellWhatBecameShared,
  toldWhole,
} from './once-shared';

provide({ stampChange });
beforeEach(() => {
  fakeBridge({ 'storage:set': () => true });
  const folderVisibility = { f: { visibility: 'custom' as const } };
  Object.assign(state, { config: { folders: [{ id: 'f' }], folderVisibility }, family: [], listOps: [] });
  state.lettersCards = { items: {}, folders: {} };
});

const show = () => (state.config.folderVisibility = { f: { visibility: 'family' } });
const told = () => state.listOps.splice(0).map(({ id: _id, ts: _ts, _at, again: _again, ...op }) => op);

test('what changed about a moment while it was hidden is told once it is shown, as it is then', () => {
  const moment = { id: 'm', text: '', folderId: 'f', newsletterExclude: false };
  state.events = [moment, { id: 'other', folderId: 'f' }];
  for (const text of ['Frist steps', 'First steps']) {
    moment.text = text;
    expect(tellOfMoment(moment, 'event-cap')).toBe(false);
  }
  noteHiddenChange({ kind: 'event-nl', eventId: 'm' });
  expect([tellWhatBecameShared(), told()]).toEqual([[], []]);
  show();
  moment.newsletterExclude = true;
  expect(tellWhatBecameShared()).toEqual([]);
  expect(told()).toEqual([
    { kind: 'event-cap', eventId: 'm', text: 'First steps' },
    { kind: 'event-nl', eventId: 'm', exclude: true },
  ]);
  expect(tellOfMoment(moment, 'event-cap')).toBe(true);
  expect([tellWhatBecameShared(), told().length]).toEqual([[], 1]);
});

test('what a phone added in private, and a health record, travel whole until they got through', () => {
  const [added, record] = [
    { id: 'added', folderId: 'f' },
    { id: 'rash', type: 'health-record' },
  ];
  state.events = [added, record, { id: 'seen', folderId: null }];
  for (const id of ['added', 'seen']) noteHiddenChange({ id });
  expect(tellWhatBecameShared()).toEqual([]);
  show();
  Object.assign(record, { scope: 'shared' });
  for (let tries = 0; tries < 2; tries++) expect(tellWhatBecameShared()).toEqual([added, record]);
  // Corrected while it was on its way.
  tellWhole(record);
  toldWhole([added, record]);
  expect(tellWhatBecameShared()).toEqual([record]);
  toldWhole([record]);
  expect([tellWhatBecameShared(), told()]).toEqual([[], []]);
});

test('what he wrote about a hidden moment is still to be told after a full copy went out', () => {
  const moment = { id: 'm', folderId: 'f', _wasShown: true as const };
  state.events = [moment];
  noteRefusedChange({ kind: 'event-nl', eventId: 'm', published: true, ts: 5 });
  noteLeftOut();
  show();
  expect(tellWhatBecameShared()).toEqual([moment]);
  expect(told()).toMatchObject([{ kind: 'event-nl', eventId: 'm' }]);
});

test('a moment that the other parent filed where he may not look any more goes back to its place', () => {
  state.events = [{ id: 'm', folderId: null }];
  const his = Date.now() + 60_000;
  const filed = { kind: 'event-folder', eventId: 'm', folderId: 'f', ts: his };
  expect([noteRefusedChange(filed), noteRefusedChange(filed)]).toEqual([true, false]);
  expect(tellWhatBecameShared()).toEqual([]);
  expect(state.listOps).toMatchObject([{ kind: 'event-folder', eventId: 'm', folderId: null }]);
  expect(state.listOps[0]!.ts).toBeGreaterThan(his);
  expect(noteRefusedChange(filed)).toBe(false);
});
