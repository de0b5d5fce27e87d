// Walks through the whole archive, a few moments a minute and the oldest first, until the relay holds a tile and a preview of
// every photo, and in full size whatever the family shares. What is there already is the relay's word alone.

import type { PublishEntry, PublishOptions } from '../../../shared/bridge/relay-media';
import type { Moment } from '../../../shared/document';
import { mediaBaseId, mediaKey, type MediaEntry } from '../../../shared/media-objects';
import { breathe, inSlices } from '../../core/breath';
import { state } from '../../core/state';
import { _drainLedger } from '../../moments/drain-ledger';
import { momentById } from '../../moments/store';
import type { CloudBacklog } from '../hooks';
import { newestFirst } from '../snapshot/moments';
import { isForFamily, originalsOf, sendOriginals } from './originals';
import { isServed, publishPicture, sourceOf, type Tier } from './pictures';
import { noteLeftovers } from './recent';

/** How far a walk has come since the page began. */
export interface Progress {
  /** -1 until the first look at the relay. */
  remaining: number;
  served: number;
  /** When the last pass ended, in milliseconds. */
  at: number;
  busy: boolean;
  /** No pass begins before then. */
  idleUntil: number;
}

/** When each object was published, by its key; 0 where the relay doesn't say. */
type OnRelay = ReadonlyMap<string, number>;

interface Missing {
  jobs: PublishEntry[];
  /** What is there under the right key, but with the wrong content. */
  swaps: PublishEntry[];
  /** Keys of edits that were taken back. */
  obsolete: string[];
}

export const _pxBackfill = newProgress();
export const _origBackfill = newProgress();

const PX_BACKFILL_BATCH = 20;
const ORIG_BACKFILL_BATCH = 12;
const ORIG_SWAPS_PER_PASS = 4;
const BETWEEN_PASSES = 60_000;
const IDLE = 30 * 60_000;

/**
 * Files that couldn't be read, by moment and by media key: a few of them would fill every pass. Another file in their place
 * is tried.
 */
const _pxFailed = new Map<string, string>();
const _origFailed = new Map<string, string>();
/** For which edit the relay's copy was replaced: a clock that runs ahead would have it replaced again and again. */
const renewedFor = new Map<string, number>();

export function backfillArchiveProxies(): Promise<void> {
  return paced(_pxBackfill, async () => {
    const listing = await kinhaven.relay.mediaList();
    if (!listing.ok) return;
    const onRelay = timesOf(listing);
    const wanted = await inSlices(await oldestFirst(), (moment) => {
      const tiers = missingPictures(moment, onRelay);
      return tiers.length ? { id: moment.id, tiers } : [];
    });
    measured(_pxBackfill, wanted.length);
    for (const { id, tiers } of wanted.slice(0, PX_BACKFILL_BATCH))
      if (await publishPictures(id, tiers)) landed(_pxBackfill, 1);
  });
}

export function backfillArchiveOriginals(): Promise<void> {
  return paced(_origBackfill, async () => {
    const listing = await kinhaven.relay.mediaList();
    if (!listing.ok || !listing.items) return;
    await noteLeftovers(listing.items);
    await breathe();
    const { jobs, swaps, obsolete } = await missingOriginals(timesOf(listing));
    measured(_origBackfill, jobs.length + swaps.length);
    for (const key of obsolete.slice(0, ORIG_BACKFILL_BATCH)) await kinhaven.relay.mediaRefresh(key);
    await send(jobs.slice(0, ORIG_BACKFILL_BATCH));
    await send(swaps.slice(0, ORIG_SWAPS_PER_PASS), { overwrite: true });
  });
}

/** Whoever has just let the phones have a folder doesn't wait for the next look. */
export function backfillSoon(): void {
  for (const progress of [_pxBackfill, _origBackfill]) Object.assign(progress, { at: 0, idleUntil: 0 });
}

export function cloudBacklog(): CloudBacklog {
  const ledger = _drainLedger();
  const isUnread = (key: string, path: string): boolean => {
    const moment = momentById(mediaBaseId(key));
    const files = moment ? Object.values(originalsOf(moment, ledger)) : [];
    return files.some((file) => file?.eventId === key && file.path === path);
  };
  return {
    previews: {
      remaining: _pxBackfill.remaining,
      unreadable: count(_pxFailed, ([id, source]) => sourceOf(momentById(id), 'tile') === source),
    },
    originals: {
      remaining: _origBackfill.remaining,
      unreadable: count(_origFailed, ([key, path]) => isUnread(key, path)),
      keptHere: count(
        state.events,
        (moment) => !isForFamily(moment) && !!originalsOf(moment, ledger).original,
      ),
    },
  };
}

function count<T>(all: Iterable<T>, isCounted: (one: T) => boolean): number {
  return [...all].filter(isCounted).length;
}

function newProgress(): Progress {
  return { remaining: -1, served: 0, at: 0, busy: false, idleUntil: 0 };
}

