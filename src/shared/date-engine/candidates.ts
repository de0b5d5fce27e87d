// Every date that a text states. The phones read the same mail by older rules: an event that they read otherwise may come
// onto the family's calendar twice, so a rule changes only where the old one is plainly wrong.
import { dayNumber, dayOfNumber, dayParts, weekdayOf } from '../days';
import { daysInMonth } from '../recur';
import type { Span } from './layout';
import { getMonthIndex, getWeekdayIndex, MONTH, STREET, WEEKDAY } from './words';
import type { DayText, TimeText } from '../document/common';

/** A date and the words that state it. */
export interface DateCandidate {
  /** The day; of a range the first. */
  date: DayText;
  time: TimeText | null;
  timeEnd: TimeText | null;
  /** The words as they stand in the text, where they start, and where they end. */
  raw: string;
  index: number;
  end: number;
  /** How much the words say: 40 for a bare weekday, 80 and more for an explicit date. */
  specificity: number;
  /** The words name a weekday on which the date doesn't fall. */
  weekdayMismatch: boolean;
  /** Of a range: its last day. */
  dateEnd?: DayText;
  /** Stretches of the text that belong to the schedule and not to the event's name. */
  cutSpans?: Span[];
  // A series without an end.
  recurring?: 'weekdays';
  byWeekday?: number[];
  recEvery?: number;
}

/** The day from which a text is read. Days are counted as `dayNumber` counts them. */
export interface Reference {
  day: number;
  year: number;
  month: number;
  /** Whether the family lives where `2/11` is in February. */
  monthFirst?: boolean;
}

export const EXPLICIT = 80;
/** Of a weekday that says nothing else. */
export const WEEKDAY_ONLY = 40;
/** Of `today`, `tonight` and `tomorrow`. */
export const TODAY = 60;
/** Of a day of a series. */
export const SERIES = 75;
export const RANGE = 108;

/** A date without a year is read as past when it lies at most so many days back. */
export const YEAR_GRACE_DAYS = 45;
const LONGEST_RANGE_DAYS = 120;

export function referenceOf(day: DayText): Reference {
  const { year, month, date } = dayParts(day);
  return { day: dayNumber(year, month, date), year, month };
}

interface Statement {
  day: number;
  lastDay?: number;
  specificity: number;
  weekdayMismatch?: boolean;
}

/** `near` tells the day that the text named last. */
type Read = (
  match: RegExpExecArray,
  reference: Reference,
  near: () => number | undefined,
) => Statement | null;

const LEAD = `(?:${WEEKDAY}(?:\\s*,)?\\s+)?`;
const NAMED_LEAD = `(?:(${WEEKDAY})(?:\\s*,)?\\s+)?`;
const DAY = '(\\d{1,2})(?:st|nd|rd|th)?';
const TO = '\\s*(?:-|–|—|to|until|till|through|thru)\\s*';
const HOURS = "\\s*(?:[ap]m\\b|[ap]\\.m\\b|o\\s*(?:['’]\\s*)?clock\\b)";
/**
 * What makes a clock time of the number before it: there is no fourteenth in `5 March 14:30`, and no tenth in
 * `7 March 10-11 am`, nor a twelfth in `7 March 12 noon`. But `March 10 - 11 am` and `March 12 noon` begin with a day.
 */
