// Keeps the phones' snapshot below what the relay stores: when it grows too large, copies of pictures go that the family
// has elsewhere, those that are missed least first.

import { state } from '../../core/state';
import { bytesOf, picturesToShed, type Pictured } from './pictures';

/** The largest document that the relay stores. */
export const SNAP_CIPHER_CAP = 30 * 1024 * 1024;
/** How much sealing adds to it. */
export const SNAP_B64_FACTOR = 1.38;
/** In bytes; leaves 15 % to spare. */
export const SNAP_PLAIN_CAP = Math.floor((SNAP_CIPHER_CAP * 0.85) / SNAP_B64_FACTOR);

interface Page {
  html?: string;
}

interface Sheddable extends Pictured {
  /** One of `newsletters`, and so without its page once that has gone. */
  newsletter: Page | null;
  newsletters: Page[];
  lists: Pictured['lists'] & { letters: { items: { photo: string }[] } };
  health: { thumb: string }[];
}

/** Sheds from the document itself, as much as it takes, and answers it. */
export function _snapFit<Snapshot extends Sheddable>(
  snapshot: Snapshot,
  size = _snapBytes(snapshot),
): Snapshot {
  if (size <= SNAP_PLAIN_CAP) return snapshot;
  const counts: { [what: string]: number } = {};
  const shed = <Holder>(what: string, holders: readonly Holder[], take: (holder: Holder) => string): void => {
    for (const holder of holders) {
      if (size <= SNAP_PLAIN_CAP) return;
      const length = bytesOf(take(holder));
      if (!length) continue;
      size -= length;
      counts[what] = (counts[what] ?? 0) + 1;
    }
  };
  shed('newsletter html', snapshot.newsletters.toReversed(), (issue) => {
    const { html = '' } = issue;
    delete issue.html;
    return html;
  });
  shed('letter photo', snapshot.lists.letters.items, (item) => {
    const { photo } = item;
    item.photo = '';
    return photo;
  });
  shed('health thumb', snapshot.health, (record) => {
    const { thumb } = record;
    record.thumb = '';
    return thumb;
  });
  shed('picture', picturesToShed(snapshot), (takeOut) => takeOut());
  console.warn(`[snapshot] over budget — shed ${JSON.stringify(counts)} → ${inKB(size)}`);
  state.config._snapShed = { at: Date.now(), counts, bytes: size };
  return snapshot;
}

export function _snapBytes(snapshot: object): number {
  try {
    return bytesOf(JSON.stringify(snapshot));
  } catch {
    return Infinity;
  }
}

function inKB(size: number): string {
  return `${Math.round(size / 1024)}KB`;
}
