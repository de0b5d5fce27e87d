// A calendar file's repeat rule in the calendar's own few cadences. A part that only restates the start is honoured in
// silence; whatever the calendar can't do is named, and where it would land on wrong days there is no series at all.
import { daysInMonth, nthOccurrence, occurrencesInRange, type Cadence } from '../recur';
import { dayParts, numberOfDay, WEEKDAYS, weekdayOf } from '../days';
import type { DayText, TimeText } from '../document/common';
import { addDaysYmd, daysBetween, parseWhen, type Note } from './dates';

export interface RuleMapping {
  recurring: Cadence | null;
  byWeekday: number[] | null;
  recEvery: number | null;
  recUntil: DayText | null;
  /** The parts that the calendar can't express. */
  unsupported: string[];
}

/** The event's start: its day on this computer, and as the file wrote it in the event's own zone. */
export interface RuleBase {
  ymd: DayText;
  srcYmd?: DayText;
  hm?: TimeText | null;
}

/** Maps an RRULE. `note` takes what the calendar can't express, `info` what it shows in its own way. */
export function parseRRule(value: string, base: RuleBase, note: Note, info: Note = note): RuleMapping {
  const rule = readRule(value, base);
  const mapping: RuleMapping = {
    recurring: null,
    byWeekday: null,
    recEvery: null,
    recUntil: null,
    unsupported: [...rule.parts.keys()].filter((name) => name && !RRULE_SUPPORTED.has(name)),
  };
  if (rule.frequency !== 'MONTHLY' && rule.ordinals.length > 0) {
    mapping.unsupported.push(`BYDAY=${rule.ordinals.join(',')}`);
  }

  if (rule.frequency === 'DAILY') mapDaily(rule, mapping);
  else if (rule.frequency === 'WEEKLY') mapWeekly(rule, mapping);
  else if (rule.frequency === 'MONTHLY') mapMonthly(rule, mapping);
  else if (rule.frequency === 'YEARLY') mapYearly(rule, mapping);
  else mapping.unsupported.push(rule.frequency ? `FREQ=${rule.frequency}` : 'RRULE with no FREQ');

  nameMonthParts(rule, mapping);
  tellMonthEnds(rule, mapping, info);
  mapping.recUntil = rule.parts.has('UNTIL') ? untilDay(rule, mapping) : countedEnd(rule, mapping);
  if (mapping.unsupported.length > 0) {
    note('rrule-part', `this repeat uses ${mapping.unsupported.join(', ')}, which Kinhaven cannot express`);
  }
  return mapping;
}

interface Rule {
  parts: Map<string, string>;
  frequency: string;
  interval: number;
  weekStart: string;
  monthDays: number[];
  months: number[];
  setPositions: string[];
  /** BYDAY as written: all entries, and those with a number ("3TH", "-1SU"). */
  entries: string[];
  ordinals: string[];
  /** The plain weekdays as they fall on this computer's calendar, ascending. */
  weekdays: number[];
  /** The start's day, and the one that its own zone gives it. */
  start: DayText;
  source: DayText;
  /** Days from the one to the other. */
  shift: number;
  timed: boolean;
}

const RRULE_SUPPORTED: ReadonlySet<string> = new Set(
  'FREQ INTERVAL BYDAY UNTIL COUNT WKST BYMONTHDAY BYMONTH BYSETPOS'.split(' '),
);

const DAY_NUM: ReadonlyMap<string, number> = new Map(
  ['SU', 'MO', 'TU', 'WE', 'TH', 'FR', 'SA'].map((code, number) => [code, number]),
);

