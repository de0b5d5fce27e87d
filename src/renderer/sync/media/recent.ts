// The photos and clips of the last weeks, which the phones open most, and the older ones that a phone asked for. What the
// relay holds of moments that are gone, or that stay on this computer now, it lets go on the same occasion.

import type { PublishEntry } from '../../../shared/bridge/relay-media';
import type { Moment } from '../../../shared/document';
import { mediaBaseId, type MediaEntry } from '../../../shared/media-objects';
import { saveConfig, state } from '../../core/state';
import { _sync } from '../../core/sync-state';
import { _drainLedger } from '../../moments/drain-ledger';
import { momentById } from '../../moments/store';
import { _folderIsLocalOnly } from '../../sharing/folders';
import { newestFirst } from '../snapshot/moments';
import { isForFamily, originalsOf, sendOriginals } from './originals';

const DAY = 24 * 60 * 60 * 1000;
const RECENT = 30 * DAY;
const REQUEST_LIVES = 14 * DAY;

/** No moment has this id. The host takes an empty list for records that couldn't be read, and then removes nothing. */
const NOBODY = '-';

/** Of what was handed to the host last; null when the relay must be looked at, whatever there is to publish. */
let _lastMediaSig: string | null = '';

export async function publishRecentMedia(now = Date.now()): Promise<void> {
  // The family's own computer looks after the rest; an archive only helps out with what a phone misses.
  const archiveOnly = !!_sync.relay.archiveOnly;
  const recent = archiveOnly ? [] : recentMedia(now);
  const entries = [...recent, ...requestedMedia(now, recent)];
  if (archiveOnly && !entries.length) return;
  const signature = entries.map(({ eventId }) => eventId).join(',');
  if (signature === _lastMediaSig) return;
  _lastMediaSig = signature;

  const keepIds = sharedMedia();
  if (!keepIds.length && state.events.length) keepIds.push(NOBODY);
  try {
    await sendOriginals(entries, archiveOnly, { keepIds });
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
  const kept = new Set([...sharedMedia(), ...requestedMedia(now, []).map(({ eventId }) => eventId)]);
  const isLeft = ({ eventId, origin, role }: MediaEntry) =>
    origin === 'desktop' &&
    role !== 'archive' &&
    // The host takes back nothing of these.
    !/^(t|lc|h)-|-(px|ov)$/.test(eventId) &&
    !kept.has(mediaBaseId(eventId));
  if (onRelay.some(isLeft)) mediaReachChanged();
}

/** The moments whose photo or clip the relay may keep, of whatever age. */
function sharedMedia(): string[] {
  return state.events.filter((moment) => hasMedia(moment) && isForFamily(moment)).map(({ id }) => id);
}

/** Clips first: a month full of photos must not use up the room of a pass before them. */
function recentMedia(now: number): PublishEntry[] {
  const recent = state.events.filter(
    (moment) => (Date.parse(moment.ts ?? '') || 0) >= now - RECENT && isForFamily(moment),
  );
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
    return (moment && !_folderIsLocalOnly(moment.folderId) && originalsOf(moment, ledger).original) || [];
  });
}

/** Here or elsewhere: what an archive machine or a phone added is only referred to until it has come home. */
function hasMedia({ photo, video, _photoRef, _videoRef }: Moment): boolean {
  return !!(photo || video || _photoRef || _videoRef);
}
