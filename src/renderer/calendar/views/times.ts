// Counting with the minutes of a day.

import type { TimeText } from '../../../shared/document';

const DAY = 24 * 60;

/** Minutes since midnight. What another device wrote without sense still counts as some time of the day. */
export function _toMin(time: TimeText): number {
  const [hours = 0, minutes = 0] = time.split(':').map((part) => Number.parseInt(part, 10) || 0);
  return Math.min(DAY, Math.max(0, hours * 60 + minutes));
}

/** The time `minutes` later, never past midnight. */
export function _addMin(time: TimeText, minutes: number): TimeText {
  const at = Math.min(DAY - 1, Math.max(0, _toMin(time) + minutes));
  return `${twoDigits(Math.floor(at / 60))}:${twoDigits(at % 60)}`;
}

/** 9 as `09:00` */
export function wholeHour(hour: number): TimeText {
  return `${twoDigits(hour)}:00`;
}

function twoDigits(number: number): string {
  return String(number).padStart(2, '0');
}
