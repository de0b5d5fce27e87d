// The photos and clips of the last weeks, which the phones open most, and the older ones that a phone asked for. What the
// relay holds of moments that were deleted, or that stay on this computer now, it lets go on the same occasion.

import type { PublishEntry, Withdrawn } from '../../../shared/bridge/relay-media';
import type { Moment } from '../../../shared/document';
import { mediaKey, type MediaEntry } from '../../../shared/media-objects';
import { saveConfig, state } from '../../core/state';
import { _drainLedger } from '../../moments/drain-ledger';
import { momentById } from '../../moments/store';
import { heldMoment, pickMoments } from '../../sharing/about';
import { isAuthor } from '../../sharing/author';
import { goneIds } from '../../sharing/gone';
import { mayLeave } from '../../sharing/push-set';
import { keepsArchive } from '../../sharing/stays-here';
import { capturedAt, newestFirst } from '../snapshot/moments';
import { isForFamily, isKeptBack, originalsOf, sendOriginals } from './originals';

const DAY = 24 * 60 * 60 * 1000;
const RECENT = 30 * DAY;
const REQUEST_LIVES = 14 * DAY;

/** Of what was handed to the host last; null when the relay must be looked at, whatever there is to do. */
let _lastMediaSig: string | null = '';

export async function publishRecentMedia(now = Date.now()): Promise<void> {
  // The family's own computer looks after the rest; an archive only helps out with what a phone misses.
  const isArchive = keepsArchive();
  const found = isArchive ? [] : await recentMedia(now);
  const withdrawn = isAuthor() ? await withdrawnMedia() : [];
  // A parent may have hidden one of them just now.
  const hidden = new Set(withdrawn.map(({ eventId }) => eventId));
  const recent = found.filter(({ eventId }) => !hidden.has(eventId));
  const entries = [...recent, ...requestedMedia(now, recent)];
  if (isArchive && !entries.length) return;
  const signature = [...entries, ...withdrawn].map(({ eventId }) => eventId).join(',');
  if (signature === _lastMediaSig) return;
  _lastMediaSig = signature;
  try {
    await sendOriginals(entries, isArchive, { withdrawn });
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
export async function noteLeftovers(onRelay: readonly MediaEntry[], now = Date.now()): Promise<void> {
  if (!isAuthor()) return;
  const withdrawn = new Set((await withdrawnMedia()).map(({ eventId }) => eventId));
  for (const { eventId } of requestedMedia(now, [])) withdrawn.delete(eventId);
  const isLeft = ({ eventId, origin, role }: MediaEntry) =>
    // The host takes back nothing of the others.
    origin === 'desktop' && role !== 'archive' && !eventId.startsWith('h-') && withdrawn.has(eventId);
  if (onRelay.some(isLeft)) mediaReachChanged();
}

/** Each by its name: of moments that were seen deleted, and of those that are kept back now and whose files are here. */
async function withdrawnMedia(): Promise<Withdrawn[]> {
  const found = await pickMoments(isKeptBack);
  const ledger = _drainLedger();
  // A parent may have shown one of them again just now.
  const keptBack = found.filter(isKeptBack).flatMap((moment) => {
    const { original, edit } = originalsOf(moment, ledger);
    return [original, edit].flatMap((entry) => (entry ? { eventId: entry.eventId, path: entry.path } : []));
  });
  // A card comes back with its moment.
  const cards = state.lettersCards?.items ?? {};
  const gone = [...goneIds()].filter((id) => !heldMoment(id) && !Object.hasOwn(cards, id));
  return [...gone.flatMap((id) => [{ eventId: id }, { eventId: mediaKey.edited(id) }]), ...keptBack];
}

/** Clips first: a month full of photos must not use up the room of a pass before them. */
async function recentMedia(now: number): Promise<PublishEntry[]> {
  const isRecent = (moment: Moment) => capturedAt(moment) >= now - RECENT && isForFamily(moment);
  const recent = await newestFirst(await pickMoments(isRecent));
  const ledger = _drainLedger();
  const entries = recent.flatMap((moment) => originalsOf(moment, ledger).original ?? []);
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
