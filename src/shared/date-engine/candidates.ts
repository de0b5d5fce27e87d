// Every date that a text states. The phones read the same mail with the same rules: where a rule looks odd, changing it
// here alone would put an event on the family's calendar twice.
import { dayNumber, dayOfNumber, dayParts, weekdayOf } from '../days';
import { daysInMonth } from '../recur';
import { remember, type Layout, type Span } from './layout';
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
}

export const EXPLICIT = 80;
const RANGE = 108;

/** A date without a year is read as past when it lies at most so many days back. */
const YEAR_GRACE_DAYS = 45;
const LONGEST_RANGE_DAYS = 120;
const LONGEST_LABEL = 30;

export function referenceOf(day: DayText): Reference {
  const { year, month, date } = dayParts(day);
  return { day: dayNumber(year, month, date), year, month };
}

/** The dates that count, the most specific first, and those that are off. */
export function findDates(
  layout: Layout,
  reference: Reference,
): [dates: DateCandidate[], off: DateCandidate[]] {
  const stated = mostSpecific(layout.text, statedDates(layout.text, reference));
  const found = inTheirWeeks(layout, stated, reference);
  const dates = withoutNoise(layout, found, reference);
  const on = new Set(dates);
  // `Instead of Friday 4 June at 7pm`: the time is the new day's.
  const isOff = (each: DateCandidate) => !on.has(each) && !INSTEAD.test(before(layout.text, each.index, 60));
  return [dates, found.filter((each) => each.specificity >= EXPLICIT && isOff(each))];
}

interface Statement {
  day: number;
  lastDay?: number;
  specificity: number;
  weekdayMismatch?: boolean;
}

type Read = (match: RegExpExecArray, reference: Reference) => Statement | null;

const LEAD = `(?:${WEEKDAY}(?:\\s*,)?\\s+)?`;
const NAMED_LEAD = `(?:(${WEEKDAY})(?:\\s*,)?\\s+)?`;
const DAY = '(\\d{1,2})(?:st|nd|rd|th)?';
const TO = '\\s*(?:-|–|—|to|until|till|through|thru)\\s*';
const HOURS = "\\s*(?:[ap]m\\b|[ap]\\.m\\b|o\\s*['’]?\\s*clock\\b)";
/**
 * What makes a clock time of the number before it: there is no fourteenth in `5 March 14:30`, and no tenth in
 * `7 March 10-11 am`, nor a twelfth in `7 March 12 noon`. But `March 10 - 11 am` and `March 12 noon` begin with a day.
 */
const CLOCK = `[:.]\\d\\d|${HOURS}|(?<=\\d(?:st|nd|rd|th)?\\s+(?:of\\s+)?${MONTH}\\s+\\d+)(?:\\s*noon\\b|${TO}\\d{1,2}(?:[:.]\\d\\d|${HOURS}|\\s*noon\\b))`;
const DAY_MONTH = `(?<!\\d:)${DAY}\\s+(?:of\\s+)?(${MONTH})`;
const MONTH_DAY = `(${MONTH})\\s+${DAY}\\b(?!${CLOCK})`;
const YEAR = '(?:,?\\s+(\\d{4}))?';
/** Behind a weekday: `16th`, and the 16 of `Sat 16, 2pm`, which is no hour. */
const NTH = `\\s*,?\\s*\\(?(?:the\\s+)?(\\d{1,2})(?:(?:st|nd|rd|th)\\b|(?<=\\D(?:1[3-9]|2\\d|3[01]))\\b(?![:./]\\d|${TO}\\d|${HOURS})|(?=(?:\\s*,|\\s+at|\\s+from)?\\s+\\d{1,2}(?:[:.]\\d\\d)?(?:${TO}\\d{1,2}(?:[:.]\\d\\d)?)?${HOURS}))`;
const NTH_DAY = `(?:this\\s+)?(${WEEKDAY})${NTH}`;
/** `Sunday week` is another Sunday, and `Sat 1/23` no Saturday that the rules know. */
const WEEKDAY_ALONE = `(${WEEKDAY})(?!${NTH}|\\s+(?:week\\b(?!\\s+\\d)|fortnight\\b|after\\s+next\\b)|\\s*,?\\s*\\d{1,2}/\\d)`;
const HALF = `${LEAD}(?:${DAY_MONTH}|${MONTH_DAY})${YEAR}`;

/** `Monday 8 and Tuesday 9 February`, `9, 10 and 11 March`: a day whose month stands behind the last one. */
const LISTED = `${NAMED_LEAD}${DAY}(?=(?:\\s*,\\s*${LEAD}\\d{1,2}(?:st|nd|rd|th)?){0,3}\\s*,?\\s*(?:and|&)\\s*(?:the\\s+)?${LEAD}${DAY_MONTH}${YEAR})`;

