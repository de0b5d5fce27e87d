// Of two changes to one thing the later one stands, in whichever order they arrive, and a change that is delivered again
// changes nothing. The shared rules see to that for records that carry a time of their own; for everything else the time of
// the latest change is kept beside it, in the same record.

import type { Milliseconds, Moment, Times } from '../../shared/document';
import { asId, asTime, isRecord, mapIn, own, put, type Fields } from '../../shared/ops-reducer/foreign';
import { state, type Store } from '../core/state';
import { toSave } from '../core/records/to-save';
import { bringsDay, isOfFullCopy, type About } from './about';
import { heldInList, itemsOnList, listOf, recordIn } from './about-lists';
import { isAhead } from './clocks';
import { CARD_GOES, deletedBy, goneAt, noteGone } from './gone';
import { isDeletion, kindOf, type Kind } from './kinds';
import { noteShut, shutAt } from './list-marks';

/** The latest change that came from a clock ahead of this one. */
const HEARD = 'heard';

/** Fields that change nothing when they arrive blank. */
const NO_BLANKS = new Set([
  'admin',
  'coparent',
  'folder.name',
  'folder.icon',
  'folder.visibility',
  'child.photoData',
  'meta.type',
]);

/**
 * The time of a change that is made now: later than what it changes, and than all that was heard of, or a device whose clock
 * is ahead would keep its own. Phones read whole milliseconds, and some deletions are known by half ones.
 */
export function changeTime(...known: readonly unknown[]): Milliseconds {
  const at = Math.max(Date.now(), ...[lastHeard(), ...known].map((each) => Math.floor(asTime(each)) + 1));
  hear(at);
  return at;
}

/** The change as far as it is later than what is known here; null when nothing of it is. */
export function asFarAsNew(op: Fields): Fields | null {
  const kind = kindOf(op);
  if (!kind) return op;
  const about = kind.about(op);
  const { at, home, changedAt = 0, deletedAt = 0 } = about;
  hear(at);
  if (isDeletion(op)) {
    const isHere = !!home || changedAt > 0;
    return (isHere ? at < changedAt && isOutdated(at, changedAt) : isOutdated(at, deletedAt)) ? null : op;
  }
  if (deletedAt && (kind.deletion === 'for good' || isOutdated(at, deletedAt))) return null;
  // Of two in the same millisecond both parents keep the admin's.
  const winsTie = op._role === 'admin' && !!state.config.isCoParent;
  if (isOutdated(at, changedAt, winsTie)) return null;

  const brought = placesIn(op, kind);
  // A phone has written all of the record since, also what the op tells as older than itself.
  const outdated = brought.filter((place) =>
    isOutdated(timeOf(op, place, at), Math.max(knownAt(kind, about, place), changedAt), winsTie),
  );
  if (outdated.length && outdated.length === brought.length) return null;
  return outdated.reduce((rest, place) => without(rest, place, about), op);
}

/** Whether anything that the op brings was changed here later. */
export function isLaterHere(op: Fields): boolean {
  const kind = kindOf(op)!;
  const about = kind.about(op);
  const { photoEditedAt = 0 } = (about.home as Moment | undefined) ?? {};
  if (op.kind === 'photo-edit' && !bringsDay(op) && photoEditedAt > asTime(op.editedAt)) return true;
  return placesIn(op, kind).some((place) => {
    const [at, known] = [timeOf(op, place, about.at), knownAt(kind, about, place)];
    return at < known && isOutdated(at, known);
  });
}

/**
 * Remembers when a change was made, whether or not it brought anything new. To call for each that was folded and not
 * refused; answers the records that have to be saved for it.
 */
export function noteChange(op: Fields): Store[] {
  const kind = kindOf(op);
  if (!kind) return [];
  const about = kind.about(op);
  const { at, home } = about;
  const { config } = state;
  if (isDeletion(op)) {
    const id = deletedBy(op);
    // What was only made private goes on here.
    if (at !== shutAt(id)) noteGone(id, Number.isFinite(at) ? at : Date.now(), op);
    return ['config'];
  }
  const stores = new Set<Store>();
  // Its card goes with the move, also one that is still on its way.
  if (op.kind === 'event-folder' && op.folderId !== 'letters') {
    const movedAt = timeOf(op, 'folderId', at);
    noteGone(`lc-${asId(op.eventId)}`, Number.isFinite(movedAt) ? movedAt : Date.now(), CARD_GOES);
    stores.add('config');
  }
  for (const place of home ? placesIn(op, kind) : []) {
    const changedAt = timeOf(op, place, at);
    if (!changedAt || !Number.isFinite(changedAt)) continue;
    // Who sees a folder is never the co-parent's to say, also where he names the folder.
    if (place === 'folder.visibility' && config.isCoParent && !op._role) continue;
    put((home!._at ??= {}), timeKey(kind, about, place), Math.max(changedAt, knownAt(kind, about, place)));
    stores.add(home === config ? 'config' : op.kind === 'family-op' ? 'family' : 'events');
  }
  return [...stores];
}

