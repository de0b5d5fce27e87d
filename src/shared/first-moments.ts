// What the first screen shows of a family's moments. From a timeline of many years it is picked out before the page has read
// all of it.

import type { Moment } from './document';
import { isNewsletterReady, isOfHealth, isWordless } from './moment-words';
import { asTime, isRecord } from './ops-reducer/foreign';

/** Far more than the first cards, for those that live in a folder or are another child's. */
const NEWEST = 150;
const DAY = 86_400_000;

export interface FirstMoments {
  /** How many members the list has. */
  total: number;
  /** In the timeline's order. */
  newest: Moment[];
  /** How many of this month are ready for the newsletter. */
  ready: number;
  /** More that are, unless the family keeps them private or on this computer: the page knows. */
  readyIfShown: Moment[];
  /** How many photos nobody has said anything about. */
  wordless: number;
}

/** When a moment came into the family's archive, which is where the timeline shows it. */
export function enteredAt({ addedAt, ts }: Pick<Moment, 'addedAt' | 'ts'>): number {
  return asTime(addedAt) || Date.parse(ts ?? '') || 0;
}

/** Tells whether a moment happened in the month of `now`, as this computer's clock has it. */
export function duringMonth(now: Date): (moment: Pick<Moment, 'ts'>) => boolean {
  const from = new Date(now.getFullYear(), now.getMonth(), 1).getTime();
  const to = new Date(now.getFullYear(), now.getMonth() + 1, 1).getTime();
  // Written in another time zone, a moment of this month is at most a day outside of it.
  const earliest = new Date(from - DAY).toISOString();
  const latest = new Date(to + DAY).toISOString();
  return ({ ts }) => {
    if (!ts || ts < earliest || ts > latest) return false;
    const time = Date.parse(ts);
    return time >= from && time < to;
  };
}

export interface Picker {
  /** To be shown all members of the list in turn. */
  readonly look: (members: readonly unknown[]) => void;
  readonly picked: () => FirstMoments;
}

export function pickFirst(now: Date): Picker {
  const isOfMonth = duringMonth(now);
  const readyIfShown: Moment[] = [];
  let newest: [time: number, moment: Moment][] = [];
  let [total, ready, wordless] = [0, 0, 0];
  const sift = (): void => {
    newest = newest.toSorted(([one], [other]) => other - one).slice(0, NEWEST);
  };
  return {
    look(members) {
      total += members.length;
      for (const member of members as readonly Moment[]) {
        if (!isRecord(member)) continue;
        newest.push([enteredAt(member), member]);
        if (isOfMonth(member) && isNewsletterReady(member)) {
          if (member.folderId || isOfHealth(member)) readyIfShown.push(member);
          else ready++;
        }
        if (isWordless(member)) wordless++;
      }
      if (newest.length > NEWEST * 10) sift();
    },
    picked() {
      sift();
      return { total, newest: newest.map(([, moment]) => moment), ready, readyIfShown, wordless };
    },
  };
}
