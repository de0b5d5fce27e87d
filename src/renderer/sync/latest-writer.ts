// Of two changes to one thing the later one stands, in whichever order they arrive, and a change that is delivered again
// changes nothing. The shared rules see to that for records that carry a time of their own; for everything else this
// computer remembers the latest change that it made or received.

import type { QueuedOp, SyncOp } from '../../shared/document';
import { asId, asTime, isRecord, own, type Fields } from '../../shared/ops-reducer/foreign';
import { triageTs } from '../../shared/ops-reducer/triage';
import { saveConfig, state } from '../core/state';

declare module '../../shared/document/config' {
  interface Config {
    /** The latest changes that were received: what was changed, when, and the id of the change. */
    _latestChanges?: [thing: string, at: number, id: string][];
  }
}

/** A change that a later one overtook arrives soon after it, or not at all. */
const KEPT = 500;

interface Change {
  at: number;
  id: string;
  isOwn: boolean;
}

/** By the thing that was changed, the last one noted last. */
const latest = new Map<string, Change>();
const noted = new WeakSet<QueuedOp>();
let isRecalled = false;
let hasReceived = false;

/** The changes that were made here count as well. To be asked before each change that is folded: a parent may be at work. */
export function noteOwnChanges(outbox: readonly QueuedOp[]): void {
  recall();
  const fresh: QueuedOp[] = [];
  for (let last = outbox.length - 1; last >= 0 && !noted.has(outbox[last]!); last--)
    fresh.push(outbox[last]!);
  for (const op of fresh.toReversed()) {
    noted.add(op);
    note(op as unknown as Fields, true);
  }
}

export function noteChange(op: Fields): void {
  if (note(op, false)) hasReceived = true;
}

/** Later than what is known of the same thing: the clock of the device that changed it last may be ahead. */
export function timeOfChange(op: object): number {
  recall();
  return Math.max(Date.now(), (latest.get(thingOf(op as Fields))?.at ?? 0) + 1, triagedAt(op as Fields) + 1);
}

/** What was done with each e-mail is kept in the family's settings. */
function triagedAt({ kind, relayId }: Fields): number {
  return kind === 'email-triage-op' ? triageTs(own(state.config.emailTriage ?? {}, asId(relayId))) : 0;
}

/** Whether a later change is known, or this very one. */
export function isOutdated(op: Fields): boolean {
  const known = latest.get(thingOf(op));
  const at = changedAt(op);
  return !!known && !!at && (at < known.at || (at === known.at && asId(op.id) === known.id));
}

/**
 * The relay may deliver an older change after the next start. To call once all that arrived is on disk: a change that is
 * remembered isn't folded again. Answers whether the disk has this too.
 */
export async function latestChangesSaved(): Promise<boolean> {
  if (!hasReceived) return true;
  // Those made here are in the outbox.
  state.config._latestChanges = [...latest]
    .filter(([, { isOwn }]) => !isOwn)
    .slice(-KEPT)
    .map(([thing, { at, id }]) => [thing, at, id]);
  hasReceived = !(await saveConfig());
  return !hasReceived;
}

function recall(): void {
  if (isRecalled) return;
  isRecalled = true;
  for (const [thing, at, id] of state.config._latestChanges ?? [])
    latest.set(thing, { at, id, isOwn: false });
}

function note(op: Fields, isOwn: boolean): boolean {
  const thing = thingOf(op);
  const at = changedAt(op);
  // A full copy tells how things are; nobody changed them with it.
  if (!thing || !at || isOfFullCopy(op) || at < (latest.get(thing)?.at ?? 0)) return false;
  latest.delete(thing);
  latest.set(thing, { at, id: asId(op.id), isOwn });
  return true;
}

/** Blank for what has a rule of its own. */
function thingOf(op: Fields): string {
  const kind = op.kind as SyncOp['kind'];
  switch (kind) {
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
    // The record carries the time of its latest change.
    case undefined:
    case 'calendar':
    case 'photo-edit':
    case 'holiday-region-op':
    case 'email-triage-op':
    // Asked or done once.
    case 'file-email-op':
    case 'newsletter-op':
    case 'media-req':
    case 'thumb-req':
      return '';
  }
  // A kind of a later version.
  kind satisfies never;
  return '';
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