const CLOCK = `[:.]\\d\\d|${HOURS}|(?<=\\d(?:st|nd|rd|th)?\\s+(?:of\\s+)?${MONTH}\\s+\\d+)(?:\\s*noon\\b|${TO}\\d{1,2}(?:[:.]\\d\\d|${HOURS}|\\s*noon\\b))`;
/** But in a list `Session 1` may stand above `April 5`. */
const DAY_MONTH = `(?<!\\d:)${DAY}(?!\\s*\\n\\s*${MONTH}\\s+\\d{1,2}\\b)\\s+(?:of\\s+)?(${MONTH})`;
const MONTH_DAY = `(${MONTH})\\s+${DAY}\\b(?!${CLOCK})`;
const YEAR = '(?:,?\\s+(\\d{4}))?';
/** Behind a weekday: `16th`, `fortnight, the 16th`, and the 16 of `Sat 16, 2pm`, which is no hour. */
const NTH = `(?:\\s+(?:after|fortnight|then)(?=\\W+(?:the\\s+)?\\d+(?:st|nd|rd|th)\\b))?(?:\\s*,)?\\s*\\(?(?:the\\s+)?(\\d{1,2})(?:(?:st|nd|rd|th)\\b|(?<=\\D(?:1[3-9]|2\\d|3[01]))\\b(?![:./]\\d|${TO}\\d|${HOURS})|(?=(?:\\s*,|\\s+at|\\s+from)?\\s+\\d{1,2}(?:[:.]\\d\\d)?(?:${TO}\\d{1,2}(?:[:.]\\d\\d)?)?${HOURS}))`;
const NTH_DAY = `(?:this\\s+)?(${WEEKDAY})${NTH}`;
/** `On the 29th after school`, but not `on the 4th floor` nor `for the 4th and 5th graders`. */
const THE_NTH =
  '(?<=\\b(?:on|by|from|until|before|be|is|of|for)\\s+)the\\s+(\\d{1,2})(?:st|nd|rd|th)(?!(?:\\W+(?:(?:and|or)\\s+)?\\d+(?:st|nd|rd|th))+\\s+grade)(?=\\W*(?:$|\\n)|[.,;:!?)]|\\s+(?:\\W|\\d|at|from|to|until|after|before|and|or|for|if|so|because|when|the|we|I)\\b)';
/** `Sunday week` is another Sunday, and `Sat 1/23` and `Wed 11.11.` are no weekdays that the rules know. */
const WEEKDAY_ALONE = `(${WEEKDAY})(?!${NTH}|\\s+(?:week\\b(?!\\s+\\d)|fortnight\\b|after\\s+next\\b)|(?:\\s*,)?\\s*\\d{1,2}(?:/\\d|\\.(?:0?[1-9]|1[0-2])\\.))`;
const HALF = `${LEAD}(?:${DAY_MONTH}|${MONTH_DAY})${YEAR}`;

/** `Monday 8 and Tuesday 9 February`, `9, 10 and 11 March`: a day whose month stands behind the last one. */
const LISTED = `${NAMED_LEAD}${DAY}(?=(?:\\s*,\\s*${LEAD}\\d{1,2}(?:st|nd|rd|th)?){0,3}(?:\\s*,)?\\s*(?:and|&)\\s*(?:the\\s+)?${LEAD}${DAY_MONTH}${YEAR})`;

/** `Sunday school`, `Sun hats`, `we sat there`. But `on sat we go`. */
const NO_WEEKDAY =
  /^(?:[Ss]unday\s[Ss]chool|[Ss]un[\s-](?:hat|cream|safe|smart|screen)|(?:sun|sat|wed)\s(?!(?:and|or|at|from|morning|afternoon|evening|night)\b)[a-z])/;

/** The days that letters call by name, counted from Easter Sunday. */
const FEASTS = new Map([
  ['shrove tuesday', -47],
  ['ash wednesday', -46],
  ['mothering sunday', -21],
  ['palm sunday', -7],
  ['maundy thursday', -3],
  ['good friday', -2],
  ['easter sunday', 0],
  ['easter monday', 1],
]);