function readRule(value: string, base: RuleBase): Rule {
  const parts = new Map<string, string>();
  for (const piece of value.split(';')) {
    const equals = piece.indexOf('=');
    if (equals >= 0) parts.set(piece.slice(0, equals).trim().toUpperCase(), piece.slice(equals + 1).trim());
  }
  const list = (name: string) =>
    (parts.get(name) ?? '')
      .split(',')
      .map((entry) => entry.trim())
      .filter(Boolean);
  const numbers = (name: string) =>
    list(name)
      .map((entry) => Number.parseInt(entry, 10))
      .filter(Number.isInteger);
  const interval = Number.parseInt(parts.get('INTERVAL') ?? '', 10);
  const entries = list('BYDAY');
  const source = base.srcYmd || base.ymd;
  // A Friday afternoon in Los Angeles is Saturday in Brisbane: the rule's weekdays move with the start.
  const shift = daysBetween(source, base.ymd) ?? 0;
  const weekdays = entries
    .filter((entry) => !isOrdinal(entry))
    .flatMap((entry) => DAY_NUM.get(entry.slice(-2).toUpperCase()) ?? [])
    .map((weekday) => (weekday + shift + 7) % 7);
  return {
    parts,
    frequency: (parts.get('FREQ') ?? '').toUpperCase(),
    interval: interval > 0 ? Math.min(interval, Number.MAX_SAFE_INTEGER) : 1,
    weekStart: (parts.get('WKST') || 'MO').slice(0, 2).toUpperCase(),
    monthDays: numbers('BYMONTHDAY'),
    months: numbers('BYMONTH'),
    setPositions: list('BYSETPOS'),
    entries,
    ordinals: entries.filter(isOrdinal),
    weekdays: [...new Set(weekdays)].toSorted((a, b) => a - b),
    start: base.ymd,
    source,
    shift,
    timed: Boolean(base.hm),
  };
}

function isOrdinal(entry: string): boolean {
  return /^[+-]?\d/.test(entry);
}

function mapDaily({ interval, weekdays }: Rule, mapping: RuleMapping): void {
  if (interval > 1) mapping.unsupported.push(`INTERVAL=${interval} on DAILY`);
  else if (weekdays.length > 0) chooseWeekdays(mapping, weekdays, 1);
  else mapping.recurring = 'daily';
}

function mapWeekly(rule: Rule, mapping: RuleMapping): void {
  const { interval, weekdays, weekStart } = rule;
  const startWeekday = weekdayOf(numberOfDay(rule.start));
  if (weekdays.some((weekday) => weekday !== startWeekday)) {
    // The calendar's weeks begin on Sunday. Where the rule's don't, a Sunday falls into the other fortnight.
    if (interval > 1 && weekdays.includes(0) && weekStart !== 'SU') {
      mapping.unsupported.push(`INTERVAL=${interval} with BYDAY including SU (weeks start ${weekStart})`);
    } else if (interval > 1 && !inOneWeek(rule, startWeekday)) {
      const reason = rule.shift === 0 ? `(weeks start ${weekStart})` : 'from another time zone';
      mapping.unsupported.push(`INTERVAL=${interval} with BYDAY=${rule.parts.get('BYDAY')} ${reason}`);
    } else {
      chooseWeekdays(mapping, weekdays, interval);
    }
  } else if (interval > 2) {
    chooseWeekdays(mapping, [startWeekday], interval);
  } else {
    mapping.recurring = interval === 2 ? 'every-other-week' : 'weekly';
  }
}

/** Whether the rule's own week, moved by the time zone, has the start and all its weekdays in one Sunday-started week. */
function inOneWeek({ weekdays, weekStart, shift }: Rule, startWeekday: number): boolean {
  const firstOfWeek = (DAY_NUM.get(weekStart) ?? 1) + shift;
  const place = (weekday: number) => (weekday - firstOfWeek + 14) % 7;
  return weekdays.every((weekday) => place(weekday) - place(startWeekday) === weekday - startWeekday);
}

