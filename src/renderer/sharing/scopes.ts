// Who may see a record as far as the record itself says: the other parent too, or this one alone.

import type { Scope } from '../../shared/document';
import { healthScope, HEALTH_SCOPED } from '../../shared/leaving';
import { state } from '../core/state';

export { HEALTH_SCOPED };

/** A record without a scope is the family's. Moments have `isSharedMoment` in `push-set`. */
export function isShared({ scope }: { scope?: Scope | undefined }): boolean {
  return (scope || 'shared') === 'shared';
}

export function defaultScope(type: string | undefined): Scope {
  return HEALTH_SCOPED.includes(type) ? 'private' : 'shared';
}

/** Where `config.healthShare` keeps a person's default. */
export function shareKey(personId: string | null | undefined): string {
  return personId || '_family';
}

/** A new record starts with it; doses and what else is filed under health always follow it. */
export function _healthDefaultScope(personId: string | null | undefined): Scope {
  return healthScope(personId, state);
}
