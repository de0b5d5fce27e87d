// The photos and clips of the last weeks, which the phones open most, and the older ones that a phone asked for. What the
// relay holds of moments that were deleted, or that stay on this computer now, it lets go on the same occasion.

import type { PublishEntry, Withdrawn } from '../../../shared/bridge/relay-media';
import { mediaKey, type MediaEntry } from '../../../shared/media-objects';
import { breathe } from '../../core/breath';
import { saveConfig, state } from '../../core/state';
import { _sync } from '../../core/sync-state';
import { _drainLedger } from '../../moments/drain-ledger';
import { momentById } from '../../moments/store';
import { isAuthor } from '../../sharing/author';
import { goneIds } from '../../sharing/gone';
import { mayLeave } from '../../sharing/push-set';
import { capturedAt, newestFirst } from '../snapshot/moments';
import { isForFamily, isKeptBack, originalsOf, sendOriginals } from './originals';

const DAY = 24 * 60 * 60 * 1000;
const RECENT = 30 * DAY;
const REQUEST_LIVES = 14 * DAY;

/** Of what was handed to the host last; null when the relay must be looked at, whatever there is to do. */
let _lastMediaSig: string | null = '';

export async function publishRecentMedia(now = Date.now()): Promise<void> {
  const kept = isAuthor() ? withdrawnMedia() : [];
  await breathe();
  // The family's own computer looks after the rest; an archive only helps out with what a phone misses.
  const archiveOnly = !!_sync.relay.archiveOnly;
  const recent = archiveOnly ? [] : recentMedia(now);
  const entries = [...recent, ...requestedMedia(now, recent)];
  if (archiveOnly && !entries.length) return;
  // A parent may have shown one of them again just now.
  const listed = new Set(recent.map(({ eventId }) => eventId));
  const withdrawn = kept.filter(({ eventId }) => !listed.has(eventId));
  const signature = [...entries, ...withdrawn].map(({ eventId }) => eventId).join(',');
  if (signature === _lastMediaSig) return;
  _lastMediaSig = signature;
  try {
    await sendOriginals(entries, archiveOnly, { withdrawn });
  } catch (error) {
    _lastMediaSig = null;
    throw error;
  }
}

/** The next pass decides anew what the relay may hold. */
export function mediaReachChanged(): void {
  _lastMediaSig = null;
}

/**
 * Has the next pass take back what the relay still holds of moments that are gone, hidden or computer-only now: it couldn't
 * be reached when they changed, or their files were just on their way.
 */
export function noteLeftovers(onRelay: readonly MediaEntry[], now = Date.now()): void {
  if (!isAuthor()) return;
  const withdrawn = new Set(withdrawnMedia().map(({ eventId }) => eventId));
  for (const { eventId } of requestedMedia(now, [])) withdrawn.delete(eventId);
  const isLeft = ({ eventId, origin, role }: MediaEntry) =>
    // The host takes back nothing of the others.
    origin === 'desktop' && role !== 'archive' && !eventId.startsWith('h-') && withdrawn.has(eventId);
  if (onRelay.some(isLeft)) mediaReachChanged();
}

/** Each by its name: of moments that were seen deleted, and of those that are kept back now and whose files are here. */
function withdrawnMedia(): Withdrawn[] {
  const gone = goneIds();
  // A card comes back with its moment.
  for (const { id } of [...state.events, ...Object.values(state.lettersCards?.items ?? {})]) gone.delete(id);
  const ledger = _drainLedger();
  const keptBack = state.events.filter(isKeptBack).flatMap((moment) => {
    const { original, edit } = originalsOf(moment, ledger);
    return [original, edit].flatMap((entry) => (entry ? { eventId: entry.eventId, path: entry.path } : []));
  });
  return [...[...gone].flatMap((id) => [{ eventId: id }, { eventId: mediaKey.edited(id) }]), ...keptBack];
}

/** Clips first: a month full of photos must not use up the room of a pass before them. */
function recentMedia(now: number): PublishEntry[] {
  const recent = state.events.filter((moment) => capturedAt(moment) >= now - RECENT && isForFamily(moment));
  const ledger = _drainLedger();
  const entries = newestFirst(recent).flatMap((moment) => originalsOf(moment, ledger).original ?? []);
  return [...entries.filter(({ video }) => video), ...entries.filter(({ video }) => !video)];
}

/** Somebody tapped on these, so they go whoever may see them, except what never leaves this computer. */
function requestedMedia(now: number, recent: readonly PublishEntry[]): PublishEntry[] {
  const requests = state.config.mediaRequests ?? {};
  const expired = Object.keys(requests).filter((id) => now - (requests[id] ?? 0) > REQUEST_LIVES);
  for (const id of expired) delete requests[id];
  if (expired.length) void saveConfig();

  const listed = new Set(recent.map(({ eventId }) => eventId));
  const ledger = _drainLedger();
  return Object.keys(requests).flatMap((id) => {
    const moment = listed.has(id) ? undefined : momentById(id);
    return (moment && mayLeave(moment, 'own devices') && originalsOf(moment, ledger).original) || [];
  });
}
