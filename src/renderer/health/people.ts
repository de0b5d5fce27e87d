// Whose health it is.

import { kidById } from '../core/basics';
import { html, type Html } from '../core/markup';
import { state } from '../core/state';

export interface Member {
  /** A child's id, `adult:admin` or `adult:coparent`. */
  id: string;
  name: string;
}

/** Whom the view shows; blank for everybody. */
export let _healthKid = '';
/** What a search has found and the list therefore reaches, however old it is. */
export let _healthFound = '';

export function setHealthKid(id: string, found = ''): void {
  _healthKid = id;
  _healthFound = found;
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

export function personName(id: string | null | undefined): string {
  return kidById(id)?.name || 'Family';
}

/** The selected person's name, `everybody` when none is selected, `unknown` when she is no longer of the family. */
export function selectedName(everybody: string, unknown: string): string {
  if (!_healthKid) return everybody;
  return _healthMembers().find(({ id }) => id === _healthKid)?.name ?? unknown;
}

/** The members as choices. Somebody whom a record names keeps it, also after leaving the list. */
export function memberOptions(selected: string | null | undefined): Html {
  const members = _healthMembers();
  if (selected && !members.some(({ id }) => id === selected))
    members.push({ id: selected, name: kidById(selected)?.name ?? 'Somebody else' });
  return html`${members.map(
    ({ id, name }) => html`<option value="${id}" ${id === selected && 'selected'}>${name}</option>`,
  )}`;
}