async function paced(progress: Progress, pass: () => Promise<void>): Promise<void> {
  const now = Date.now();
  const { busy, at, idleUntil } = progress;
  // A clock that was set back since must not keep the archive waiting until that time has come again.
  if (busy || (now >= at && now < Math.max(idleUntil, at + BETWEEN_PASSES))) return;
  progress.busy = true;
  try {
    await pass();
  } finally {
    progress.at = Date.now();
    progress.busy = false;
  }
}

function measured(progress: Progress, remaining: number): void {
  progress.remaining = remaining;
  if (!remaining) progress.idleUntil = Date.now() + IDLE;
}

function landed(progress: Progress, count: number, parked = 0): void {
  progress.served += count;
  progress.remaining = Math.max(0, progress.remaining - count - parked);
}

function timesOf({ eventIds, items }: { eventIds: string[]; items: MediaEntry[] | null }): OnRelay {
  const times = new Map<string, number>();
  for (const { eventId, createdAt = 0 } of items ?? []) times.set(eventId, createdAt);
  // Some relays tell the keys only.
  if (!items) for (const key of eventIds) times.set(key, 0);
  return times;
}

async function oldestFirst(): Promise<Moment[]> {
  return (await newestFirst(state.events.toReversed())).toReversed();
}

/** Private moments count too: their owner's phone shows them. */
function missingPictures(moment: Moment, onRelay: OnRelay): Tier[] {
  const { id, type } = moment;
  // What a doctor wrote never joins the family's media.
  if (type === 'health-record' || _pxFailed.get(id) === sourceOf(moment, 'tile')) return [];
  return (['proxy', 'tile'] as const).filter((tier) => {
    const key = mediaKey[tier](id);
    const isMissing = !onRelay.has(key) || isOutdated(moment, onRelay.get(key));
    return isMissing && sourceOf(moment, tier) && !isServed(moment, tier);
  });
}

/** Whether any of them landed. */
async function publishPictures(id: string, tiers: readonly Tier[]): Promise<boolean> {
  const source = sourceOf(momentById(id), 'tile');
  let hasLanded = false;
  for (const tier of tiers) {
    const outcome = await publishPicture(id, tier);
    if (outcome === 'sent') hasLanded = true;
    if (outcome !== 'unreadable') continue;
    _pxFailed.set(id, source);
    break;
  }
  return hasLanded;
}

async function missingOriginals(onRelay: OnRelay): Promise<Missing> {
  const missing: Missing = { jobs: [], swaps: [], obsolete: [] };
  const add = (list: PublishEntry[], entry: PublishEntry) => {
    if (_origFailed.get(entry.eventId) !== entry.path) list.push(entry);
  };
  const ledger = _drainLedger();
  await inSlices(await oldestFirst(), (moment) => {
    if (!isForFamily(moment)) return [];
    const { id, photoEdited, photoEditedAt = 0 } = moment;
    const { original, edit } = originalsOf(moment, ledger);
    const editKey = mediaKey.edited(id);
    const at = onRelay.get(id);
    const editAt = onRelay.get(editKey);
    const isOld = isOutdated(moment, editAt) && renewedFor.get(editKey) !== photoEditedAt;
    if (isOld && !photoEdited) missing.obsolete.push(editKey);
    // Before the original, so that the relay's times end in an order that asks for no swap.
    if (edit && isOld) add(missing.swaps, edit);
    if (edit && editAt === undefined) add(missing.jobs, edit);
    if (original && at === undefined) add(missing.jobs, original);
    // Published after the edit and before its key was in use: that was the edited picture.
    if (original && edit && at && editAt && at > photoEditedAt && at < editAt)
      add(missing.swaps, { eventId: id, path: original.path });
    return [];
  });
  return missing;
}

/** It shows the photo from before the last edit: this computer was offline when it should have been replaced. */
function isOutdated({ photoEditedAt = 0 }: Moment, publishedAt = 0): boolean {
  return publishedAt > 0 && publishedAt < photoEditedAt;
}

async function send(found: readonly PublishEntry[], options: PublishOptions = {}): Promise<void> {
  // A parent may have hidden or deleted some of them since.
  const entries = found.filter(({ eventId }) => {
    const moment = momentById(mediaBaseId(eventId));
    return !!moment && isForFamily(moment);
  });
  if (!entries.length) return;
  const answer = await sendOriginals(entries, true, options);
  if (!answer.ok) return;
  const { done, failed } = answer;
  landed(_origBackfill, done.length, failed.length);
  for (const { eventId, path } of entries) {
    if (failed.includes(eventId)) _origFailed.set(eventId, path);
    if (done.includes(eventId) && eventId.endsWith('-ed')) await checkEdit(eventId, path);
  }
}

/** The photo may have been edited again, or its edit taken back, while this one was on its way. */
async function checkEdit(key: string, path: string): Promise<void> {
  const moment = momentById(mediaBaseId(key));
  renewedFor.set(key, moment?.photoEditedAt ?? 0);
  if (!moment?.photoEdited || moment.photo !== path) await kinhaven.relay.mediaRefresh(key);
}
