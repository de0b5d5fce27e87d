// The family's contacts as records, and how its other devices learn of a change:
//
//   await keepChange('people', { tell: () => emitPersonUpsert(person), draw: drawPeople, say: 'Saved ✓' });

import type { Moment, Person } from '../../shared/document';
import { asId, asTime, own, put, type Fields } from '../../shared/ops-reducer/foreign';
import { toDate } from '../core/dates';
import { emitSyncOp } from '../core/outbox';
import { saveConfig, state } from '../core/state';
import { refresh } from '../core/views';
import { syncPushSoon } from '../sharing/ask-for-pass';
import { keepChange, stamp, type Change } from '../sharing/change';

export function personById(id: string | null | undefined): Person | undefined {
  return state.people.find((person) => person.id === id);
}

/** Those who were there at a moment, by its tags: also who has left the contacts since. */
export function namesOf(tags: Moment['tags']): string[] {
  const { _formerNames = {} } = state.config;
  return [tags ?? []].flat().flatMap((id) => personById(id)?.name || asId(own(_formerNames, id)) || []);
}

/**
 * To call before a contact goes: the tags on past moments hold only the id. `told`: its name for a computer that never had the
 * contact.
 */
export function keepName(id: string, told = ''): void {
  const name = personById(id)?.name || told;
  if (name) put((state.config._formerNames ??= {}), id, name);
}

/** Phones write it into a field of their own. */
export function numberOf({ phone, mobile }: Person): string {
  return phone || mobile || '';
}

/** All who have this address: some couples share one. */
export function peopleWithEmail(email: string): Person[] {
  const wanted = email.trim().toLowerCase();
  return wanted ? state.people.filter((person) => person.email?.trim().toLowerCase() === wanted) : [];
}

export async function addContact(person: Person, shown: Pick<Change, 'draw' | 'say'>): Promise<void> {
  state.people.push(person);
  await keepChange('people', { tell: () => emitPersonUpsert(person), sync: true, ...shown });
}

/** Announces a contact that is new or has changed. The caller saves `people`. */
export function emitPersonUpsert(person: Person): void {
  const deleted = _personTombstones();
  stamp(person);
  // Whoever has it as deleted takes it back only when it changed after that, by whichever clock.
  person.updatedAt = Math.max(asTime(person.updatedAt), asTime(own(deleted, person.id)) + 1);
  if (Object.hasOwn(deleted, person.id)) {
    delete deleted[person.id];
    void _savePersonTombstones();
  }
  emitSyncOp({ kind: 'people-op', person: { ...person } });
  syncPushSoon();
}

/**
 * Tells of a contact that nobody changed now, for devices that never heard of it. It keeps its time: what they have changed
 * about it, and not sent yet, stands.
 */
export function tellAgain(person: Person): void {
  if (!person.updatedAt) return emitPersonUpsert(person);
  // A phone has just switched its newsletter, and so knows it.
  if (person._at) return;
  emitSyncOp({ kind: 'people-op', person: { ...person } });
  syncPushSoon();
}

/** Announces that a contact is gone, and keeps older copies of it from coming back. The caller saves `people`. */
export function emitPersonDelete(id: string): void {
  keepName(id);
  const deleted = _personTombstones();
  const { updatedAt } = stamp({
    updatedAt: Math.max(asTime(personById(id)?.updatedAt), asTime(own(deleted, id))),
  });
  put(deleted, id, updatedAt);
  void _savePersonTombstones();
  emitSyncOp({ kind: 'people-op', person: { id, _deleted: true, updatedAt } });
  syncPushSoon();
}

/** When each deleted contact was deleted. */
export function _personTombstones(): Fields {
  return (state.config.deletedPeople ??= {});
}

export function _savePersonTombstones(): Promise<boolean> {
  return saveConfig();
}

/** The moments that a contact is tagged in, newest first. */
export function eventsWithPerson(id: string): Moment[] {
  const at = ({ ts = '' }: Moment): number => toDate(ts).getTime() || 0;
  return state.events.filter(({ tags }) => tags?.includes(id)).toSorted((a, b) => at(b) - at(a));
}

/** Draws the screen that shows the contacts, if one is open. */
export function drawPeople(): void {
  refresh('family');
  refresh('settings');
}
