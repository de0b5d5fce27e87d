// Public holidays on the family calendar. They are never events: each drawing works them out from the family's region and
// the table that comes with the app, so none can be lost, doubled, edited or deleted.
import { KinhavenHolidayData } from './holidays-data';
import type { DayText } from './document/common';

export interface HolidayTable {
  /** The version of this form. */
  v: number;
  /** The years covered, ascending. */
  years: number[];
  /** By region code, grouped by country: `AU-QLD`, `NZ`. */
  regions: Record<string, HolidayRegion>;
  source: string;
  generated: string;
}

export interface HolidayRegion {
  name: string;
  country: string;
  /** The day's one title. */
  days: Record<DayText, string>;
}

/** A holiday as the calendar draws it: the whole day, nobody's own, with no stored record behind it. */
export interface HolidayEntry {
  id: string;
  title: string;
  date: DayText;
  type: 'holiday';
  _isHoliday: true;
}

/** The setting of a family that was asked for its region and wants no holidays. */
export const NONE = 'none';

export const ATTRIBUTION = 'Public holiday data: date-holidays (from Wikipedia), CC BY-SA 3.0.';

/** The holidays of a region from one day to another, both included, as the calendar draws them. */
export function holidayEntries(
  region: string,
  startYmd: DayText,
  endYmd: DayText,
  table: HolidayTable | null = KinhavenHolidayData,
): HolidayEntry[] {
  return daysBetween(region, startYmd, endYmd, table).map(({ date, title }) => ({
    id: `hol-${region}-${date}`,
    title: `🎉 ${title}`,
    date,
    type: 'holiday',
    _isHoliday: true,
  }));
}

export function daysBetween(
  code: string,
  fromYmd: DayText,
  toYmd: DayText,
  table: HolidayTable | null = KinhavenHolidayData,
): { date: DayText; title: string }[] {
  return Object.entries(regionOf(code, table)?.days ?? {})
    .filter(([date]) => date >= fromYmd && date <= toYmd)
    .map(([date, title]) => ({ date, title }))
    .toSorted((a, b) => (a.date < b.date ? -1 : 1));
}

export function has(code: string, table: HolidayTable | null = KinhavenHolidayData): boolean {
  return regionOf(code, table) !== null;
}

/** Every region to choose from, grouped by country. */
export function regions(
  table: HolidayTable | null = KinhavenHolidayData,
): { code: string; name: string; country: string }[] {
  return Object.entries(table?.regions ?? {}).map(([code, { name, country }]) => ({ code, name, country }));
}

/** `Queensland, Australia` for a part of a country, `New Zealand` for a whole one. */
export function label(code: string, table: HolidayTable | null = KinhavenHolidayData): string {
  const region = regionOf(code, table);
  if (!region) return '';
  const { name, country } = region;
  return code.includes('-') && name && name !== country ? `${name}, ${country}` : name || country;
}

/** The region that a picker offers first; the parent always chooses. Blank when nothing fits. */
export function guessRegion(
  timeZone: string,
  language: string,
  table: HolidayTable | null = KinhavenHolidayData,
): string {
  const country = /[-_]([a-z]{2})\b/i.exec(language)?.[1]?.toUpperCase();
  const guess = regionOfZone.get(timeZone) ?? regionOfLanguage.get(country ?? '') ?? '';
  return has(guess, table) ? guess : '';
}

/** Whether the table reaches the day's year; beyond it the calendar has no holidays. */
export function covers(ymd: DayText, table: HolidayTable | null = KinhavenHolidayData): boolean {
  const year = Number(ymd.slice(0, 4));
  const [first = Infinity] = table?.years ?? [];
  return year >= first && year <= (table?.years.at(-1) ?? -Infinity);
}

/** The stored setting as the calendar takes it: `none`, a region of the table, or blank for never asked. */
export function clean(value: unknown, table: HolidayTable | null = KinhavenHolidayData): string {
  return typeof value === 'string' && (value === NONE || has(value, table)) ? value : '';
}

export function years(table: HolidayTable | null = KinhavenHolidayData): number[] {
  return [...(table?.years ?? [])];
}

export function source(table: HolidayTable | null = KinhavenHolidayData): string {
  return table?.source ?? '';
}

export function generated(table: HolidayTable | null = KinhavenHolidayData): string {
  return table?.generated ?? '';
}

function regionOf(code: string, table: HolidayTable | null): HolidayRegion | null {
  return (table && Object.hasOwn(table.regions, code) && table.regions[code]) || null;
}

const regionOfZone: ReadonlyMap<string, string> = new Map([
  ['Australia/Brisbane', 'AU-QLD'],
  ['Australia/Lindeman', 'AU-QLD'],
  ['Australia/Sydney', 'AU-NSW'],
  ['Australia/Melbourne', 'AU-VIC'],
  ['Australia/Adelaide', 'AU-SA'],
  ['Australia/Perth', 'AU-WA'],
  ['Australia/Hobart', 'AU-TAS'],
  ['Australia/Darwin', 'AU-NT'],
  ['Australia/Canberra', 'AU-ACT'],
  ['Pacific/Auckland', 'NZ'],
  ['Europe/London', 'GB-ENGWLS'],
  ['Europe/Belfast', 'GB-NIR'],
  ['Europe/Dublin', 'IE'],
  ['America/Toronto', 'CA-ON'],
  ['America/Vancouver', 'CA-BC'],
  ['America/Edmonton', 'CA-AB'],
  ['America/Winnipeg', 'CA-MB'],
  ['America/Regina', 'CA-SK'],
  ['America/Halifax', 'CA-NS'],
  ['America/St_Johns', 'CA-NL'],
  ['America/Moncton', 'CA-NB'],
  ['America/New_York', 'US'],
  ['America/Chicago', 'US'],
  ['America/Denver', 'US'],
  ['America/Los_Angeles', 'US'],
  ['America/Phoenix', 'US'],
  ['America/Anchorage', 'US'],
  ['Pacific/Honolulu', 'US'],
]);

const regionOfLanguage: ReadonlyMap<string, string> = new Map([
  ['AU', 'AU-NSW'],
  ['NZ', 'NZ'],
  ['GB', 'GB-ENGWLS'],
  ['IE', 'IE'],
  ['US', 'US'],
  ['CA', 'CA-ON'],
]);