/** The forms of a date in the order in which they are looked for, which decides between equals. */
const forms: readonly [pattern: RegExp, read: Read][] = [
  [
    // `2-4 October 3rd` is an afternoon.
    wholeWords(
      `${LEAD}${DAY}(?:${TO}(?:the\\s+)?|/)${LEAD}${DAY_MONTH}(?!\\s+\\d{1,2}(?:st|nd|rd|th)\\b)${YEAR}`,
    ),
    (match, reference) => {
      const [, first, last, monthWord, yearText] = match;
      if (COUNTS.test(match[0]) || NUM_LABEL_BEFORE.test(before(match.input, match.index, 24))) return null;
      const month = getMonthIndex(monthWord!);
      const year = Number(yearText ?? inferYear(reference, month, Number(last)));
      return rangeOf(match, dayIn(year, month, Number(first)), dayIn(year, month, Number(last)));
    },
  ],
  [
    wholeWords(`${HALF}${TO}(?:the\\s+)?${HALF}`),
    (match, reference) => {
      const [, date, month, monthFirst, dateSecond, year, ...to] = match;
      const [toDate, toMonth, toMonthFirst, toDateSecond, toYear] = to;
      const first = { month: getMonthIndex((month ?? monthFirst)!), date: Number(date ?? dateSecond) };
      const last = { month: getMonthIndex((toMonth ?? toMonthFirst)!), date: Number(toDate ?? toDateSecond) };
      const turns = Number(last.month < first.month);
      // `1 March - 31 May 2027`
      const stated = year ?? (toYear && Number(toYear) - turns);
      const firstYear = Number(stated ?? inferYear(reference, first.month, first.date));
      const lastYear = Number(toYear ?? firstYear + turns);
      return rangeOf(
        match,
        dayIn(firstYear, first.month, first.date),
        dayIn(lastYear, last.month, last.date),
      );
    },
  ],
  [
    wholeWords(`${NAMED_LEAD}${DAY_MONTH}${YEAR}`),
    ([, weekday, date, month, year], reference) => named(reference, month!, date!, year, weekday),
  ],
  [
    // As booking systems write it: `23-Mar-2027`.
    wholeWords(`${NAMED_LEAD}(\\d{1,2})[-/](${MONTH})[-/](\\d{4}|\\d{2})`),
    ([, weekday, date, month, year], reference) =>
      named(reference, month!, date!, `${fullYear(year!)}`, weekday),
  ],
  [
    wholeWords(`${NAMED_LEAD}${MONTH_DAY}${YEAR}`),
    ([, weekday, month, date, year], reference) => named(reference, month!, date!, year, weekday),
  ],
  [
    wholeWords(LISTED),
    (match, reference) => {
      const [, weekday, date, last, month, year] = match;
      const lead = before(match.input, match.index, 24);
      const isLabel = NUM_LABEL_BEFORE.test(lead) || /(?:\bage[ds]?\s*|\d\s?[-–.:]\s?)$/i.test(lead);
      return isLabel || Number(date) >= Number(last) ? null : named(reference, month!, date!, year, weekday);
    },
  ],
  [
    // `April 20 and 21`, but not `May 5 and 30 children`
    wholeWords(
      `(?<=\\b(${MONTH})\\s+\\d{1,2}(?:st|nd|rd|th)?\\s+(?:and|&)\\s+)${DAY}(?=\\W*(?:$|\\n)|[.,;:!?)]|\\s+(?:at|for|from|in|with)\\b)`,
    ),
    ([, month, date], reference) => named(reference, month!, date!),
  ],
  [wholeWords('(\\d{1,2})/(\\d{1,2})(?:/(\\d{4}|\\d{2}))?'), slashed],
  [
    wholeWords('(\\d{4})[-/](\\d{1,2})[-/](\\d{1,2})'),
    ([, year, month, date]) =>
      Number(year) >= 2000 && Number(year) <= 2100
        ? on(dayIn(Number(year), Number(month) - 1, Number(date)), 88)
        : null,
  ],
  [
    wholeWords('(\\d{1,2})-(\\d{1,2})-(\\d{4})'),
    ([, first, second, year], reference) => on(numbered(reference, first!, second!, year!), 86),
  ],
  [
    wholeWords('(\\d{1,2})\\.(\\d{1,2})\\.(\\d{2,4})'),
    ([, first, second, year], reference) => on(numbered(reference, first!, second!, year!), 86),
  ],
  [
    wholeWords(`${NTH_DAY}${TO}${NTH_DAY}`),
    ([, weekday, date, toWeekday, toDate], { day }) =>
      range(nth(day, date!, weekday), nth(day, toDate!, toWeekday)),
  ],
  [
    wholeWords(NTH_DAY),
    ([, weekday, date], { day }, near) =>
      on(nth(day, date!, weekday) ?? nth(Math.max(day, (near() ?? day) - 15), date!, weekday), EXPLICIT),
  ],
  [
    wholeWords(THE_NTH),
    ([, date], { day }, near) => on(nth(Math.max(day, (near() ?? day) - 15), date!), EXPLICIT),
  ],
  [wholeWords(`next\\s+${WEEKDAY_ALONE}`), ([, weekday], { day }) => on(nextWeekday(weekday!, day + 2), 70)],
  [
    wholeWords(`next\\s+week(?:\\s*(?:,\\s*)?on)?\\s+${WEEKDAY_ALONE}`),
    ([, weekday], { day }) => on(nextWeekday(weekday!, nextMonday(day)), 72),
  ],
  [
    wholeWords(`(${WEEKDAY})\\s+next\\s+week`),
    ([, weekday], { day }) => on(nextWeekday(weekday!, nextMonday(day)), 72),
  ],
  [
    wholeWords(`(${WEEKDAY})\\s+week(?!\\s+\\d)`),
    ([, weekday], { day }) => on(nextWeekday(weekday!, day + 1) + 7, 72),
  ],
  [
    wholeWords(`a\\s+week\\s+(?:on|from)\\s+(${WEEKDAY})`),
    ([, weekday], { day }) => on(nextWeekday(weekday!, day + 1) + 7, 72),
  ],
  [
    wholeWords('a\\s+week\\s+(?:from\\s+)?(?:today|(tomorrow))'),
    ([, tomorrow], { day }) => on(day + (tomorrow ? 8 : 7), 72),
  ],
  [
    wholeWords([...FEASTS.keys()].join('|').replaceAll(' ', '\\s+')),
    ([name], { day, year }) => {
      // And no `Have a good Friday!`
      if (/^[a-z]/.test(name)) return null;
      const feast = (of: number) => easterOf(of) + FEASTS.get(name.toLowerCase().replace(/\s+/, ' '))!;
      return on(feast(year) >= day ? feast(year) : feast(year + 1), 72);
    },
  ],
  [wholeWords(`by\\s+${WEEKDAY_ALONE}`), ([, weekday], { day }) => on(nextWeekday(weekday!, day), 70)],
  [wholeWords(`this\\s+${WEEKDAY_ALONE}`), ([, weekday], { day }) => on(nextWeekday(weekday!, day), 65)],
  [
    wholeWords(WEEKDAY_ALONE),
    ({ input, index, 1: weekday }, { day }) =>
      (NO_WEEKDAY.test(input.slice(index, index + 20)) && !/\bon\s$/i.test(before(input, index, 4))) ||
      (/^[sw]..$/.test(weekday!) &&
        /\b(?:be|been|had|was|were|we|they|some)\s$/i.test(before(input, index, 6)))
        ? null
        : on(nextWeekday(weekday!, day), WEEKDAY_ONLY),
  ],
  [wholeWords('(?<!(?:week|fortnight)\\s)today'), (_, { day }) => on(day, TODAY)],
  [wholeWords('(?<!(?:week|fortnight)\\s)tomorrow'), (_, { day }) => on(day + 1, TODAY)],
  [wholeWords('tonight|this\\s+(?:morning|afternoon|evening|night)'), (_, { day }) => on(day, TODAY)],
];

