// What a rule is given beside the document and the op, and the tests of who sent the op.

import type { Effect, Role } from '../document';
import { asText, asTime, type Fields } from './foreign';

/** For how long the other parent may delete photos, videos and folders. */
export const MEDIA_LOCK_MS = 24 * 60 * 60 * 1000;

/** What the caller of `applyOp` may decide. */
export interface ReducerContext {
  now?: () => number;
  /** Makes the id of a contact. */
  uid?: () => string;
  /** This device's role; `admin` when not given. */
  myRole?: Role;
  /** For how long the co-parent may delete media and folders that he added; a day when not given. */
  mediaLockMs?: number;
  /** Keep a copy of what the admin deletes. */
  bin?: boolean;
}

/** Appends one effect to the caller's list. */
export type AddEffect = (effect: Effect) => void;

/** One op's fold into the document. */
export interface Fold {
  now: () => number;
  uid: () => string;
  myRole: string;
  mediaLockMs: number;
  bin: boolean;
  effect: (...effects: Effect[]) => void;
}

export function startFold(context: ReducerContext, effects: Effect[]): Fold {
  return {
    now: context.now ?? Date.now,
    uid: context.uid ?? randomId,
    myRole: context.myRole ?? 'admin',
    mediaLockMs: context.mediaLockMs ?? MEDIA_LOCK_MS,
    bin: context.bin ?? false,
    effect: (...more) => {
      effects.push(...more);
    },
  };
}

function randomId(): string {
  return `id-${Math.random().toString(36).slice(2)}`;
}

/** The sender has the co-parent's rights only. A stamp that names no role counts as his; no stamp at all doesn't. */
export function isFromCoParent(op: Fields): boolean {
  return op._role === 'coparent' || op._role === '' || op._role === null;
}

export function isFromOtherParent(op: Fields, myRole: string): boolean {
  return Boolean(op._role) && op._role !== myRole;
}

/** A moment or folder that the co-parent added, by the stamp that it kept. */
export function isMadeByCoParent(record: Fields): boolean {
  return record._role === 'coparent';
}

export function isInsideLock(since: number, fold: Fold): boolean {
  return fold.now() - since <= fold.mediaLockMs;
}

/**
 * A list record as it is stored: its owner is who wrote it first, whatever the sender claims, and the co-parent
 * doesn't change the scope of what the admin owns.
 */
export function stampOwner(incoming: Fields, held: Fields | undefined, op: Fields, myRole: string): Fields {
  const owner = asText(held?.owner);
  const stamped: Fields = { ...incoming, owner: owner || asText(op._role) || myRole || 'admin' };
  const isOthers = owner !== '' && owner !== 'coparent';
  if (held?.scope && (!incoming.scope || (isFromCoParent(op) && isOthers))) stamped.scope = held.scope;
  return stamped;
}

/** The last writer wins; a tie goes to the op. */
export function isAtLeastAsNew(incoming: Fields, held: Fields): boolean {
  return asTime(incoming.updatedAt) >= asTime(held.updatedAt);
}