/** The days that letters call by name, counted from Easter Sunday. */
const FEASTS = new Map([
  ['shrove tuesday', -47],
  ['ash wednesday', -46],
  ['mothering sunday', -21],
  ['palm sunday', -7],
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
      if (NUM_LABEL_BEFORE.test(before(match.input, match.index, 24))) return null;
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
      const firstYear = Number(year ?? inferYear(reference, first.month, first.date));
      const lastYear = Number(toYear ?? firstYear + (last.month < first.month ? 1 : 0));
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
  [wholeWords('(\\d{1,2})/(\\d{1,2})(?:/(\\d{4}|\\d{2}))?'), slashed],
  [
    wholeWords('(\\d{4})-(\\d{1,2})-(\\d{1,2})'),
    ([, year, month, date]) =>
      Number(year) >= 2000 && Number(year) <= 2100
        ? on(dayIn(Number(year), Number(month) - 1, Number(date)), 88)
        : null,
  ],
  [
    wholeWords('(\\d{1,2})-(\\d{1,2})-(\\d{4})'),
    ([, date, month, year]) => on(dayIn(Number(year), Number(month) - 1, Number(date)), 86),
  ],
  [
    wholeWords('(\\d{1,2})\\.(\\d{1,2})\\.(\\d{2,4})'),
    ([, date, month, year]) => on(dayIn(fullYear(year!), Number(month) - 1, Number(date)), 86),
  ],
  [
    wholeWords(`${NTH_DAY}${TO}${NTH_DAY}`),
    ([, weekday, date, toWeekday, toDate], reference) =>
      range(nth(reference, weekday!, date!), nth(reference, toWeekday!, toDate!)),
  ],
  [wholeWords(NTH_DAY), ([, weekday, date], reference) => on(nth(reference, weekday!, date!), EXPLICIT)],
  [wholeWords(`next\\s+${WEEKDAY_ALONE}`), ([, weekday], { day }) => on(nextWeekday(weekday!, day + 1), 70)],
  [
    wholeWords(`next\\s+week(?:\\s*(?:,\\s*)?on)?\\s+${WEEKDAY_ALONE}`),
    ([, weekday], { day }) => on(nextWeekday(weekday!, day + 7), 72),
  ],
  [
    wholeWords(`(${WEEKDAY})\\s+next\\s+week`),
    ([, weekday], { day }) => on(nextWeekday(weekday!, day + 7), 72),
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
  [wholeWords(WEEKDAY_ALONE), ([, weekday], { day }) => on(nextWeekday(weekday!, day), 40)],
  [wholeWords('today'), (_, { day }) => on(day, 60)],
  [wholeWords('tomorrow'), (_, { day }) => on(day + 1, 60)],
  [wholeWords('tonight|this\\s+(?:morning|afternoon|evening|night)'), (_, { day }) => on(day, 60)],
];

function wholeWords(source: string): RegExp {
  return new RegExp(`\\b(?:${source})\\b`, 'gi');
}

/** `3 May Street` and `12 June Rd, Rivertown` are addresses. */
const STREET_BEHIND =
  /^[^\S\n]+(?:(?:Street|Road|Avenue|Lane|Drive|Crescent|Terrace|Boulevard|Highway|STREET|ROAD|AVENUE|LANE|DRIVE)\b|(?:St|Rd|Ave|Ln|Dr|Cres|Tce|Blvd|Hwy|ST|RD|AVE)\b\.?(?=\s*(?:[,;)\n]|$)))/;
/** Where one date can only be read month first, nobody knows which day `1/9` is. */
const MONTH_FIRST = /(?<![\d/])(?:0?[1-9]|1[0-2])\/(?:1[3-9]|2\d|3[01])\b/;
const DAY_FIRST = /(?<![\d/])(?:1[3-9]|2\d|3[01])\/(?:0?[1-9]|1[0-2])\b/;

function statedDates(text: string, reference: Reference): DateCandidate[] {
  const found: DateCandidate[] = [];
  const isMonthFirst = MONTH_FIRST.test(text) && !DAY_FIRST.test(text);
  for (const [pattern, read] of forms) {
    for (const match of text.matchAll(pattern)) {
      const statement = read(match, reference);
      const end = match.index + match[0].length;
      if (!statement || (isMonthFirst && match[0].includes('/'))) continue;
      const { day, lastDay, specificity, weekdayMismatch = false } = statement;
      if (specificity === 90 && STREET_BEHIND.test(text.slice(end, end + 20))) continue;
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
  return found;
}

function on(day: number | null, specificity: number): Statement | null {
  return day === null ? null : { day, specificity };
}

function range(day: number | null, lastDay: number | null): Statement | null {
  if (day === null || lastDay === null || lastDay < day || lastDay - day > LONGEST_RANGE_DAYS) return null;
  return { day, lastDay, specificity: RANGE };
}

export const MOVED =
  /\b(?:mov(?:ed|es|ing)|chang(?:ed|es|ing)|rescheduled|postponed|been\s+extended|shifted|brought\s+forward|put\s+back)\b(?:(?!\bfrom\b)[^.!?\n])*\bfrom\s+(?:the\s+)?$/i;

const INSTEAD = /\b(?:instead\s+of|rather\s+than|not)\s+(?:on\s+)?(?:the\s+)?$/i;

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
function nth({ day }: Reference, weekday: string, date: string): number | null {
  for (let coming = nextWeekday(weekday, day); coming < day + 31; coming += 7)
    if (dayParts(dayOfNumber(coming)).date === Number(date)) return coming;
  return null;
}

const UNIT = '(?:cup|teaspoon|tablespoon|tsp|tbsp|hour|litre|liter|metre|meter|kilo|pound|lb)';
/** `Year 3/4`, `Room 1/2`, `#3/4` … */
const NUM_LABEL_BEFORE =
  /(?:\b(?:years?|yr|grade|room|rm|class|classes|level|stage|unit|group|team|page|pp?|question|qu?|option|part|step|size|scale|band|channel|version|v|lot|no|number)|#)\s*$/i;
/** … and `3/4 of the class`, `1/2 an hour`, `1/2 cup` are no dates. */
const NUM_FRACTION_AFTER = new RegExp(
  `^\\s*(?:of\\b|(?:an?|the)\\s+(?:${UNIT}|kg)|${UNIT}|kg\\b|inch|mile)`,
  'i',
);

/** … and neither is the `3/12` of `3/12 Ridge Road`. */
const IN_ADDRESS = new RegExp(`^[^\\S\\n]+(?:[a-z][\\w'.-]*[^\\S\\n]+){1,3}${STREET}`, 'i');

/** `Book online 24/7` is no day in July. */
const OPENS_DATE = new RegExp(`(?:^|\\n|\\b(?:on|by|until|from|and)|${WEEKDAY})\\W*$`, 'i');

/** The day comes first: `4/3` is in March. */
function slashed(match: RegExpExecArray, reference: Reference): Statement | null {
  const [{ length }, dateText, monthText, yearText] = match;
  const date = Number(dateText);
  const month = Number(monthText) - 1;
  if (yearText) return on(dayIn(fullYear(yearText), month, date), 86);
  const end = match.index + length;
  if (NUM_LABEL_BEFORE.test(before(match.input, match.index, 24))) return null;
  if (NUM_FRACTION_AFTER.test(match.input.slice(end, end + 24))) return null;
  if (IN_ADDRESS.test(match.input.slice(end, end + 60))) return null;
  if (match[0] === '24/7' && !OPENS_DATE.test(before(match.input, match.index, 24))) return null;
  return on(dayIn(inferYear(reference, month, date), month, date), 80);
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

/** Where statements share words, the most specific one counts: `Friday 13 March` and not the `Friday` in it. */
function mostSpecific(text: string, found: DateCandidate[]): DateCandidate[] {
  const taken = new Uint8Array(text.length);
  return found.toSorted(bySpecificity).filter(({ index, end }) => {
    if (taken.subarray(index, end).includes(1)) return false;
    taken.fill(1, index, end);
    return true;
  });
}

const WEEK_OF =
  /\b(?:w\W?[cb]|(?:week|wk)(?:\s\d{1,2})?(?:\s(?:commencing|beginning|starting|of|is|runs))?(?:\sfrom)?)\W*$/i;

const WEEK_HEADING = /^.{0,12}?\b(this|next)\s+week\b/gim;

/** Below `Week commencing 11 January` or `Next week:` a line that begins with `Tuesday` speaks of that week's. */
function inTheirWeeks(
  { text, lineAt }: Layout,
  found: readonly DateCandidate[],
  { day }: Reference,
): DateCandidate[] {
  const weeks = [
    ...found
      .filter(({ index, specificity }) => specificity >= EXPLICIT && WEEK_OF.test(before(text, index, 24)))
      .map(({ index, date }) => ({ index, from: referenceOf(date).day })),
    ...Array.from(text.matchAll(WEEK_HEADING), ({ index, 1: which }) => ({
      index,
      from: /this/i.test(which!) ? day : nextWeekday('monday', day + 1),
    })),
  ].toSorted((a, b) => b.index - a.index);
  return found.map((each) => {
    if (each.specificity !== 40) return each;
    const { start } = lineAt(each.index);
    const [first = ''] = /\w+/.exec(text.slice(start, Math.min(each.end, start + LONGEST_LABEL))) ?? [];
    // Also the second one of `Thursday: Throwback Thursday`.
    const isListed = getWeekdayIndex(first) === getWeekdayIndex(each.raw);
    const week = isListed && weeks.find(({ index }) => index < each.index);
    return week ? { ...each, date: dayOfNumber(nextWeekday(each.raw, week.from)) } : each;
  });
}

export function bySpecificity(a: DateCandidate, b: DateCandidate): number {
  return b.specificity - a.specificity || b.end - b.index - (a.end - a.index) || a.index - b.index;
}

/** `It was lovely to see you on` Saturday, `Thanks for coming on` Saturday. */
const LOOKS_BACK =
  /\b(?:(?:was|were)\s+(?:(?:so|very|really|such)\s+)?(?:a\s+)?(?:lovely|great|nice|good|wonderful|fun|fantastic)|who\s+(?:came|joined|attended|helped|took\s+part)|thank(?:s|\s+you)[^.!?\n]*\bfor\s+(?:coming|having|joining))\b[^.!?\n]*$/i;

/** `It was going to be on` Friday 18 September, `DOB` 12/03/2023. */
const WAS =
  /\b(?:(?:was|were|originally|previously)(?:\s+(?:originally|previously|going|to|be|held|born|scheduled|planned|due|set|meant|supposed|for|on|the))*\s+|(?:d\.?o\.?b|date\s+of\s+birth)\W*)$/i;

/** `Your appointment on 22 March at 10:00` has been cancelled, or moved to another day. */
const CANCELLED = new RegExp(
  `^(?:(?![.!?]\\s|[,–-]\\s(?!at|\\d|has|is))[^\\n]){0,50}\\b(?:(?:is|are|been)\\s+(?:now\\s+)?(?:cancell?ed|called\\s+off)|(?:moved|changed|postponed|rescheduled)\\s+(?:to|until|till)\\s+(?:the\\s+)?(?:${WEEKDAY}|\\d+(?:st|nd|rd|th)?\\s+${MONTH}))\\b`,
  'i',
);

/** `Office hours: Monday and Wednesday`, `Monday to Friday`: no day in particular. */
const HOURS_OF =
  /\b(?:office|opening|working|business|reception)\s+(?:days|hours|times)\b|\bI\s+work\b|\bwe(?:['’]re|\s+are)\s+open\b[^\n]{0,80}days\b|\bopen\s(?:on\s)?\w{3,6}day,\s\w{3,6}day\b/i;

/** Whether a segment says when somebody is there, and no event. */
export function saysHours({ text, segments }: Layout): (segment: number) => boolean {
  return remember((segment) => {
    const { start, end } = segments[segment]!;
    return HOURS_OF.test(text.slice(start, end));
  });
}

const WEEKDAYS_TO = new RegExp(`(${WEEKDAY})${TO}(${WEEKDAY})`, 'gi');

/** The day of the mail itself stands above `Dear parents`, and behind `This message was sent to you on`. */
const GREETS_BELOW = /^\W*\n(?:[^\n]*\n)?\s*(?:dear|hi|hello)\b/i;
const WRITTEN_ON =
  /\b(?:sent|received|printed|issued|updated|order(?:ed)?|letter\s+date|published)\b(?:(?!\bby\b)[^.!?\n])*$/i;

/** `Pick up Saturday` is the day after whichever the sleepover is on. */
const FOLLOWS = /\b(?:pick(?:ed)?[-\s]?up|collect(?:ed|ion)?|home|back)(?:\s+\w+){0,3}\s*$/i;

/** `The following` Tuesday, `since` Monday: another than the coming one. */
const NAMED_DAY = /\b(?:the|following|since)\s+$/i;

/** `A sun hat`, `they sat their tests`. */
const NO_DAY =
  /^(?:[Ss]un[\s-]?(?:hat|cream|safe|smart|screen|protect)|(?:sun|sat|wed)\s(?!(?:and|or|at|from|morning|afternoon|evening|night)\b)[a-z])/;

/** So few dates are those of one event, and so few sentences speak of the same one. */
const FEW = 3;

/** Drops the dates of forwarded headers, and vague words that no parent would read as a date. */
function withoutNoise(layout: Layout, found: DateCandidate[], reference: Reference): DateCandidate[] {
  const { text, lineAt, segmentAt } = layout;
  const lineOf = ({ index }: DateCandidate) => lineAt(index).start;
  const explicitLines = new Map(
    found.filter(({ specificity }) => specificity >= EXPLICIT).map((each) => [lineOf(each), each.date]),
  );
  /** An invitation may write `Saturday` above its `13 February`. */
  const isNamedBeside = ({ index, end, date }: DateCandidate): boolean => {
    const line = lineAt(index);
    const words = text.slice(line.start, Math.min(line.end, line.start + LONGEST_LABEL));
    if (!/^\W*(?:(?:day|when)\W+)?\w+\W*$/i.test(words) || line.end - end > LONGEST_LABEL) return false;
    return [line.start - 1, line.end + 1].some((beside) => {
      const day = explicitLines.get(lineAt(beside).start);
      return !!day && weekdayOf(referenceOf(day).day) === weekdayOf(referenceOf(date).day);
    });
  };
  const labelEnd = remember((lineStart: number) => {
    const label = /[^\S\n]*(?:sent|date|received)[^\S\n]*:[^\S\n]*/iy;
    label.lastIndex = lineStart;
    return label.test(text) ? label.lastIndex : -1;
  });
  const isOfHours = saysHours(layout);
  const ofWeeks = new Set(
    Array.from(text.matchAll(WEEKDAYS_TO), ({ 0: { length }, 1: from = '', 2: to = '', index }) =>
      (getWeekdayIndex(to) - getWeekdayIndex(from) + 7) % 7 > 2 ? [index, index + length - to.length] : [],
    ).flat(),
  );
  const clear = found.filter(({ specificity }) => specificity > 60);
  const named = clear.map(({ index, date }) => ({ segment: segmentAt(index), day: referenceOf(date).day }));
  const isNamedAgain = ({ index, date }: DateCandidate): boolean => {
    const [own, { day }] = [segmentAt(index), referenceOf(date)];
    const first = named.length > FEW ? own - FEW : 0;
    return named.some(
      (each) => each.segment >= first && each.segment < own && each.day > day && (each.day - day) % 7 === 0,
    );
  };
  const isSaidBelow = clear.some((each) => lineOf(each) > 0);
  const daysBelow = new Set(found.filter((each) => lineOf(each) > 0).map(({ date }) => date));
  const firstClear = Math.min(...clear.slice(0, 1000).map(({ index }) => index));
  return found.filter((candidate) => {
    const { index, end, specificity } = candidate;
    if (labelEnd(lineOf(candidate)) === index) return false;
    const lead = before(text, index, 60);
    if (WAS.test(lead)) return false;
    const isWhole = /\d{4}$/.test(candidate.raw) || !text.slice(lineOf(candidate), index).trim();
    const isOfMail = WRITTEN_ON.test(lead) || (isWhole && GREETS_BELOW.test(text.slice(end, end + 100)));
    if (isOfMail && referenceOf(candidate.date).day <= reference.day) return false;
    if (CANCELLED.test(text.slice(end, end + 100))) return false;
    if (INSTEAD.test(lead) || (candidate.specificity < RANGE && MOVED.test(lead))) return false;
    if (specificity >= EXPLICIT) return true;
    return !(
      explicitLines.has(lineOf(candidate)) ||
      isNamedBeside(candidate) ||
      (specificity === 40 && (ofWeeks.has(index) || isOfHours(segmentAt(index)) || NAMED_DAY.test(lead))) ||
      (specificity === 40 && NO_DAY.test(text.slice(index, end + 20)) && !/\bon\s+$/i.test(lead)) ||
      // "For Saturday's diary": what is on then is said elsewhere.
      (specificity === 40 && clear.length > 0 && /^['’]s\b/i.test(text.slice(end, end + 3))) ||
      // "See you on Saturday!", below the party's date.
      (specificity === 40 && isNamedAgain(candidate)) ||
      // The subject says "Sunday lunch", and the e-mail which Sunday.
      (specificity === 40 && lineOf(candidate) === 0 && (isSaidBelow || daysBelow.has(candidate.date))) ||
      /\blast\s*$/i.test(before(text, index, 12)) ||
      LOOKS_BACK.test(lead) ||
      (firstClear < index && FOLLOWS.test(lead)) ||
      /\b(?:first|second|third|fourth|fifth|1st|2nd|3rd|4th|5th)\s+$/i.test(before(text, index, 14))
    );
  });
}

/** Up to `length` characters that stand before a position. */
export function before(text: string, position: number, length: number): string {
  return text.slice(Math.max(0, position - length), position);
}
