// What the calendar shows: which view, and around which moment. It lasts until the page ends; every start of the app
// begins with the days from today on.

import { _calAddDaysStr, _ymdLocal, getTodayStr } from '../../../shared/days';
import type { DayText } from '../../../shared/document';
import { $ } from '../../core/basics';
import { toDate } from '../../core/dates';
import { expandCalEvents, type Occurrence } from '../occurrences';
import { _calWhoVisible } from '../owners';

export type CalView = 'month' | 'week' | 'day' | 'agenda';

export let _calView: CalView = 'day';
export let _calCursor = new Date();
/** The day on which the next drawing opens the day feed anew. */
export let _calDayAnchor: DayText | null = null;

export function chooseView(view: CalView): void {
  _calView = view;
  if (view === 'day') _calDayAnchor = cursorDay();
}

export function moveCursor(to: Date): void {
  _calCursor = to;
}

/** The day that was today when this was asked last. */
let today = getTodayStr();

/** Who left the calendar on today finds today there the next morning too. */
export function followToday(): void {
  const before = today;
  today = getTodayStr();
  if (today === before || cursorDay() !== before) return;
  moveCursor(new Date());
  chooseView(_calView);
}

export function takeDayAnchor(): DayText | null {
  const anchor = _calDayAnchor;
  _calDayAnchor = null;
  return anchor;
}

export function cursorDay(): DayText {
  return _ymdLocal(_calCursor);
}

/** Local midnight of a day; an invalid date for a text that is no day. */
export function midnightOf(day: DayText): Date {
  return new Date(toDate(day).setHours(0, 0, 0, 0));
}

export function daysFrom(first: DayText, count: number): DayText[] {
  return Array.from({ length: count }, (_, i) => _calAddDaysStr(first, i));
}

/** What the owner filter lets through, by day, from one day to another. */
export function shownByDay(first: DayText, last: DayText): Map<DayText, Occurrence[]> {
  const byDay = new Map<DayText, Occurrence[]>();
  const end = new Date(midnightOf(last).setHours(23, 59, 59));
  for (const occurrence of expandCalEvents(midnightOf(first), end, _calWhoVisible)) {
    const ofDay = byDay.get(occurrence.date);
    if (ofDay) ofDay.push(occurrence);
    else byDay.set(occurrence.date, [occurrence]);
  }
  return byDay;
}

/** Says what the view shows. */
export function _periodLabel(text: string): void {
  const label = $('calPeriodLabel');
  if (label && label.textContent !== text) label.textContent = text;
}

/** Sets the date field to the cursor's day, without disturbing somebody who is typing that day. */
export function paintDatePicker(): void {
  const field = $<HTMLInputElement>('calendarDatePicker');
  if (field && field.value !== cursorDay()) field.value = cursorDay();
}
