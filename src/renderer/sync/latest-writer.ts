// Of two changes to one thing the later one stands, in whichever order they arrive, and a change that is delivered again
// changes nothing. The shared rules see to that for records that carry a time of their own; for everything else this
// computer remembers the latest change that it made or received.

import type { QueuedOp } from '../../shared/document';
import { asId, asTime, isRecord, type Fields } from '../../shared/ops-reducer/foreign';

/** By the thing that was changed. */
const latest = new Map<string, { at: number; id: string }>();

/** The changes that were made here count as well. */
export function noteOwnChanges(outbox: readonly QueuedOp[]): void {
  for (const op of outbox) noteChange(op as unknown as Fields);
}

export function noteChange(op: Fields): void {
  const thing = thingOf(op);
  const at = changedAt(op);
  // A full copy tells how things are; nobody changed them with it.
  if (!thing || !at || isOfFullCopy(op) || at < (latest.get(thing)?.at ?? 0)) return;
  latest.set(thing, { at, id: asId(op.id) });
}

/** Whether a later change is known, or this very one. */
export function isOutdated(op: Fields): boolean {
  const known = latest.get(thingOf(op));
  const at = changedAt(op);
  return !!known && !!at && (at < known.at || (at === known.at && asId(op.id) === known.id));
}

/** Blank for what has a rule of its own. */
function thingOf(op: Fields): string {
  switch (op.kind) {
    case 'event-cap':
    case 'event-nl':
    case 'event-folder':
      return named(op.kind, op.eventId);
    case 'folder-vis-op':
    case 'folder-reach-op':
      return named(op.kind, op.folderId);
    case 'folder-op':
      return named(op.kind, isRecord(op.folder) && op.folder.id);
    case 'family-op':
      return named(op.kind, isRecord(op.child) && op.child.id);
    case 'people-op':
      return named(op.kind, isRecord(op.person) && op.person.id);
    case 'event-del':
      // Each is judged by its sender's rights, so only its own repetition is one too many.
      return named(op.kind, op.id);
    case 'health-op':
      // A record that turns private is deleted and written again at nearly the same time.
      return named(op.op === 'delete' || op._deleted ? 'no health record' : 'health record', op.id);
    case 'health-share-op':
      return named(op.kind, op.kidKey);
    case 'people-nl-op':
      return named(op.kind, op.email);
    case 'names-op':
      // It changes only the names that it tells. A blank one takes the family's away, and no parent's.
      return ['admin', 'coparent', 'familyName']
        .filter((who) => op[who] || (who === 'familyName' && op[who] === ''))
        .join();
    case 'list-op':
      return listThing(op);
    default:
      return '';
  }
}

function listThing(op: Fields): string {
  const { domain, item, container, folder, rule } = op;
  switch (op.op) {
    case 'item':
    case 'del':
      return named(domain, isRecord(item) ? item.id : op.itemId);
    case 'container':
    case 'delContainer':
      return named(`list of ${asId(domain)}`, isRecord(container) ? container.id : op.containerId);
    case 'folder':
    case 'delFolder':
      return named(`folder of ${asId(domain)}`, isRecord(folder) ? folder.id : op.folderId);
    default:
      return named(domain, isRecord(rule) ? rule.email : op.email);
  }
}

function named(what: unknown, id: unknown): string {
  return asId(id) && `${asId(what)} ${asId(id)}`;
}

function changedAt(op: Fields): number {
  // Its `ts` is the day that the record tells of.
  if (op.kind === 'health-op') return asTime(op.updatedAt);
  const copied = isOfFullCopy(op) && [op.item, op.container, op.folder, op.rule].find(isRecord);
  return (copied && asTime(copied.updatedAt)) || asTime(op.ts);
}

function isOfFullCopy(op: Fields): boolean {
  return asId(op.id).startsWith('seed-');
}
