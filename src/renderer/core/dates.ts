// The words for dates and times, in their Australian forms and from tables of our own, so that every engine writes
// the same. Counting with calendar days is in shared/days.

import { _ymdLocal, getTodayStr, MONTHS, WEEKDAYS } from '../../shared/days';

export interface DateForm {
  weekday?: 'short' | 'long';
  day?: 'numeric';
  month?: 'short' | 'long';
  year?: 'numeric' | '2-digit';
}

/** `YYYY-MM-DD` is that local day; any other text and a number are points in time. */
export type DateLike = Date | string | number;

/** writeDate('2026-01-13', { weekday: 'short', day: 'numeric', month: 'short' }) is "Tue, 13 Jan". */
export function writeDate(value: DateLike, form: DateForm): string {
  const date = toDate(value);
  if (Number.isNaN(date.getTime())) return '';
  const rest: string[] = [];
  if (form.day) rest.push(String(date.getDate()));
  if (form.month) rest.push(shortened(MONTHS[date.getMonth()], form.month));
  if (form.year) rest.push(String(date.getFullYear()).slice(form.year === 'numeric' ? 0 : -2));
  if (!form.weekday) return rest.join(' ');
  const weekday = shortened(WEEKDAYS[date.getDay()], form.weekday);
  return rest.length ? `${weekday}${form.month ? ',' : ''} ${rest.join(' ')}` : weekday;
}

/** "7:42 am" */
export function writeTime(value: DateLike): string {
  const date = toDate(value);
  if (Number.isNaN(date.getTime())) return '';
  const hours = date.getHours();
  return `${hours % 12 || 12}:${String(date.getMinutes()).padStart(2, '0')} ${hours < 12 ? 'am' : 'pm'}`;
}

/** "12 Jan 2027, 8:00 am" */
export function dateAndTime(value: DateLike): string {
  return `${writeDate(value, { day: 'numeric', month: 'short', year: 'numeric' })}, ${writeTime(value)}`;
}

/** The day in words, "Tue, 13 Jan 2026"; a text that is no date comes back as it is. */
export function _niceDate(day: string | null | undefined): string {
  if (!day) return '';
  const date = /^\d{4}-\d{2}-\d{2}/.test(day) ? day.slice(0, 10) : day;
  return writeDate(date, { weekday: 'short', day: 'numeric', month: 'short', year: 'numeric' }) || day;
}

/** When something happened: "today 7:42 am", "yesterday 6:10 pm", "28 Dec 4:03 pm", "28 Dec 2024 4:03 pm". */
export function fmtWhen(time: DateLike, now = new Date()): string {
  const date = toDate(time);
  if (Number.isNaN(date.getTime())) return '';
  const yesterday = new Date(now.getFullYear(), now.getMonth(), now.getDate() - 1, 12);
  const day = _ymdLocal(date);
  if (day === getTodayStr(now)) return `today ${writeTime(date)}`;
  if (day === _ymdLocal(yesterday)) return `yesterday ${writeTime(date)}`;
  const year = date.getFullYear() === now.getFullYear() ? undefined : 'numeric';
  return `${writeDate(date, { day: 'numeric', month: 'short', ...(year && { year }) })} ${writeTime(date)}`;
}

/** A child's age in words: "5 months old", "2y 11m old", "3 years old"; nothing before the birth. */
export function ageOf(dob: string | null | undefined, now = new Date()): string {
  if (!dob) return '';
  const born = toDate(dob);
  if (Number.isNaN(born.getTime())) return '';
  const months =
    (now.getFullYear() - born.getFullYear()) * 12 +
    (now.getMonth() - born.getMonth()) -
    (now.getDate() < born.getDate() ? 1 : 0);
  if (months < 0) return '';
  const years = Math.floor(months / 12);
  if (years < 1) return `${months} ${months === 1 ? 'month' : 'months'} old`;
  return years < 3 ? `${years}y ${months % 12}m old` : `${years} years old`;
}

/** The point in time; for a `YYYY-MM-DD` day its local noon. */
export function toDate(value: DateLike): Date {
  const day = typeof value === 'string' ? /^(\d{4})-(\d{2})-(\d{2})$/.exec(value) : null;
  if (!day) return new Date(value);
  const [year, month, date] = day.slice(1).map(Number) as [number, number, number];
  const noon = new Date(2000, 0, 1, 12);
  noon.setFullYear(year, month - 1, date);
  return noon.getDate() === date && noon.getMonth() === month - 1 ? noon : new Date(NaN);
}

function shortened(name = '', length: 'short' | 'long'): string {
  // June and July are short already.
  if (length === 'long' || name.length === 4) return name;
  return name === 'September' ? 'Sept' : name.slice(0, 3);
}

const times = new Map<string, number>();

/** The time that a record names, or 0. Thousands are sorted by it again and again, so each text is read once. */
export function timeOf(text = ''): number {
  let time = times.get(text);
  if (time === undefined) times.set(text, (time = Date.parse(text) || 0));
  return time;
}
