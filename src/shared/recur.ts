// Which days a calendar event falls on. The one place that knows what a cadence means: the calendar, the reader of
// calendar files and the phones all count with these rules. Days in, days out: no clock, no time zone, no store.
import { dayNumber, dayOfNumber, dayParts, dayText, numberOfDay, weekdayOf, _ymdLocal } from './days';
import type { Recurrence } from './document/calendar';
import type { DayText } from './document/common';

export type Cadence =
  | 'daily'
  | 'weekly'
  | 'every-other-week'
  | 'monthly'
  | 'yearly'
  | 'weekdays'
  | 'monthly-weekday'
  | 'monthly-weekday-last';

/** Every accepted name of a cadence; older versions, importers and other devices write the aliases. */
export const ALIASES: ReadonlyMap<string, Cadence> = new Map([
  ['daily', 'daily'],
  ['weekly', 'weekly'],
  ['every-week', 'weekly'],
  ['every-other-week', 'every-other-week'],
  ['fortnightly', 'every-other-week'],
  ['biweekly', 'every-other-week'],
  ['monthly', 'monthly'],
  ['yearly', 'yearly'],
  ['annually', 'yearly'],
  ['weekdays', 'weekdays'],
  ['monthly-weekday', 'monthly-weekday'],
  ['monthly-weekday-last', 'monthly-weekday-last'],
]);

/** The cadences that step by a fixed number of days. Months and years have none: they would drift off the day. */
export const DAY_PERIOD: Partial<Record<Cadence, number>> = { daily: 1, weekly: 7, 'every-other-week': 14 };

/** The most days one call returns; only a window of years over a daily event gets there. */
export const MAX_OCCURRENCES = 800;

/**
 * The days from `start` to `end`, both included, on which an event falls, ascending. A one-off gives its own day. A
 * moment as bound counts by its local day. Cadences that nobody knows give the first day alone and are named in
 * `collect`.
 */
export function occurrencesInRange(
  event: Recurrence,
  start: DayText | Date,
  end: DayText | Date,
  { collect }: { collect?: string[] } = {},
): DayText[] {
  const first = toYmd(event.date);
  const from = toYmd(start);
  const to = toYmd(end);
  if (!first || !from || !to || from > to) return [];
  const firstAlone = first >= from && first <= to ? [first] : [];

  const cadence = canonRecur(event.recurring);
  if (!cadence) {
    if (event.recurring) collect?.push(String(event.recurring));
    return firstAlone;
  }
  const until = toYmd(event.recUntil);
  const last = until && until < to ? until : to;
  if (last < from || !isReadable(from) || !isReadable(to)) return [];
  if (!isReadable(first)) return firstAlone;

  const skipped = new Set(Array.isArray(event.recSkip) ? event.recSkip.map(toYmd) : []);
  const days =
    cadence === 'weekdays' ? chosenWeekdays(event, first, from, last) : counted(cadence, first, from, last);
  const found: DayText[] = [];
  for (const day of days) {
    if (day >= from && !skipped.has(day)) found.push(day);
    if (found.length === MAX_OCCURRENCES) break;
  }
  return found;
}

/** Occurrence `n` of a series, the first day being 0. `weekdays` is a choice of days, not a counted series: null. */
export function nthOccurrence(baseYmd: DayText, rec: string, n: number): DayText | null {
  const cadence = canonRecur(rec);
  const first = toYmd(baseYmd);
  if (!cadence || !first || !isReadable(first) || !Number.isInteger(n) || n < 0) return null;
  return countedDay(cadence, dayParts(first), n);
}

/** The one name of a cadence, or null for none and for one that nobody knows. */
export function canonRecur(rec: string | null | undefined): Cadence | null {
  return (typeof rec === 'string' && ALIASES.get(rec.trim().toLowerCase())) || null;
}

/** The length of a month (0 January to 11 December). */
export function daysInMonth(year: number, month: number): number {
  if (month !== 1) return month === 3 || month === 5 || month === 8 || month === 10 ? 30 : 31;
  return year % 4 === 0 && (year % 100 !== 0 || year % 400 === 0) ? 29 : 28;
}

/** A day text as it is, a moment as its local day, anything else as null. */
export function toYmd(value: unknown): DayText | null {
  if (typeof value === 'string') return /^\d{4}-\d{2}-\d{2}$/.test(value) ? value : null;
  return value instanceof Date && !Number.isNaN(value.getTime()) ? toYmd(_ymdLocal(value)) : null;
}

