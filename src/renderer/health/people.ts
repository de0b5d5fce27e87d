// Whose health it is.

import type { Moment } from '../../shared/document';
import { isOfHealth } from '../../shared/moment-words';
import { kidById } from '../core/basics';
import { html, type Html } from '../core/markup';
import { state } from '../core/state';

export interface Member {
  /** A child's id, `adult:admin` or `adult:coparent`. */
  id: string;
  name: string;
}

let _healthKid = '';
/** The list reaches down to this record, however old it is: a search led to it, or a parent asked for older ones. */
export let _healthFound = '';

export function setHealthKid(id: string, found = ''): void {
  _healthKid = id;
  _healthFound = found;
}

/** Whom the view shows; blank for everybody, and once who was chosen is no longer of the family. */
export function healthKid(): string {
  return _healthMembers().some(({ id }) => id === _healthKid) ? _healthKid : '';
}

/** The parents who have told their first name, then the children. */
export function _healthMembers(): Member[] {
  const { admin, coparent } = state.config.parentNames ?? {};
  return [
    { id: 'adult:admin', name: admin?.trim() ?? '' },
    { id: 'adult:coparent', name: coparent?.trim() ?? '' },
    ...state.family.map(({ id, name }) => ({ id, name: name || 'Child' })),
  ].filter(({ name }) => name);
}

/** Whose record it is. That of a child who was removed isn't everybody's. */
export function personName(id: string | null | undefined): string {
  if (!id) return 'Family';
  const person = kidById(id);
  return person ? person.name || 'Child' : 'Somebody else';
}

/** Whose a moment is, for all other views. A photo of a child who was removed is the family's; a health record isn't. */
export function whoseMoment(moment: Moment, everybody = 'Family'): string {
  const { kidId } = moment;
  return kidId && isOfHealth(moment) ? personName(kidId) : kidById(kidId)?.name || everybody;
}

/** The selected person's name, `everybody` when none is selected. */
export function selectedName(everybody: string): string {
  return _healthMembers().find(({ id }) => id === _healthKid)?.name ?? everybody;
}

/** The members as choices. Somebody whom a record names keeps it, also after leaving the list. */
export function memberOptions(selected: string | null | undefined): Html {
  const members = _healthMembers();
  if (selected && !members.some(({ id }) => id === selected))
    members.push({ id: selected, name: personName(selected) });
  return html`${members.map(
    ({ id, name }) => html`<option value="${id}" ${id === selected && 'selected'}>${name}</option>`,
  )}`;
}