function wholeWords(source: string): RegExp {
  return new RegExp(`\\b(?:${source})\\b`, 'gi');
}

/** `3 May Street` and `12 June Rd, Rivertown` are addresses. */
const STREET_BEHIND =
  /^[^\S\n]+(?:(?:Street|Road|Avenue|Lane|Drive|Crescent|Terrace|Boulevard|Highway|STREET|ROAD|AVENUE|LANE|DRIVE)\b|(?:St|Rd|Ave|Ln|Dr|Cres|Tce|Blvd|Hwy|ST|RD|AVE)\b\.?(?=\s*(?:[,;)\n]|$)))/;
/** `Year 5 March assembly`, `£5 may be brought` */
const GROUP_BEFORE = /\b(?:year|yr|grade|class|room|level|under)[^\S\n]+$|[$£€]$/i;
/** Where one date can only be read month first, nobody knows which day `1/9` is. */
const MONTH_FIRST = /(?<![\d/])(?:0?[1-9]|1[0-2])\/(?:1[3-9]|2\d|3[01])\b/;
/** `Open 24/7` proves nothing. */
const DAY_FIRST = /(?<![\d/])(?!24\/7\b)(?:1[3-9]|2\d|3[01])\/(?:0?[1-9]|1[0-2])\b/;

/** The dates of a text, the most specific first. */
export function statedDates(text: string, reference: Reference): DateCandidate[] {
  const found: DateCandidate[] = [];
  const isDayFirst = DAY_FIRST.test(text);
  const monthFirst = !isDayFirst && (!!reference.monthFirst || provesMonthFirst(text, reference));
  const isUnclear = !isDayFirst && !monthFirst && MONTH_FIRST.test(text);
  for (const [pattern, read] of forms) {
    for (const match of text.matchAll(pattern)) {
      const near = () => {
        const named = found.findLast(
          ({ index, specificity }) => index < match.index && specificity > EXPLICIT,
        );
        return named && referenceOf(named.date).day;
      };
      const statement = read(match, { ...reference, monthFirst }, near);
      const end = match.index + match[0].length;
      if (!statement || (isUnclear && match[0].includes('/'))) continue;
      const { day, lastDay, specificity, weekdayMismatch = false } = statement;
      const isPlace = STREET_BEHIND.test(text.slice(end, end + 20));
      if (specificity === 90 && (isPlace || GROUP_BEFORE.test(before(text, match.index, 10)))) continue;
      const candidate: DateCandidate = {
        date: dayOfNumber(day),
        time: null,
        timeEnd: null,
        raw: match[0],
        index: match.index,
        end,
        specificity,
        weekdayMismatch,
      };
      if (lastDay !== undefined) candidate.dateEnd = dayOfNumber(lastDay);
      found.push(candidate);
    }
  }
  return mostSpecific(text, found);
}