function mapMonthly(rule: Rule, mapping: RuleMapping): void {
  const { interval, entries, ordinals, weekdays, monthDays, setPositions, parts } = rule;
  const byDay = `BYDAY=${parts.get('BYDAY')}`;
  if (interval > 1) mapping.unsupported.push(`INTERVAL=${interval} on MONTHLY`);
  else if (entries.length > 0 && monthDays.length > 0) {
    // Both hold at once: "Friday the 13th", not every Friday.
    mapping.unsupported.push(`${byDay} with BYMONTHDAY=${parts.get('BYMONTHDAY')} on MONTHLY`);
  } else if (ordinals.length > 0 || (entries.length > 0 && setPositions.length > 0))
    mapNthWeekday(rule, mapping);
  else if (entries.length > 0 && weekdays.length === 0) mapping.unsupported.push(`${byDay} on MONTHLY`);
  else if (weekdays.length === 1 && weekdays[0] === weekdayOf(numberOfDay(rule.start)))
    mapping.recurring = 'weekly';
  else if (weekdays.length > 0) chooseWeekdays(mapping, weekdays, 1);
  else mapMonthDay(rule, mapping);

  if (setPositions.length > 0 && entries.length === 0) {
    mapping.unsupported.push(`BYSETPOS=${parts.get('BYSETPOS')}`);
  }
}

function mapMonthDay({ monthDays, source, parts }: Rule, mapping: RuleMapping): void {
  mapping.recurring = 'monthly';
  const { date } = dayParts(source);
  const [monthDay] = monthDays;
  const restates = monthDays.length === 1 && (monthDay === date || (monthDay === -1 && date === 31));
  if (monthDays.length === 0 || restates) return;
  mapping.unsupported.push(
    `BYMONTHDAY=${parts.get('BYMONTHDAY')} (read as monthly from its start date, the ${ordWord(date)})`,
  );
}

/** "The fourth Saturday": the calendar takes number and weekday from the start, so the rule has to name the same. */
function mapNthWeekday(rule: Rule, mapping: RuleMapping): void {
  const { entries, ordinals, setPositions, parts, source } = rule;
  const entry = /^([+-]?\d+)?([A-Z]{2})$/.exec((ordinals[0] ?? entries[0] ?? '').toUpperCase());
  const nth = Number.parseInt(entry?.[1] ?? setPositions[0] ?? '', 10);
  const weekday = DAY_NUM.get(entry?.[2] ?? '');
  const single = entries.length === 1 && (ordinals.length === 1 || setPositions.length === 1);

  if (single && weekday === weekdayOf(numberOfDay(source))) {
    const { year, month, date } = dayParts(source);
    if (nth === -1 && date + 7 > daysInMonth(year, month)) mapping.recurring = 'monthly-weekday-last';
    if (nth >= 1 && nth <= 4 && Math.ceil(date / 7) === nth) mapping.recurring = 'monthly-weekday';
  }
  if (mapping.recurring) return;
  const label =
    Number.isNaN(nth) || weekday === undefined
      ? 'a weekday-of-the-month repeat'
      : `the ${ordWord(nth)} ${WEEKDAYS[weekday]} of each month`;
  const positions = setPositions.length > 0 ? `;BYSETPOS=${parts.get('BYSETPOS')}` : '';
  mapping.unsupported.push(
    `BYDAY=${parts.get('BYDAY')}${positions} (${label} — imported as a one-off on its first date)`,
  );
}

function mapYearly(
  { interval, months, monthDays, entries, source, parts }: Rule,
  mapping: RuleMapping,
): void {
  if (interval > 1) {
    mapping.unsupported.push(`INTERVAL=${interval} on YEARLY`);
    return;
  }
  mapping.recurring = 'yearly';
  const { month, date } = dayParts(source);
  const restated = (list: number[], own: number) =>
    list.length === 0 || (list.length === 1 && list[0] === own);
  if (!restated(months, month + 1)) mapping.unsupported.push(`BYMONTH=${parts.get('BYMONTH')}`);
  if (!restated(monthDays, date)) mapping.unsupported.push(`BYMONTHDAY=${parts.get('BYMONTHDAY')} on YEARLY`);
  if (entries.length > 0) mapping.unsupported.push(`BYDAY=${parts.get('BYDAY')} on YEARLY`);
}

