// The moments of many years take longer to read than the first screen to draw. It shows what the host has picked out of them;
// the rest is read right after it, in slices, and at once for whoever asks for it before.

import type { Moment } from '../../../shared/document';
import type { FirstMoments } from '../../../shared/first-moments';
import { membersIn } from '../../../shared/long-list';
import { notePlaces } from '../../../shared/ops-reducer/by-id';
import { wellFormedList } from '../../../shared/well-formed';
import { breathe } from '../breath';

/** Until then the first screen is on its way to the glass. */
const DRAWN = 100;

interface Unread extends FirstMoments {
  /** Reads on; false when nothing was left. */
  next(): boolean;
}

let moments: Moment[] = [];
let unread: Unread | null = null;

export function allMoments(): Moment[] {
  while (unread?.next());
  return moments;
}

export function setMoments(all: Moment[]): void {
  unread = null;
  moments = all;
}

/** What is known of a long timeline until all of it is read; null from then on. To look at only: the list has its own. */
export function firstMoments(): FirstMoments | null {
  return unread;
}

/** Settles once all are read. */
export async function momentsRead(): Promise<void> {
  if (!unread) return;
  await new Promise((drawn) => setTimeout(drawn, DRAWN));
  while (unread?.next()) await breathe();
}

export function setFirstMoments(first: FirstMoments, file: Uint8Array): void {
  const groups = membersIn(file, new TextDecoder());
  let read = 0;
  moments = [];
  unread = {
    ...first,
    newest: wellFormedList(first.newest, 'moment'),
    readyIfShown: wellFormedList(first.readyIfShown, 'moment'),
    next() {
      const { value } = groups.next();
      if (value) {
        for (const moment of wellFormedList(value as Moment[], 'moment')) moments.push(moment);
        notePlaces(moments);
        read += value.length;
        return true;
      }
      // Whoever asks gets all or nothing: a part of them would be saved as the whole.
      if (read !== first.total) throw new Error('The moments can’t be read to their end.');
      unread = null;
      return false;
    },
  };
}