const WITH_WEEKDAY = new RegExp(
  `(${WEEKDAY})[\\s,]+(?:the\\s+)?(\\d{1,2})/(\\d{1,2})(?:/(\\d{4}|\\d{2}))?\\b`,
  'gi',
);

/** `Wed, 02/03/2027` is in February, where that is a Wednesday and the 2nd of March is none. */
function provesMonthFirst(text: string, reference: Reference): boolean {
  const found = Array.from(text.matchAll(WITH_WEEKDAY), ([, weekday, first, second, yearText]) => {
    const falls = (monthText: string, dateText: string): boolean => {
      const [month, date] = [Number(monthText) - 1, Number(dateText)];
      const day = dayIn(yearText ? fullYear(yearText) : inferYear(reference, month, date), month, date);
      return day !== null && weekdayOf(day) === getWeekdayIndex(weekday!);
    };
    return Number(falls(first!, second!)) - Number(falls(second!, first!));
  });
  return found.includes(1) && !found.includes(-1);
}

function on(day: number | null, specificity: number): Statement | null {
  return day === null ? null : { day, specificity };
}

function range(day: number | null, lastDay: number | null): Statement | null {
  if (day === null || lastDay === null || lastDay < day || lastDay - day > LONGEST_RANGE_DAYS) return null;
  return { day, lastDay, specificity: RANGE };
}

