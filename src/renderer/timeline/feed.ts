// Which moments the timeline lists and in which order. A family may have tens of thousands: what was sorted stays
// sorted between two draws, and only as many are looked at as get a card.

import type { Moment } from '../../shared/document';
import { duringMonth, enteredAt } from '../../shared/first-moments';
import { _folderOnlyHomeless } from '../moments/moment';
import { isNewsletterReady } from '../moments/readiness';

/** More newcomers than this are sorted together with the rest. */
const FEW = 50;

let stored: Moment[] = [];
let sorted: Moment[] = [];
/** Those that happened in one month; none until somebody asks. */
let ofMonth: { month: string; has: (moment: Moment) => boolean; moments: Moment[] } | null = null;

/** All moments, newest added first: a flashback that was added today leads, whenever it happened. */
export function newestFirst(events: readonly Moment[]): readonly Moment[] {
  const known = stored.length;
  const grewOnly = stored.every((moment, i) => moment === events[i]);
  if (!grewOnly || events.length > known + FEW) {
    const dated = events.map((moment) => ({ moment, at: enteredAt(moment) }));
    sorted = dated.toSorted((a, b) => b.at - a.at).map(({ moment }) => moment);
    stored = [...events];
    ofMonth = null;
    return sorted;
  }
  const newcomers = events.slice(known);
  ofMonth?.moments.push(...newcomers.filter(ofMonth.has));
  for (const moment of newcomers) {
    sorted.splice(placeFor(enteredAt(moment)), 0, moment);
    stored.push(moment);
  }
  return sorted;
}

/** Up to `count` of the timeline's moments from a place in that order on, towards older ones or back to newer ones. */
export function listed(
  order: readonly Moment[],
  {
    from = 0,
    count,
    kidId = 'all',
    back = false,
  }: { from?: number; count: number; kidId?: string; back?: boolean },
): Moment[] {
  const found: Moment[] = [];
  for (let i = from; found.length < count && order[i]; i += back ? -1 : 1)
    if (isListed(order[i]!, kidId)) found.push(order[i]!);
  return back ? found.reverse() : found;
}

/** How many moments of the current month could go into a newsletter. */
export function readyThisMonth(events: readonly Moment[], now = new Date()): number {
  const month = `${now.getFullYear()} ${now.getMonth()}`;
  newestFirst(events);
  if (ofMonth?.month !== month) {
    const has = duringMonth(now);
    ofMonth = { month, has, moments: events.filter(has) };
  }
  return ofMonth.moments.filter(isNewsletterReady).length;
}

/** `kidId`: a child's id, or `all`. */
function isListed(moment: Moment, kidId: string): boolean {
  if (moment.type === 'health-record' || isInGallery(moment)) return false;
  if (kidId !== 'all' && moment.kidId !== kidId) return false;
  return !moment.folderOnly || _folderOnlyHomeless(moment);
}

/** A drawing of words alone is on no other screen. */
function isInGallery({ type, dest, photo }: Moment): boolean {
  return type === 'drawing' && dest !== 'timeline' && !!photo;
}

/** Behind everything that came in no earlier. */
function placeFor(time: number): number {
  let from = 0;
  let to = sorted.length;
  while (from < to) {
    const middle = (from + to) >> 1;
    if (enteredAt(sorted[middle]!) >= time) from = middle + 1;
    else to = middle;
  }
  return from;
}
