// What a date that an e-mail names says beside its day: how long it runs, how often it returns, whether the e-mail's weekday
// fits it, and whether it has passed.

import { getTodayStr, WEEKDAYS } from '../../shared/days';
import type { Proposal } from '../../shared/document';
import { toDate } from '../core/dates';

type Dated = Partial<Proposal>;

/** On its last day it isn't past, and a series never is. */
export function _isPastDateDesk(p: Dated | null | undefined, now = new Date()): boolean {
  if (!p?.date || p.recurring) return false;
  return (p.dateEnd || p.date) < getTodayStr(now);
}

/** " – Fri, 12 Feb" */
export function _rangeLabelDesk(p: Dated): string {
  const end = lastDay(p);
  return end && ` – ${end}`;
}

/** For the calendar, where the event stands on its first day. */
export function _rangeNoteDesk(p: Dated): string {
  const end = lastDay(p);
  return end && `Runs until ${end}`;
}

export function _mismatchNoteDesk({ weekdayMismatch, date }: Dated): string {
  const weekday = weekdayMismatch && date ? inWords(date, { weekday: 'long' }) : '';
  return (
    weekday &&
    `The email names a different weekday — ${weekday} is the date it gave. Check before you add it.`
  );
}

const EVERY = new Map([
  [2, '2nd '],
  [3, '3rd '],
  [4, '4th '],
]);

/** "every 2nd Tuesday & Thursday" */
export function _recurLabelDesk({ recurring, byWeekday, recEvery }: Dated): string {
  if (!recurring || !byWeekday?.length) return '';
  return `every ${EVERY.get(recEvery ?? 1) ?? ''}${byWeekday.map((day) => WEEKDAYS[day]).join(' & ')}`;
}

/** A parent may have moved the first day behind the last. */
function lastDay({ date = '', dateEnd }: Dated): string {
  if (!dateEnd || dateEnd <= date) return '';
  return inWords(dateEnd, { weekday: 'short', day: 'numeric', month: 'short' });
}

/** As this computer writes dates; blank for what is none. */
function inWords(day: string, form: Intl.DateTimeFormatOptions): string {
  const date = toDate(day);
  return Number.isNaN(date.getTime()) ? '' : date.toLocaleDateString(undefined, form);
}
