// One state of the inbox on every device: filing and deleting is the family's, reading each parent's own.

import type { Fold } from './fold';
import { asId, asTime, ensureMap, isRecord, mapIn, own, put, type Fields } from './foreign';

export const TRIAGE_MAX = 400;
export const TRIAGE_MAX_AGE = 90 * 24 * 60 * 60 * 1000;
const FOLDER_NAME_LENGTH = 80;

export function emailTriageOp(state: Fields, op: Fields, fold: Fold, relayId: string): boolean {
  const triage = ensureMap(ensureMap(state, 'config'), 'emailTriage');
  const held = own(triage, relayId);
  const entry = isRecord(held) ? held : {};
  if (entry !== held) put(triage, relayId, entry);

  if (!applyAct(entry, op, asTime(op.ts) || fold.now())) return false;
  fold.effect({ persist: 'config' }, { render: 'inbox' });
  return true;
}

/** Each field has its own last writer, so two acts on one e-mail never undo each other. */
function applyAct(entry: Fields, op: Fields, at: number): boolean {
  // Who acted is in the op: the device that folds it may be the other parent's.
  const actor = op.who === 'admin' || op.who === 'coparent' ? op.who : null;
  const filedAt = asTime(mapIn(entry, 'f').t);
  switch (op.act) {
    case 'file': {
      const name = asId(op.folderName);
      if (!name) return false;
      // A filing older than the last reopening is void.
      const files = (!entry.f || filedAt < at) && asTime(entry.ft) < at;
      if (files) entry.f = { n: name.slice(0, FOLDER_NAME_LENGTH), t: at };
      return markRead(entry, actor, at) || files;
    }
    case 'reopen':
      if (!entry.f || filedAt >= at) return false;
      delete entry.f;
      entry.ft = at;
      return true;
    case 'delete':
      if (asTime(entry.d) >= at) return false;
      entry.d = at;
      return true;
    case 'read':
      return markRead(entry, actor, at);
    case 'unread': {
      const readAt = actor ? asTime(mapIn(entry, 'r')[actor]) : 0;
      if (!actor || !readAt || readAt >= at) return false;
      delete mapIn(entry, 'r')[actor];
      ensureMap(entry, 'ur')[actor] = at;
      return true;
    }
    default:
      return false;
  }
}

function markRead(entry: Fields, actor: string | null, at: number): boolean {
  if (!actor || asTime(mapIn(entry, 'r')[actor]) >= at) return false;
  ensureMap(entry, 'r')[actor] = at;
  return true;
}

/** The time of the last thing that happened to the e-mail. */
export function triageTs(entry: unknown): number {
  if (!isRecord(entry)) return 0;
  const times = [entry.d, mapIn(entry, 'f').t, entry.ft];
  times.push(...Object.values(mapIn(entry, 'r')), ...Object.values(mapIn(entry, 'ur')));
  return Math.max(...times.map(asTime), 0);
}

/**
 * Lets old entries go, by age and count only: that nobody lists an e-mail any more doesn't mean that it was dealt
 * with. Answers whether any went.
 */
export function pruneEmailTriage(state: object, now?: number): boolean {
  const time = typeof now === 'number' && Number.isFinite(now) ? now : Date.now();
  const triage = mapIn(mapIn(state as Fields, 'config'), 'emailTriage');
  const ids = Object.keys(triage);
  const kept = new Set(
    ids
      .map((id) => ({ id, at: triageTs(triage[id]) }))
      .filter(({ at }) => time - at <= TRIAGE_MAX_AGE)
      .toSorted((a, b) => b.at - a.at)
      .slice(0, TRIAGE_MAX)
      .map(({ id }) => id),
  );
  for (const id of ids) if (!kept.has(id)) delete triage[id];
  return kept.size < ids.length;
}
