// Dates and times of a calendar file, told on the clock of the computer that reads it. A calendar event carries a plain
// local day and time, so every zone is resolved here, once.
import { dayNumber, dayOfNumber, dayParts, dayText, numberOfDay } from '../days';
import type { DayText, TimeText } from '../document/common';
import { clip, type Params } from './lines';
import { WINDOWS_TZ } from './windows-zones';

/** Takes a reason code and a sentence for the family. */
export type Note = (reason: string, detail: string) => void;

export interface When {
  bad?: undefined;
  /** The day on this computer's calendar. */
  ymd: DayText;
  /** The day as the file wrote it, in the value's own zone. */
  srcYmd: DayText;
  /** Null for a day without a time. */
  hm: TimeText | null;
  allDay: boolean;
}

/** Reads a day or a time; what isn't either is `bad`, and said so. */
export function parseWhen(value: string, params: Params, note: Note): When | { bad: true } {
  const text = value.trim();
  const match = /^(\d{4})(\d\d)(\d\d)(?:T(\d\d)(\d\d)(\d\d)(Z?))?$/.exec(text);
  if (!match) {
    note('unreadable-date', `could not read the date value "${text}"`);
    return { bad: true };
  }
  const [year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0] = match.slice(1, 7).map(Number);
  const srcYmd = ymdOf(year, month - 1, day);
  if (match[4] === undefined) return { ymd: srcYmd, srcYmd, hm: null, allDay: true };
  if (params.VALUE?.toUpperCase() === 'DATE') {
    note('value-date-mismatch', `VALUE=DATE on a date-time value "${text}" — read as a timed event`);
  }

  const asWritten: When = { ymd: srcYmd, srcYmd, hm: hmOf(hour, minute), allDay: false };
  const wall = [year, month - 1, day, hour, minute, second] as const;
  if (match[7]) return onThisClock(utcTime(...wall), asWritten);
  if (!params.TZID) return asWritten;
  const zone = resolveZone(params.TZID);
  if (zone) return onThisClock(wallToUtc(zone, ...wall), asWritten);
  note(
    'unknown-timezone',
    `time zone "${clip(params.TZID, MAX_ZONE_NAME)}" is not one this device knows — the clock time was kept as written`,
  );
  return asWritten;
}

/** A duration in whole minutes, negative for one that runs backwards; null for a text that is none. */
export function parseDuration(text: string): number | null {
  const match = /^([+-]?)P(?:(\d+)W)?(?:(\d+)D)?(?:T(?:(\d+)H)?(?:(\d+)M)?(?:(\d+)S)?)?$/.exec(text.trim());
  if (!match || match.slice(2).every((part) => part === undefined)) return null;
  const [weeks = 0, days = 0, hours = 0, minutes = 0, seconds = 0] = match
    .slice(2)
    .map((part) => Number(part ?? 0));
  const total = weeks * 10_080 + days * 1440 + hours * 60 + minutes + Math.floor(seconds / 60);
  if (!Number.isSafeInteger(total)) return null;
  return match[1] === '-' ? 0 - total : total;
}

/** The database's name for a zone that a file calls by its Windows name, or behind a registry's prefix. */
export function windowsToIana(id: string): string | null {
  const name = id.trim();
  if (!name || name.length > MAX_ZONE_NAME) return null;
  if (Object.hasOwn(WINDOWS_TZ, name)) return WINDOWS_TZ[name] ?? null;
  lowerCaseZones ??= new Map(
    Object.entries(WINDOWS_TZ).map(([windows, iana]) => [windows.toLowerCase(), iana]),
  );
  const known = lowerCaseZones.get(name.toLowerCase());
  if (known) return known;
  const segments = name.split('/').filter(Boolean);
  const tails = [3, 2]
    .filter((count) => segments.length > count)
    .map((count) => segments.slice(-count).join('/'));
  return tails.find(_tzKnown) ?? null;
}

/** The zone that a TZID means, or null when neither it nor what it stands for is in the database. */
export function resolveZone(tzid: string): string | null {
  if (_tzKnown(tzid)) return tzid;
  const zone = windowsToIana(tzid);
  return zone && _tzKnown(zone) ? zone : null;
}

export function _tzKnown(zone: string): boolean {
  return clockOf(zone) !== null;
}

/** How many minutes a zone is ahead of UTC at an instant. Throws for a zone that the database doesn't know. */
export function zoneOffsetMin(zone: string, instant: number): number {
  const clock = clockOf(zone);
  if (!clock) throw new RangeError(`Unknown time zone: ${zone}`);
  // Only a day that ends with another offset than it began with has to be asked for the very instant.
  const day = Math.floor(instant / DAY_MS);
  const offset = offsetAtDay(clock, day);
  return offset === offsetAtDay(clock, day + 1) ? offset : offsetAt(clock, instant);
}