function isReadable(day: DayText): boolean {
  const { month, date } = dayParts(day);
  return month >= 0 && month <= 11 && date >= 1 && date <= 31;
}

/** The chosen weekdays of every Nth week, walked day by day through the window. The first day's own week is week 0. */
function* chosenWeekdays(
  event: Recurrence,
  first: DayText,
  from: DayText,
  last: DayText,
): Generator<DayText> {
  const chosen = weekdaysOf(event.byWeekday);
  if (chosen.size === 0) {
    if (first <= last) yield first;
    return;
  }
  const every = Math.max(1, Math.floor(Number(event.recEvery)) || 1);
  const firstNumber = numberOfDay(first);
  const firstSunday = firstNumber - weekdayOf(firstNumber);
  const lastNumber = numberOfDay(last);
  for (let number = Math.max(numberOfDay(from), firstNumber); number <= lastNumber; number++) {
    if (!chosen.has(weekdayOf(number)) || Math.floor((number - firstSunday) / 7) % every !== 0) continue;
    const day = dayOfNumber(number);
    if (day > last) return;
    yield day;
  }
}

/** 0 to 6; what an older record holds beside them (blanks, null, texts) chooses nothing. */
function weekdaysOf(byWeekday: unknown): Set<number> {
  const entries: unknown[] = Array.isArray(byWeekday) ? byWeekday : [];
  const numbers = entries.map((entry) => (typeof entry === 'string' && entry.trim() ? Number(entry) : entry));
  return new Set(
    numbers.filter((entry): entry is number => typeof entry === 'number' && entry >= 0 && entry <= 6),
  );
}

/** A counted series, sought straight to the window: one that began ten years ago costs no more than a new one. */
function* counted(cadence: Cadence, first: DayText, from: DayText, last: DayText): Generator<DayText> {
  const base = dayParts(first);
  let n = Math.max(0, estimate(cadence, first, from) - 2);
  for (let step = 0; step < 8; step++) {
    const day = countedDay(cadence, base, n);
    if (!day || day >= from) break;
    n++;
  }
  for (const end = n + MAX_OCCURRENCES + 8; n < end; n++) {
    const day = countedDay(cadence, base, n);
    if (!day || day > last) return;
    yield day;
  }
}

/** About which occurrence is the first in the window. */
function estimate(cadence: Cadence, first: DayText, from: DayText): number {
  const period = DAY_PERIOD[cadence];
  if (period) return Math.ceil((numberOfDay(from) - numberOfDay(first)) / period);
  const [base, start] = [dayParts(first), dayParts(from)];
  const years = start.year - base.year;
  return cadence === 'yearly' ? years : years * 12 + start.month - base.month;
}

/**
 * Occurrence `n`, always counted from the first day and never from the one before: a short month that moves the 31st to
 * its end doesn't drag the following months with it.
 */
function countedDay(cadence: Cadence, base: ReturnType<typeof dayParts>, n: number): DayText | null {
  const period = DAY_PERIOD[cadence];
  if (period) return inFourDigitYears(dayOfNumber(dayNumber(base.year, base.month, base.date) + period * n));
  if (cadence === 'weekdays') return null;

  const months = cadence === 'yearly' ? base.month + 12 * n : base.month + n;
  const year = base.year + Math.floor(months / 12);
  const month = months % 12;
  const length = daysInMonth(year, month);
  if (cadence === 'monthly' || cadence === 'yearly') {
    return inFourDigitYears(dayText(year, month, Math.min(base.date, length)));
  }
  const weekday = weekdayOf(dayNumber(base.year, base.month, base.date));
  const firstOfWeekday = 1 + ((weekday - weekdayOf(dayNumber(year, month, 1)) + 7) % 7);
  // Not every month has a fifth Thursday: a series that begins on one counts as the fourth.
  const weeks =
    cadence === 'monthly-weekday'
      ? Math.min(4, Math.ceil(base.date / 7)) - 1
      : Math.floor((length - firstOfWeekday) / 7);
  return inFourDigitYears(dayText(year, month, firstOfWeekday + 7 * weeks));
}

/** Days are compared as texts, which holds up to the year 9999: a series ends there. */
function inFourDigitYears(day: DayText): DayText | null {
  return day.length === 10 ? day : null;
}
