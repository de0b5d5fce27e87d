// Birthdays, worked out from the dates of birth whenever somebody looks: nothing of them is ever stored.

import { dayNumber, dayOfNumber, dayParts, getTodayStr } from '../../shared/days';
import type { DayText, Person } from '../../shared/document';
import { state } from '../core/state';

export interface NextBirthday {
  date: DayText;
  /** From today to it; 0 is today. */
  days: number;
  /** The age that it brings. */
  turning: number;
}

export interface UpcomingBirthday extends NextBirthday {
  kind: 'kid' | 'person';
  id: string;
  name: string;
  dob: DayText;
}

/** A birthday as the calendar draws it, with no stored record behind it. */
export interface BirthdayEntry {
  id: string;
  title: string;
  date: DayText;
  type: 'birthday';
  kidId: string | null;
  _isBirthday: true;
}

/** A contact's date of birth; blank when nobody knows it. Phones write only `birthday`. */
export function personDob(person: Person | null | undefined): string {
  return person?.dob || person?.birthday || '';
}

/** Today counts as the next one; null when the text is no date. A leap day's child has its birthday on 1 March. */
export function nextBirthday(dob: string | null | undefined, now = new Date()): NextBirthday | null {
  const [, born, month, date] = /^(\d{4})-(\d{2})-(\d{2})(?!\d)/.exec(dob ?? '')?.map(Number) ?? [];
  if (!born || !month || !date || month > 12 || !isDayOfMonth(born, month, date)) return null;
  const { year, month: thisMonth, date: thisDate } = dayParts(getTodayStr(now));
  const today = dayNumber(year, thisMonth, thisDate);
  const inYear = (each: number): number => dayNumber(each, month - 1, date);
  const on = inYear(year) < today ? year + 1 : year;
  return { date: dayOfNumber(inYear(on)), days: inYear(on) - today, turning: on - born };
}

/** The birthdays of the next days, soonest first. */
export function upcomingBirthdays(days = 60, now = new Date()): UpcomingBirthday[] {
  return everyBirthday(now)
    .filter((birthday) => birthday.days <= days)
    .toSorted((a, b) => a.days - b.days);
}

/** Everybody's next birthday, children first. */
export function birthdayCalendarEvents(now = new Date()): BirthdayEntry[] {
  return everyBirthday(now).map(({ kind, id, name, date, turning }) => ({
    id: `bday_${kind === 'kid' ? id : name}`,
    title: `🎂 ${name}'s birthday${turning > 0 ? ` (turns ${turning})` : ''}`,
    date,
    type: 'birthday',
    kidId: kind === 'kid' ? id : null,
    _isBirthday: true,
  }));
}

function everyBirthday(now: Date): UpcomingBirthday[] {
  const people = [
    ...state.family.map(({ id, name, dob }) => ({ kind: 'kid' as const, id, name, dob })),
    ...state.people.map((person) => ({
      kind: 'person' as const,
      id: person.id,
      name: person.name,
      dob: personDob(person),
    })),
  ];
  return people.flatMap(({ name = '', dob = '', ...person }) => {
    const next = nextBirthday(dob, now);
    return next ? [{ ...person, name, dob, ...next }] : [];
  });
}

function isDayOfMonth(year: number, month: number, date: number): boolean {
  return dayParts(dayOfNumber(dayNumber(year, month - 1, date))).date === date;
}
