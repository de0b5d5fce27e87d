// Who may see a record as far as the record itself says: the other parent too, or this one alone.

import type { Scope } from '../../shared/document';
import { state } from '../core/state';

/** A record without a scope is the family's. Moments have `isSharedMoment` in `push-set`. */
export function isShared({ scope }: { scope?: Scope | undefined }): boolean {
  return (scope || 'shared') === 'shared';
}

/** The kinds whose own scope decides whether they leave this computer. Every other moment is shared. */
export const HEALTH_SCOPED: readonly (string | undefined)[] = ['health-record', 'health'];

export function defaultScope(type: string | undefined): Scope {
  return HEALTH_SCOPED.includes(type) ? 'private' : 'shared';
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
