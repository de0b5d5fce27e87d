// Whose health it is, and who may see what is written about it.

import type { Scope } from '../../shared/document';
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

export function setHealthKid(id: string): void {
  _healthKid = id;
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

/** Where `config.healthShare` keeps a person's default. */
export function shareKey(personId: string | null | undefined): string {
  return personId || '_family';
}

/**
 * Until the family says otherwise, a child's health is shared, and private is that of a parent or of everybody. A new
 * record starts with it; doses and what else is filed under health always follow it.
 */
export function _healthDefaultScope(personId: string | null | undefined): Scope {
  const key = shareKey(personId);
  const { healthShare } = state.config;
  if (healthShare && Object.hasOwn(healthShare, key))
    return healthShare[key] === 'shared' ? 'shared' : 'private';
  return state.family.some(({ id }) => id === key) ? 'shared' : 'private';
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
