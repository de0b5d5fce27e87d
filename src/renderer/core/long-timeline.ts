// The moments of many years take longer to read than the first screen to draw. It shows what the host has picked out of them;
// the rest is read right after it, in slices, and at once for whoever asks for it before.

import type { Moment } from '../../shared/document';
import type { FirstMoments } from '../../shared/first-moments';
import { membersIn } from '../../shared/long-list';
import { wellFormed, wellFormedList } from '../../shared/well-formed';
import { breathe } from './breath';

/** Until then the first screen is on its way to the glass. */
const DRAWN = 100;

interface Unread extends Pick<FirstMoments, 'ready' | 'wordless'> {
  newest: readonly Moment[];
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

/** What is known of a long timeline until all of it is read, its newest moments in order; null from then on. */
export function firstMoments(): Omit<Unread, 'next'> | null {
  return unread;
}

/** Settles once all are read. */
export async function momentsRead(): Promise<void> {
  if (!unread) return;
  await new Promise((drawn) => setTimeout(drawn, DRAWN));
  while (unread?.next()) await breathe();
}

export function setFirstMoments({ newest, total, ready, wordless }: FirstMoments, file: Uint8Array): void {
  const known = new Map(newest.map(([at, moment]) => [at, wellFormed(moment)]));
  const groups = membersIn(file, new TextDecoder());
  let at = 0;
  moments = [];
  unread = {
    newest: [...known.values()],
    ready,
    wordless,
    next() {
      const { value } = groups.next();
      // What is on screen already stays the same object.
      const members = (value ?? []).map((member) => known.get(at++) ?? (member as Moment));
      for (const moment of wellFormedList(members)) moments.push(moment);
      if (value) return true;
      // Whoever asks gets all or nothing: a part of them would be saved as the whole.
      if (at !== total) throw new Error('The moments can’t be read to their end.');
      unread = null;
      return false;
    },
  };
}