function nameMonthParts(
  { frequency, months, monthDays, setPositions, parts }: Rule,
  mapping: RuleMapping,
): void {
  if (frequency === 'DAILY' || frequency === 'WEEKLY') {
    if (monthDays.length > 0)
      mapping.unsupported.push(`BYMONTHDAY=${parts.get('BYMONTHDAY')} on ${frequency}`);
    if (setPositions.length > 0)
      mapping.unsupported.push(`BYSETPOS=${parts.get('BYSETPOS')} on ${frequency}`);
  }
  if (frequency !== 'YEARLY' && months.length > 0) {
    mapping.unsupported.push(`BYMONTH=${parts.get('BYMONTH')} on ${frequency}`);
  }
}

function tellMonthEnds({ source }: Rule, { recurring }: RuleMapping, info: Note): void {
  const { date } = dayParts(source);
  if (recurring === 'monthly' && date >= 29) {
    info(
      'month-end',
      `this repeats on day ${date} of the month; in shorter months Kinhaven shows it on the last day, where some calendars skip that month`,
    );
  }
  if (recurring === 'yearly' && source.endsWith('-02-29')) {
    info('leap-day', 'this repeats yearly on 29 February; in other years Kinhaven shows it on 28 February');
  }
}

/**
 * The series' last day. An end at midnight UTC is many programs' way to write a plain day, so there the later of the day
 * as written and as it falls on this computer's calendar holds. Any other time is taken for what it says.
 */
function untilDay({ parts, shift, timed }: Rule, mapping: RuleMapping): DayText | null {
  const until = parts.get('UNTIL') ?? '';
  const digits = /^(\d{4})(\d\d)(\d\d)/.exec(until);
  if (!digits) {
    mapping.unsupported.push(`UNTIL=${until}`);
    return null;
  }
  const written = `${digits[1]}-${digits[2]}-${digits[3]}`;
  const when = parseWhen(until, {}, () => {});
  if (when.bad) return written;
  const inUtc = until.endsWith('Z');
  if (inUtc && timed && !until.endsWith('T000000Z')) return when.ymd;
  // Without a "Z" the end is told in the event's own zone, and moves with its start.
  const local = inUtc ? when.ymd : addDaysYmd(when.ymd, shift);
  return local > written ? local : written;
}

/** The day of the last occurrence that a COUNT allows, asked of the calendar's own engine. */
function countedEnd({ parts, start }: Rule, mapping: RuleMapping): DayText | null {
  const count = Number.parseInt(parts.get('COUNT') ?? '', 10);
  if (!(count > 0)) return null;
  const { recurring, byWeekday, recEvery } = mapping;
  if (recurring === 'weekdays') {
    const reach = Math.min(3650, count * 7 * (recEvery ?? 1) + 14);
    const series = { date: start, recurring, byWeekday, recEvery };
    const last = occurrencesInRange(series, start, addDaysYmd(start, reach))[count - 1];
    if (!last) mapping.unsupported.push(`COUNT=${parts.get('COUNT')} (series is longer than we looked)`);
    return last ?? null;
  }
  const last = recurring && nthOccurrence(start, recurring, count - 1);
  if (!last) mapping.unsupported.push(`COUNT=${parts.get('COUNT')}`);
  return last;
}

function chooseWeekdays(mapping: RuleMapping, weekdays: number[], every: number): void {
  mapping.recurring = 'weekdays';
  mapping.byWeekday = weekdays;
  mapping.recEvery = every;
}

/** "1st", "22nd", "last". */
function ordWord(n: number): string {
  if (n === -1) return 'last';
  const ending = [1, 21, 31].includes(n)
    ? 'st'
    : [2, 22].includes(n)
      ? 'nd'
      : [3, 23].includes(n)
        ? 'rd'
        : 'th';
  return `${n}${ending}`;
}