export const MOVED =
  /\b(?:mov(?:e[ds]?|ing)|swap\w*|switch\w*|chang(?:e[ds]?|ing)|rescheduled?|postponed?|been\s+extended|shifted|brought\s+forward|put\s+back)\b(?:(?!\bfrom\b)[^.!?\n])*\bfrom\s+(?:[\d:.]+\s?(?:[ap]m\s)?on\s+)?(?:the\s+)?(?:(?:sun|mon|tue|wed|thu|fri|sat)\w*,?\s)?$/i;

export const INSTEAD = /\b(?:instead\s+of|rather\s+than|not)\s+(?:on\s+)?(?:the\s+)?$/i;

/** What was moved from one day to another takes place on the second. */
function rangeOf(
  { input, index }: RegExpExecArray,
  day: number | null,
  lastDay: number | null,
): Statement | null {
  return MOVED.test(before(input, index, 60)) ? on(lastDay, RANGE) : range(day, lastDay);
}

/** A day and the name of its month. A weekday that doesn't fit is told, and the day stands as written. */
function named(
  reference: Reference,
  monthWord: string,
  dateText: string,
  yearText?: string,
  weekdayWord?: string,
): Statement | null {
  const month = getMonthIndex(monthWord);
  const date = Number(dateText);
  const weekday = weekdayWord === undefined ? undefined : getWeekdayIndex(weekdayWord);
  const day = dayIn(Number(yearText ?? inferYear(reference, month, date, weekday)), month, date);
  if (day === null) return null;
  if (weekday === undefined) return { day, specificity: 90 };
  return { day, specificity: 100, weekdayMismatch: weekdayOf(day) !== weekday };
}

/** `Monday 18th` is the day of the coming month that is both, or none. */
function nth(from: number, date: string, weekday?: string): number | null {
  for (let coming = from; coming < from + 31; coming++) {
    const fits = weekday === undefined || weekdayOf(coming) === getWeekdayIndex(weekday);
    if (fits && dayParts(dayOfNumber(coming)).date === Number(date)) return coming;
  }
  return null;
}

/** `Lesson 2 - Tuesday 26 January`: whoever names the weekday of the last day names that of the first, too. */
const COUNTS = /^\d{1,2}\s*[-–—]\s*[a-z]/i;