/** When the fields that an op brings were changed here last, for a full copy. */
export function timesOf(op: Fields): Times {
  const kind = kindOf(op)!;
  const about = kind.about(op);
  return Object.fromEntries(placesIn(op, kind).map((place) => [place, knownAt(kind, about, place)]));
}

/** Stamps a change that is made here, the record that it tells of as well, and remembers it. */
export function stampChange(change: object): Milliseconds {
  const op = change as Fields;
  if (isOfFullCopy(op)) return 0;
  const kind = kindOf(op)!;
  const about = kind.about(op);
  const records = op.kind === 'list-op' ? [recordIn(op), heldInList(op)] : [];
  const deleted = op.op === 'delContainer' ? itemsOnList(op) : [];
  const listId = op.kind === 'list-op' && !isDeletion(op) ? asId(listOf(op)?.id) : '';
  const told = [
    op.updatedAt,
    op.editedAt,
    mapIn(op, 'person').updatedAt,
    // What is put on a list that has come back would go with its deletion.
    ...(listId ? [shutAt(listId), goneAt(listId)] : []),
    ...[...records, ...deleted].map((each) => each?.updatedAt),
  ];
  const known = placesIn(op, kind).map((place) => knownAt(kind, about, place));
  const at = changeTime(about.changedAt, about.deletedAt, ...known, ...told);
  for (const record of records) if (record && !isDeletion(op)) record.updatedAt = at;
  if (op.kind === 'people-op') delete state.people.find(({ id }) => id === mapIn(op, 'person').id)?._at;
  op.ts = at;
  if (noteChange(op).includes('config')) toSave('config');
  return at;
}

let recalled: object | null = null;

/** What was changed here is in the outbox, should the page have ended before its settings were saved. */
export function recallOwnChanges(): void {
  const { config, listOps } = state;
  if (recalled === config) return;
  recalled = config;
  for (const change of listOps as object[]) {
    const op = change as Fields;
    const held = op.kind === 'list-op' && isDeletion(op) ? heldInList(op) : undefined;
    if (held?.scope === 'private') noteShut(deletedBy(op), asTime(op.ts));
    else noteChange(op);
  }
}

/** What is changed here from now on is later. */
export function hear(at: number): void {
  if (at <= Date.now() || isAhead(at)) return;
  if (at <= lastHeard()) return;
  (state.config._at ??= {})[HEARD] = at;
  toSave('config');
}

/** Nothing from before this computer's own clock was put right. */
function lastHeard(): number {
  const heard = asTime(state.config?._at?.[HEARD]);
  return isAhead(heard) ? 0 : heard;
}

/** Whether a change of one time takes the place of another. What has no time was made before there were any. */
export function isLater(at: number, known: number): boolean {
  return at > 0 && !isOutdated(at, known);
}

/**
 * | Which clock is ahead            | What stands                                                    |
 * |---------------------------------|----------------------------------------------------------------|
 * | neither                         | the later one                                                  |
 * | both                            | the later one: they are compared as if both were right         |
 * | only that of the known change   | the one that arrives, or nothing could be changed for a while  |
 * | only that of the arriving one   | the one that arrives, as the later one                         |
 * | a tie                           | the known one, but for an admin's change at the co-parent's    |
 */
function isOutdated(at: number, known: number, winsTie = false): boolean {
  return known > 0 && (winsTie ? at < known : at <= known) && (!isAhead(known) || isAhead(at));
}

/** What is told with a change, or only later, has an older time of its own. */
function timeOf(op: Fields, place: string, at: number): number {
  const writtenAt = asTime(own(mapIn(op, '_at'), place));
  return writtenAt || isOfFullCopy(op) ? writtenAt : at;
}

function knownAt(kind: Kind, about: About, place: string): number {
  return asTime(own(about.home?._at ?? {}, timeKey(kind, about, place)));
}

function timeKey({ fields }: Kind, { id }: About, place: string): string {
  const name = fields![place]!;
  return id ? `${name} ${id}` : name;
}

/** The fields of its kind that the op really has. */
function placesIn(op: Fields, { fields = {} }: Kind): string[] {
  return Object.keys(fields).filter((place) => {
    const value = valueAt(op, place);
    return value !== undefined && !(NO_BLANKS.has(place) && !value);
  });
}

function valueAt(op: Fields, place: string): unknown {
  const [outer, inner] = place.split('.') as [string, string?];
  return inner ? own(mapIn(op, outer), inner) : own(op, outer);
}

/** What an op leaves out stays as it is, but for a moment's folder: without one the moment leaves its own. */
function without(op: Fields, place: string, { home }: About): Fields {
  const [outer, inner] = place.split('.') as [string, string?];
  if (place === 'folderId') return { ...op, folderId: asId((home as Fields).folderId) || null };
  const { [outer]: value, ...rest } = op;
  if (!inner || !isRecord(value)) return rest;
  const { [inner]: _outdated, ...kept } = value;
  return { ...rest, [outer]: kept };
}
