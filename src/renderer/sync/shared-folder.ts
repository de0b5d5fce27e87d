// What a shared folder holds, and how it is read. Nobody fills up whoever reads it, and nothing in it is acknowledged: each
// time it holds the whole family as a newcomer gets it, behind the latest changes.

import type { QueuedOp } from '../../shared/document';
import type { Leaving } from '../../shared/leaving';
import { asId, asTime, mapIn, type Fields } from '../../shared/ops-reducer/foreign';
import { myRole } from '../core/basics';
import { markOf } from '../core/text-mark';
import { isOfFullCopy } from '../sharing/about';
import { forBothParents } from '../sharing/door';
import { buildSeedCorpus } from './seed-corpus';

/** No relay stamps whose it is, so the sender says. */
export async function forSharedFolder(changes: readonly QueuedOp[]): Promise<Leaving<readonly Fields[]>> {
  const copy = await buildSeedCorpus();
  const latest = changes as readonly object[] as readonly Fields[];
  return forBothParents([...latest, ...copy].map((op) => ({ ...op, _role: myRole() })));
}

/** What was read of it before. */
const known = new Set<string>();

/**
 * What is new in it. Both sides tell everything, and a setting that nobody ever changed has no time by which the later one
 * would stand: there the admin's counts, and where both began a family of their own each keeps theirs.
 */
export function fromSharedFolder(events: readonly Fields[]): Fields[] {
  return events
    .filter(isNew)
    .map(asSettled)
    .filter((op): op is Fields => op !== null);
}

function isNew(op: Fields): boolean {
  const mark = `${asId(op.id)} ${markOf(JSON.stringify(op))}`;
  const isKnown = known.has(mark);
  known.add(mark);
  return !isKnown;
}

function asSettled(op: Fields): Fields | null {
  const { _role, ...unsigned } = op;
  const isSameRole = _role === myRole();
  const told = isSameRole ? unsigned : op;
  const { kind } = op;
  if (kind === 'names-op' && isSameRole) return null;
  if (!isOfFullCopy(op) || (_role === 'admin' && !isSameRole)) return told;
  if (kind === 'names-op' || kind === 'health-share-op') return asTime(op.ts) ? told : null;
  if (kind !== 'folder-op' || asTime(mapIn(op, '_at')['folder.visibility'])) return told;
  const { visibility: _visibility, ...folder } = mapIn(op, 'folder');
  return { ...told, folder };
}