/** The instant at which a zone's clocks show a wall time; one that a spring change skips moves forward past the gap. */
export function wallToUtc(
  zone: string,
  year: number,
  month: number,
  day: number,
  hour: number,
  minute: number,
  second: number,
): number {
  const guess = utcTime(year, month, day, hour, minute, second);
  const offset = zoneOffsetMin(zone, guess);
  const corrected = zoneOffsetMin(zone, guess - offset * 60_000);
  const candidate = guess - corrected * 60_000;
  const inGap = offset !== corrected && zoneOffsetMin(zone, candidate) !== corrected;
  return inGap ? guess - Math.min(offset, corrected) * 60_000 : candidate;
}

/**
 * Whether, within a year from a day, this computer's clock and a zone's drift apart: a series held at one local time is
 * then an hour out for part of the year.
 */
export function _crossesDst(ymd: DayText, zone = 'UTC'): boolean {
  if (!isDay(ymd)) return false;
  const { year, month, date } = dayParts(ymd);
  const apart = (week: number) => {
    const noon = new Date(year, month, date + 7 * week, 12);
    return -noon.getTimezoneOffset() - (zone === 'UTC' ? 0 : zoneOffsetMin(zone, noon.getTime()));
  };
  const atStart = apart(0);
  for (let week = 1; week <= 52; week++) if (apart(week) !== atStart) return true;
  return false;
}

/** Whole days from one day to another, or null when either is none. */
export function daysBetween(from: DayText, to: DayText): number | null {
  return isDay(from) && isDay(to) ? numberOfDay(to) - numberOfDay(from) : null;
}

/** The day n days later. The calendar's days end with the year 9999. */
export function addDaysYmd(ymd: DayText, n: number): DayText {
  if (!isDay(ymd)) return ymd;
  return dayOfNumber(Math.min(LAST_DAY, Math.max(FIRST_DAY, numberOfDay(ymd) + n)));
}

export const ymdOf = dayText;

export function hmOf(hour: number, minute: number): TimeText {
  return `${String(hour).padStart(2, '0')}:${String(minute).padStart(2, '0')}`;
}

const FIRST_DAY = dayNumber(0, 0, 1);
const LAST_DAY = dayNumber(9999, 11, 31);
const MAX_ZONE_NAME = 200;
const MAX_CLOCKS = 500;
const MAX_OFFSETS = 5000;
const DAY_MS = 86_400_000;

let lowerCaseZones: Map<string, string> | undefined;

/** What a zone's clocks show, and its offsets at the beginning of the UTC days asked for so far. */
interface Clock {
  format: Intl.DateTimeFormat;
  offsets: Map<number, number>;
}

/** Making a formatter, or being refused one, costs a hundred times what using it does. */
const clocks = new Map<string, Clock | null>();

/** Null for a zone that the database doesn't know. */
function clockOf(zone: string): Clock | null {
  const known = clocks.get(zone);
  if (known !== undefined) return known;
  if (!zone || zone.length > MAX_ZONE_NAME) return null;
  const clock = newClock(zone);
  // A file can write one zone in many letter cases.
  if (clocks.size >= MAX_CLOCKS) clocks.clear();
  clocks.set(zone, clock);
  return clock;
}

function newClock(zone: string): Clock | null {
  try {
    const format = new Intl.DateTimeFormat('en-US', {
      timeZone: zone,
      hourCycle: 'h23',
      year: 'numeric',
      month: 'numeric',
      day: 'numeric',
      hour: 'numeric',
      minute: 'numeric',
      second: 'numeric',
    });
    return { format, offsets: new Map<number, number>() };
  } catch {
    return null;
  }
}

function offsetAtDay(clock: Clock, day: number): number {
  const known = clock.offsets.get(day);
  if (known !== undefined) return known;
  const offset = offsetAt(clock, day * DAY_MS);
  if (clock.offsets.size >= MAX_OFFSETS) clock.offsets.clear();
  clock.offsets.set(day, offset);
  return offset;
}

function offsetAt(clock: Clock, instant: number): number {
  const shown = clock.format.format(instant).match(/\d+/g) ?? [];
  const [month = 0, day = 0, year = 0, hour = 0, minute = 0, second = 0] = shown.map(Number);
  return (utcTime(year, month - 1, day, hour, minute, second) - Math.floor(instant / 1000) * 1000) / 60_000;
}

function onThisClock(instant: number, asWritten: When): When {
  const local = new Date(instant);
  const ymd = ymdOf(local.getFullYear(), local.getMonth(), local.getDate());
  // The last evening of the year 9999, which some programs write for "never", has no next day.
  return isDay(ymd) ? { ...asWritten, ymd, hm: hmOf(local.getHours(), local.getMinutes()) } : asWritten;
}

/** Date.UTC takes the years 0 to 99 for the twentieth century. */
function utcTime(
  year: number,
  month: number,
  day: number,
  hour: number,
  minute: number,
  second: number,
): number {
  return dayNumber(year, month, day) * DAY_MS + hour * 3_600_000 + minute * 60_000 + second * 1000;
}

function isDay(text: string): boolean {
  return /^\d{4}-\d\d-\d\d$/.test(text);
}
