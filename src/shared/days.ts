// Calendar days as texts and the words people read them in. A calendar day is a local day: it is never taken from the
// first ten characters of a UTC time, which east of Greenwich name the day before for half the morning.
import type { DayText, TimeText } from './document/common';

export const WEEKDAYS = [
  'Sunday',
  'Monday',
  'Tuesday',
  'Wednesday',
  'Thursday',
  'Friday',
  'Saturday',
] as const;

// prettier-ignore
export const MONTHS = [
  'January', 'February', 'March', 'April', 'May', 'June',
  'July', 'August', 'September', 'October', 'November', 'December',
] as const;

/** The local day of a moment, read at noon so that no change of the clocks can move it to a neighbour. */
export function _ymdLocal(moment: Date): DayText {
  const noon = new Date(moment);
  noon.setHours(12, 0, 0, 0);
  return dayText(noon.getFullYear(), noon.getMonth(), noon.getDate());
}

/** Local midnight of the Sunday on or before a moment. */
export function _calStartOfWeek(moment: Date): Date {
  return new Date(moment.getFullYear(), moment.getMonth(), moment.getDate() - moment.getDay());
}

/** The day `days` later, or earlier when negative. */
export function _calAddDaysStr(day: DayText, days: number): DayText {
  return dayOfNumber(numberOfDay(day) + days);
}

/** `14:30` as `2:30pm`, `09:00` as `9am`, nothing as nothing. */
export function _to12(time: TimeText | null | undefined): string {
  if (!time) return '';
  const [hour = 0, minute = 0] = time.split(':').map((part) => Number.parseInt(part, 10) || 0);
  const minutes = minute ? `:${String(minute).padStart(2, '0')}` : '';
  return `${hour % 12 || 12}${minutes}${hour < 12 ? 'am' : 'pm'}`;
}

export function getTodayStr(now: Date = new Date()): DayText {
  return _ymdLocal(now);
}

/** `2026-06-19` as `Friday, 19 June`; a text that is no day comes back as it is. */
export function fmtDate(day: DayText): string {
  const { month, date } = dayParts(day);
  if (!MONTHS[month] || !date) return day;
  return `${WEEKDAYS[weekdayOf(numberOfDay(day))]}, ${date} ${MONTHS[month]}`;
}

/** How soon a birthday is, or null when it is so far off that its date says more. */
export function birthdayLabel(days: number): string | null {
  if (days === 0) return 'today 🎂';
  if (days === 1) return 'tomorrow';
  return days > 1 && days <= 14 ? `in ${days} days` : null;
}

/** Year, month (0 to 11) and date as a text. */
export function dayText(year: number, month: number, date: number): DayText {
  return `${String(year).padStart(4, '0')}${month < 9 ? '-0' : '-'}${month + 1}${date < 10 ? '-0' : '-'}${date}`;
}

/** A day text's year, month (0 to 11) and date as written. */
export function dayParts(day: DayText): { year: number; month: number; date: number } {
  return {
    year: Number(day.slice(0, 4)),
    month: Number(day.slice(5, 7)) - 1,
    date: Number(day.slice(8, 10)),
  };
}

/**
 * Days since 1970-01-01. Plain integers know no time zone and no change of the clocks. A month or date past its end runs
 * on into the next.
 */
export function dayNumber(year: number, month: number, date: number): number {
  // Counted in years that begin in March, so that the leap day comes last.
  const months = year * 12 + month - 2;
  const marchYear = Math.floor(months / 12);
  const daysBefore = Math.floor((153 * (months - marchYear * 12) + 2) / 5);
  const leapDays = Math.floor(marchYear / 4) - Math.floor(marchYear / 100) + Math.floor(marchYear / 400);
  return marchYear * 365 + leapDays + daysBefore + date - 1 - 719_468;
}

export function numberOfDay(day: DayText): number {
  const { year, month, date } = dayParts(day);
  return dayNumber(year, month, date);
}

export function dayOfNumber(number: number): DayText {
  const days = number + 719_468;
  const era = Math.floor(days / 146_097);
  const dayOfEra = days - era * 146_097;
  const yearOfEra = Math.floor(
    (dayOfEra -
      Math.floor(dayOfEra / 1460) +
      Math.floor(dayOfEra / 36_524) -
      Math.floor(dayOfEra / 146_096)) /
      365,
  );
  const dayOfYear = dayOfEra - (yearOfEra * 365 + Math.floor(yearOfEra / 4) - Math.floor(yearOfEra / 100));
  const marchMonth = Math.floor((5 * dayOfYear + 2) / 153);
  const date = dayOfYear - Math.floor((153 * marchMonth + 2) / 5) + 1;
  const month = (marchMonth + 2) % 12;
  return dayText(era * 400 + yearOfEra + (month < 2 ? 1 : 0), month, date);
}

/** 0 (Sunday) to 6; day 0 was a Thursday. */
export function weekdayOf(number: number): number {
  return (((number + 4) % 7) + 7) % 7;
}