const UNIT = '(?:cup|teaspoon|tablespoon|tsp|tbsp|hour|litre|liter|metre|meter|kilo|pound|lb)';
/** `Year 3/4`, `Room 1/2`, `#3/4` … */
const NUM_LABEL_BEFORE =
  /(?:\b(?:(?:year|yr|grade|gr|room|rm|class|level|stage|unit|flat|shop|suite|lane|row|seat|platform|group|team|page|question|option|part|step|session|lesson|round|paper|age|size|scale|band|channel|version|lot|number|table|field|court|pitch)s?|classes|aged|under|pp?|qu?|v|nos?|(?:nos|gr)\.)|[#$£€]|(?:^|\n)day)\s*$/i;
/** … and `3/4 of the class`, `1/2 an hour`, `1/2 cup` are no dates. */
const NUM_FRACTION_AFTER = new RegExp(
  `^\\s*(?:of\\b|(?:an?|the)\\s+(?:${UNIT}|kg)|${UNIT}|kg\\b|inch|mile)`,
  'i',
);

/** … and neither is the `3/12` of `3/12 Ridge Road`. */
const IN_ADDRESS = new RegExp(`^[^\\S\\n]+(?:[a-z][\\w'.-]*[^\\S\\n]+){1,3}${STREET}`, 'i');

/** `Book online 24/7` is no day in July. */
const OPENS_DATE = new RegExp(`(?:^|\\n|\\b(?:on|by|until|from|and)|${WEEKDAY})\\W*$`, 'i');

/** `4/3` is in March, and in April where the month comes first. */
function numbered(reference: Reference, first: string, second: string, yearText?: string): number | null {
  const [dateText, monthText] = reference.monthFirst ? [second, first] : [first, second];
  const [date, month] = [Number(dateText), Number(monthText) - 1];
  return dayIn(yearText ? fullYear(yearText) : inferYear(reference, month, date), month, date);
}

function slashed(match: RegExpExecArray, reference: Reference): Statement | null {
  const [{ length }, first, second, yearText] = match;
  if (yearText) return on(numbered(reference, first!, second!, yearText), 86);
  const end = match.index + length;
  const lead = before(match.input, match.index, 24);
  // `Lesson 2/6` is the second of six. But there is no 26th of four, and the `next lesson 2/6` is in June.
  const isDay = Number(first) > Number(second) && /\b(?:class|lesson|session|round)\s*$/i.test(lead);
  if (!isDay && !/\bnext\s+\w+\s*$/i.test(lead) && NUM_LABEL_BEFORE.test(lead)) return null;
  if (NUM_FRACTION_AFTER.test(match.input.slice(end, end + 24))) return null;
  if (IN_ADDRESS.test(match.input.slice(end, end + 60))) return null;
  if (match[0] === '24/7' && !OPENS_DATE.test(lead)) return null;
  return on(numbered(reference, first!, second!), 80);
}

function fullYear(text: string): number {
  const year = Number(text);
  return year < 100 ? 2000 + year : year;
}

/**
 * The year of a date that names none: the coming one, unless the date has just passed. When that is next year and the
 * named weekday fits only this year, it is this year.
 */
function inferYear({ day, year }: Reference, month: number, date: number, weekday?: number): number {
  if (dayNumber(year, month, date) >= day - YEAR_GRACE_DAYS) return year;
  const fits = (other: number) => {
    const there = dayIn(other, month, date);
    return there !== null && weekdayOf(there) === weekday;
  };
  return weekday !== undefined && !fits(year + 1) && fits(year) ? year : year + 1;
}

/** Right until 2048. */
function easterOf(year: number): number {
  const moon = (19 * (year % 19) + 24) % 30;
  const sunday = (2 * (year % 4) + 4 * (year % 7) + 6 * moon + 5) % 7;
  return dayNumber(year, 2, 22 + moon + sunday);
}

/** Null for a day that doesn't exist. */
function dayIn(year: number, month: number, date: number): number | null {
  const exists = month >= 0 && month <= 11 && date >= 1 && date <= daysInMonth(year, month);
  return exists ? dayNumber(year, month, date) : null;
}

/** The first such weekday from `day` on, which may be `day` itself. */
export function nextWeekday(weekday: string | number, day: number): number {
  const index = typeof weekday === 'string' ? getWeekdayIndex(weekday) : weekday;
  return day + ((index - weekdayOf(day) + 7) % 7);
}

/** With which the next week begins. */
export function nextMonday(day: number): number {
  return nextWeekday('monday', day + 1);
}

/** Where statements share words, the most specific one counts: `Friday 13 March` and not the `Friday` in it. */
function mostSpecific(text: string, found: DateCandidate[]): DateCandidate[] {
  const taken = new Uint8Array(text.length);
  return found.toSorted(bySpecificity).filter(({ index, end }) => {
    if (taken.subarray(index, end).includes(1)) return false;
    taken.fill(1, index, end);
    return true;
  });
}

export function bySpecificity(a: DateCandidate, b: DateCandidate): number {
  return b.specificity - a.specificity || b.end - b.index - (a.end - a.index) || a.index - b.index;
}

/** Up to `length` characters that stand before a position. */
export function before(text: string, position: number, length: number): string {
  return text.slice(Math.max(0, position - length), position);
}
