// Which of the phones' media come home to this computer, and up to which time it can vouch for them.

import { isItemKey, mediaBaseId, type MediaEntry } from '../../../shared/media-objects';

export interface Known {
  /** What lies on this disk now. */
  held: ReadonlySet<string>;
  /** Letters items and health records. */
  own: ReadonlySet<string>;
  moments: ReadonlySet<string>;
  /** Moments whose files only another computer had. */
  lost: ReadonlySet<string>;
  deleted: ReadonlySet<string>;
  /** A co-parent's computer holds exactly the moments that the co-parent may see. */
  isCoParent: boolean;
}

export interface Selection {
  /** Everything that the family's phones published and nobody deleted: what the relay wants an answer about. */
  phone: MediaEntry[];
  /** Keys, the oldest first. */
  toFetch: string[];
}

export function selectMedia(items: readonly MediaEntry[], known: Known): Selection {
  const { held, own, moments, lost, deleted, isCoParent } = known;
  const living = items.filter(({ eventId }) => {
    return !eventId.startsWith('t-') && !deleted.has(mediaBaseId(eventId));
  });

  function mayComeHome(key: string): boolean {
    const id = mediaBaseId(key);
    return isItemKey(key) ? own.has(id) : !isCoParent || moments.has(id);
  }

  const phone = living.filter(({ origin }) => origin === 'phone');
  const wanted = withoutSpares(phone, held).filter(mayComeHome);
  // Of these too the moment only refers to its photo. No phone sent them, so this computer needn't vouch for them.
  const added = living.filter(
    ({ eventId, origin, role }) =>
      (origin === 'import' ||
        (origin === 'desktop' && (role === 'archive' || lost.has(mediaBaseId(eventId))))) &&
      !/-ov(-px)?$/.test(eventId) &&
      moments.has(mediaBaseId(eventId)),
  );
  const keys = new Set([...wanted, ...withoutSpares(added, held)]);
  return { phone, toFetch: [...keys].filter((key) => !held.has(key)) };
}

/** A preview is only wanted where it is all there is. */
function withoutSpares(entries: readonly MediaEntry[], held: ReadonlySet<string>): string[] {
  const keys = entries.map(({ eventId }) => eventId);
  const listed = new Set(keys);
  return keys.filter((key) => {
    const original = originalOf(key);
    return original === key || !(listed.has(original) || held.has(original));
  });
}

/**
 * Milliseconds up to which everything that the phones published is here; 0 when this computer vouches for nothing. Never
 * later than the newest object of the listing: what a phone sends right now isn't listed yet.
 */
export function _drainWatermark(phone: readonly MediaEntry[], home: ReadonlySet<string>): number {
  let newest = 0;
  let missing = Infinity;
  for (const { eventId, createdAt } of phone) {
    const at = typeof createdAt === 'number' ? createdAt : 0;
    if (home.has(eventId) || home.has(originalOf(eventId))) newest = Math.max(newest, at);
    else missing = Math.min(missing, at);
  }
  return Math.max(0, Math.min(newest, missing - 1));
}

/** The key itself unless it is that of a preview. */
export function originalOf(key: string): string {
  return key.replace(/-px$/, '');
}
