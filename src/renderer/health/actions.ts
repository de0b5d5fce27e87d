// What can be done in the Health view besides writing records.

import { _ymdLocal } from '../../shared/days';
import type { CalendarEvent, Moment, Scope } from '../../shared/document';
import { bringBackCalEvent } from '../calendar/store';
import { kidById, toast, uid } from '../core/basics';
import { toDate } from '../core/dates';
import { openConfirm } from '../core/forms/dialogs';
import { state } from '../core/state';
import { refresh } from '../core/views';
import { momentById } from '../moments/store';
import { activeTransport } from '../core/sync-state';
import { syncPushSoon } from '../sharing/ask-for-pass';
import { keepChange } from '../sharing/change';
import { changeRecord } from '../sharing/health-records';
import { stampChange } from '../sharing/latest';
import { mayLeave } from '../sharing/push-set';
import { _healthDefaultScope, shareKey } from '../sharing/scopes';
import { isMadeHere, mayHide, sharedWords } from '../sharing/stays-here';
import { _hkind } from './kinds';
import { healthKid, selectedName, setHealthKid } from './people';
import { isRecord } from './records';

export function selectHealthKid(id: string): void {
  setHealthKid(id);
  refresh('health');
}

export function showOlderHealth(downTo: string): void {
  setHealthKid(healthKid(), downTo);
  refresh('health');
}

/** Turns the selected person's default. Doses follow it by themselves; records that exist do when the parent says so. */
export async function toggleHealthChildShare(): Promise<void> {
  const person = healthKid();
  const next: Scope = _healthDefaultScope(person) === 'shared' ? 'private' : 'shared';
  const kidKey = shareKey(person);
  if (!mayHide({ id: kidKey })) return;
  (state.config.healthShare ??= {})[kidKey] = next;
  // No device is told, but an older change of a phone's must not take it back.
  stampChange({ kind: 'health-share-op', kidKey, scope: next });
  // Doses follow the default on their way out, and the phones read it.
  await keepChange('config', {
    draw: drawHealth,
    say: defaultWords(next),
    sync: next === 'shared',
  });

  const records = state.events.filter((each) => isRecord(each) && (each.kidId || '') === person);
  if (!records.length) return;
  const verb = next === 'shared' ? 'Share' : 'Make private';
  const what = `${records.length} existing health record${records.length === 1 ? '' : 's'}`;
  openConfirm(
    `${verb} ${what} for ${selectedName('the family')} too?`,
    () => setScopes(records, next, defaultWords(next)),
    verb,
  );
}

export async function toggleHealthRecordScope(id: string): Promise<void> {
  const record = momentById(id);
  if (!record || !mayHide(record)) return;
  if (record.scope === 'shared') await setScopes([record], 'private', '🔒 Kept private to you');
  else await setScopes([record], 'shared', sharedWords('👪 Shared with your co-parent'));
}

export async function addHealthToCalendar(id: string): Promise<void> {
  const record = momentById(id);
  if (!record?.nextDue) return;
  const { kidId, title, text, vaccine, nextDue } = record;
  const { icon, label } = _hkind(record.hkind);
  const person = kidById(kidId);
  const event: CalendarEvent = {
    id: uid(),
    date: _ymdLocal(toDate(nextDue)),
    time: '',
    title: `${icon} ${title || label}${person ? ` — ${person.name}` : ''}`,
    notes: `${text ?? ''}${vaccine ? `\nVaccine: ${vaccine}` : ''}`,
    kidId: kidId || null,
    type: 'health',
    scope: 'private',
  };
  try {
    await bringBackCalEvent(event);
  } catch (error) {
    console.error('Adding a health date to the calendar:', error);
    toast('Could not add to calendar');
    return;
  }
  refresh('calendar');
  syncPushSoon();
  toast('Added to your calendar ✓');
}

/**
 * What a parent must know who makes a record private: nothing calls back the copy that may have gone to the other
 * parent's computer. Asked before the record changes.
 */
export function copyLeftBehind(records: readonly Moment[]): string {
  const wentOut = records.some(
    (record) =>
      record._role || (activeTransport() && !isMadeHere(record) && mayLeave(record, 'both parents')),
  );
  return wentOut ? ' — the other parent’s computer keeps any copy it already has' : '';
}

async function setScopes(records: readonly Moment[], scope: Scope, words: string): Promise<void> {
  const copy = scope === 'private' ? copyLeftBehind(records) : '';
  for (const record of records) changeRecord(record, { scope });
  await keepChange('events', {
    draw: drawHealth,
    say: `${words}${copy}`,
    sync: scope === 'shared',
  });
}

function drawHealth(): void {
  refresh('health');
}

function defaultWords(scope: Scope): string {
  const isChild = state.family.some(({ id }) => id === healthKid());
  const whose = `Health for ${isChild ? 'this child' : selectedName('the family')}`;
  return scope === 'shared'
    ? sharedWords(`👪 ${whose} is shared with your co-parent`)
    : `🔒 ${whose} is private`;
}
