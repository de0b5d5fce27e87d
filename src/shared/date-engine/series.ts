// Repetitions: `every Monday`, `Tuesdays for six weeks`. A series whose end is stated becomes its days, one without an end
// becomes one repeating event. What the letter doesn't say is never made up.
import { dayNumber, dayOfNumber, WEEKDAYS, weekdayOf } from '../days';
import { daysInMonth } from '../recur';
import {
  before,
  EXPLICIT,
  INSTEAD,
  MOVED,
  nextMonday,
  nextWeekday,
  referenceOf,
  SERIES,
  type DateCandidate,
  type Reference,
} from './candidates';
import { saysHours } from './appointments';
import { groupBy, placeOf, remember, type Layout, type Span } from './layout';
import { getMonthIndex, getWeekdayIndex, MONTH, NUMBERS, WEEKDAY } from './words';
import { UNREAD, type TimeToken } from './times';
import { WEEK_OF } from './weekdays';
import type { DayText } from '../document/common';

/** The words of a repetition. `end` takes in a stated count or month. */
export interface RecurrencePhrase extends Span {
  /** `Mondays`, and not `every Monday`. */
  isPlural?: boolean;
  /** 0 (Sunday) to 6, ascending. */
  byWeekday: number[];
  /** Every Nth week. */
  recEvery: number;
  count: number | null;
  countUnit: 'weeks' | 'occurrences' | null;
  /** The last day that a stated month allows. */
  untilISO?: DayText;
}

const MAX_OCCURRENCES = 26;
const LONGEST_SERIES_DAYS = 370;
/** How far behind a phrase its count or its month may begin, in characters. */
const TAIL_REACH = 47;

// prettier-ignore
const ORD_EVERY = new Map([
  ['second', 2], ['other', 2], ['2nd', 2], ['third', 3], ['3rd', 3], ['fourth', 4], ['4th', 4],
]);

const FULL_WEEKDAY = `(?:${WEEKDAYS.join('|')})`;
const EVERY = new RegExp(
  `\\b(?:every|each)\\s+(?:(${[...ORD_EVERY.keys()].join('|')})\\s+)?(${WEEKDAY}(?:\\s*(?:,|and|&)\\s*${WEEKDAY})*)`,
  'gi',
);
/** `every second Tuesday of the month` comes once a month, and no series here does. */
const OF_MONTH = /^\s+(?:of|in)\s+(?:the|each|every|a)\s+month\b/i;
const PLURAL = new RegExp(`\\b(${FULL_WEEKDAY})s\\b`, 'gi');
const LOOKS_BACK = new RegExp(
  `(?:\\b(?:few|last|past|previous|several|was|were|couple\\s+of|${NUMBERS.join('|')})|\\d)\\s*$`,
  'i',
);
const COUNT_TAIL = new RegExp(
  `^[^]{0,${TAIL_REACH}}?\\bfor\\s+(?:the\\s+(?:next|first)\\s+)?(\\d{1,2}|${NUMBERS.join('|')})\\s+(?:consecutive\\s+)?(?:(weeks?)|sessions?|times|${FULL_WEEKDAY}s)\\b`,
  'i',
);
const FORTNIGHT = /\b(?:fortnight(?:ly)?|bi-?weekly|every\s+other\s+week|alternate\s+weeks?)\b/i;
const MONTH_TAIL = new RegExp(
  `^[^]{0,${TAIL_REACH}}?\\b(until|till|thru|through|up\\s+to|ending(?:\\s+in)?)\\s+(?:((?:the\\s+)?end\\s+of|mid)[\\s-]*)?(${MONTH})(?:\\s+(\\d{4}))?\\b(?!\\s+\\d)`,
  'i',
);

export function findPhrases(layout: Layout, reference: Reference): RecurrencePhrase[] {
  const { text, segments, segmentAt } = layout;
  const isOfHours = saysHours(layout);
  const phrases = [...everyPhrases(text), ...pluralPhrases(text)].filter(
    ({ start }) => !isOfHours(segmentAt(start)),
  );
  const isFortnightly = remember((segment: number) => {
    const { start, end } = segments[segment]!;
    return FORTNIGHT.test(text.slice(start, end));
  });
  for (const phrase of phrases) {
    const segment = segmentAt(phrase.start);
    const tail = () => text.slice(phrase.end, segments[segment]!.end);
    readCount(phrase, tail());
    if (phrase.recEvery === 1 && isFortnightly(segment)) phrase.recEvery = 2;
    readMonth(phrase, tail(), reference);
  }
  return phrases;
}

function everyPhrases(text: string): RecurrencePhrase[] {
  return Array.from(text.matchAll(EVERY)).flatMap(({ 0: { length }, 1: ordinal, 2: days, index }) => {
    const end = index + length;
    if (ordinal && OF_MONTH.test(text.slice(end, end + 20))) return [];
    const weekdays = Array.from(days!.matchAll(new RegExp(WEEKDAY, 'gi')), ([day]) => getWeekdayIndex(day));
    return {
      start: index,
      end,
      byWeekday: [...new Set(weekdays)].toSorted((a, b) => a - b),
      recEvery: ORD_EVERY.get(ordinal?.toLowerCase() ?? '') ?? 1,
      count: null,
      countUnit: null,
    };
  });
}

/** `Mondays`, but not `the last few Mondays` or `two Mondays ago`. */
function pluralPhrases(text: string): RecurrencePhrase[] {
  const phrases: RecurrencePhrase[] = [];
  for (const { 0: word, 1: weekday, index: start } of text.matchAll(PLURAL)) {
    const end = start + word.length;
    const lead = before(text, start, 60);
    if (MOVED.test(lead) || INSTEAD.test(lead)) continue;
    if (LOOKS_BACK.test(before(text, start, 16)) || /^\s*ago\b/i.test(text.slice(end, end + 8))) continue;
    const byWeekday = [getWeekdayIndex(weekday!)];
    const isPlural = !/\bevery\s$/i.test(before(text, start, 6));
    phrases.push({ start, end, isPlural, byWeekday, recEvery: 1, count: null, countUnit: null });
  }
  return phrases;
}

/** `for the next six weeks`, `for 8 sessions`. */
function readCount(phrase: RecurrencePhrase, tail: string): void {
  const match = COUNT_TAIL.exec(tail);
  if (!match) return;
  const [{ length }, number = '', weeks] = match;
  const count = Number(number) || NUMBERS.indexOf(number.toLowerCase()) + 1;
  if (count < 1 || count > MAX_OCCURRENCES) return;
  phrase.count = count;
  phrase.countUnit = weeks ? 'weeks' : 'occurrences';
  phrase.end += length;
}

/** `until April` stops before April begins, `through April` and `until the end of April` with its last day. */
function readMonth(phrase: RecurrencePhrase, tail: string, reference: Reference): void {
  const match = MONTH_TAIL.exec(tail);
  if (!match) return;
  const [{ length }, keyword = '', part, monthWord = '', yearText] = match;
  const month = getMonthIndex(monthWord);
  const year = Number(yearText ?? reference.year + (month < reference.month ? 1 : 0));
  const stopsBefore = !part && /^(?:until|till|up)/i.test(keyword);
  const lastDate = part?.toLowerCase() === 'mid' ? 15 : daysInMonth(year, month);
  phrase.untilISO = dayOfNumber(dayNumber(year, month, stopsBefore ? 0 : lastDate));
  phrase.end += length;
}

/** `Football on Tuesdays 6-7`. But `She reads on Mondays` names no hour, and is no event. */
const HOURS_BEHIND = /^[^\w.\n]*(?:(?:at|from)\s)?\d/;

const SESSION = '(?:class|lesson|session|training|rehearsal)';
/** Words in front of a date that make it the end or the start of a series. */
const UNTIL_RE = new RegExp(
  `\\b(?:until|through|thru|till|up\\s+to|ending(?:\\s+(?:on|by))?|last\\s+${SESSION}\\b[^.!?]*)$`,
  'i',
);
const START_RE = new RegExp(
  `\\b(?:start(?:\\s+date)?|starts|starting|commences|commencing|begins?|beginning|from|first\\s+${SESSION}(?:\\s+is)?)(?:\\s+on|\\s*:|\\s+(?:the\\s+)?(?:w\\W?[cb]|week\\s+(?:beginning|commencing|of)))?$`,
  'i',
);
const FROM_NEXT_WEEK = /\b(?:from|starts?|starting|begins?|beginning)\s+next\s+week\b/i;
/** In sentences: how far from a series a letter names its first week, its last day, and those that are left out. */
const REACH = 5;

/**
 * `The first lesson is on 1 March. Then we meet` every Monday. But `Choir is` every Monday, whatever the line above speaks of.
 */
const CONTINUES =
  /^\W*(?:(?:and|then|after that)\W+)?(?:(?:they|we|it|these|this|(?:the )?(?:classes|lessons|sessions))(?: \w+){1,3}\W+)?(?:on )?$/i;

/** A date as a phrase nearby sees it. */
interface Neighbour {
  date: DateCandidate;
  day: number;
  weekday: number;
  segment: number;
  /** Where the word stands that makes it an end, or -1. */
  untilStart: number;
  /** `Last lesson:` */
  isLast: boolean;
  isStart: boolean;
  consumed: boolean;
}

/**
 * The dates of a text with its repetitions: the days or the one event of each series come in, the dates that only say
 * where a series starts or ends go out.
 */
export function resolvePhrases(
  layout: Layout,
  reference: Reference,
  phrases: readonly RecurrencePhrase[],
  times: readonly TimeToken[],
  dates: readonly DateCandidate[],
  notHeld: readonly DateCandidate[],
): DateCandidate[] {
  if (phrases.length === 0) return [...dates];
  const neighbours = dates.map((date) => neighbourOf(layout, date));
  const endings = neighbours.filter(({ untilStart }) => untilStart >= 0);
  const onWeekday = groupBy(neighbours, ({ weekday }) => weekday);
  const explicitOn = groupBy(
    neighbours.filter(({ date }) => date.specificity >= EXPLICIT),
    ({ date }) => date.date,
  );
  // `Tuesdays and Thursdays, starting Tuesday 24 August`: neither begins before.
  const starts = new Map(neighbours.filter(({ isStart }) => isStart).map((each) => [each.segment, each]));
  // `Classes begin w/c 19 April`, above the weekdays of each.
  const startWeeks = neighbours.filter(
    ({ isStart, date }) => isStart && WEEK_OF.test(before(layout.text, date.index, 24)),
  );
  const clocks = times.map((token) => ({ token, segment: layout.segmentAt(token.start) }));
  const phraseStarts = phrases.map(({ start }) => start).toSorted((a, b) => a - b);
  // `Each Monday until April. There is no lesson on 29 March.`
  const notHeldIn = groupBy(notHeld, ({ index }) => layout.segmentAt(index));
  const series: DateCandidate[] = [];

  for (const phrase of phrases) {
    const segment = layout.segmentAt(phrase.start);
    const isNearby = (each: Neighbour) => !each.consumed && Math.abs(each.segment - segment) <= 1;
    const isLastOf = (each: Neighbour) =>
      each.isLast &&
      !each.consumed &&
      phrase.byWeekday.includes(each.weekday) &&
      each.segment >= segment &&
      each.segment <= segment + REACH;
    const until = endings.find((each) => !each.isLast && isNearby(each)) ?? endings.find(isLastOf);
    const isContinued = CONTINUES.test(layout.text.slice(layout.segments[segment]?.start, phrase.start));
    const mayStart = (each: Neighbour) =>
      each.segment === segment ||
      (each.isStart && !startWeeks.includes(each)) ||
      (each.segment < segment ? isContinued : phrase.recEvery > 1);
    const anchor = anchorOf(phrase, onWeekday, (each) => each !== until && isNearby(each) && mayStart(each));
    const isAbove = (each: Neighbour) => each.segment < segment && each.segment >= segment - REACH;
    const start = anchor ?? starts.get(segment) ?? startWeeks.findLast(isAbove);
    const { start: sentence = 0, end: sentenceEnd = 0 } = layout.segments[segment] ?? {};
    const later = FROM_NEXT_WEEK.exec(layout.text.slice(sentence, sentenceEnd));
    const from = Math.max(start?.day ?? 0, later ? nextMonday(reference.day) : reference.day);
    const base = anchor?.day ?? Math.min(...phrase.byWeekday.map((day) => nextWeekday(day, from)));
    // `from 17 February until 24 March` is the whole of it, and no event.
    const span = start?.isStart && start.date.dateEnd ? start : undefined;
    const last = until?.date.date ?? span?.date.dateEnd ?? phrase.untilISO;
    const leftOut = Array.from(
      { length: REACH + 2 },
      (_, step) => notHeldIn.get(segment - 1 + step) ?? [],
    ).flat();
    const days = seriesDates(phrase, base, last).filter(
      (day) => !leftOut.some(({ date, dateEnd = date }) => date <= day && day <= dateEnd),
    );
    // A letter that lists the days of a series has said it all.
    const listed = days
      .slice(0, 8)
      .flatMap((day) => explicitOn.get(day) ?? [])
      .filter((each) => !each.consumed && each !== anchor);
    if (days.length === 0 || listed.length >= 2) continue;
    for (const used of [until, anchor, span]) if (used) used.consumed = true;

    // `Mondays at 4 and Thursdays at 4.30`
    const isUnread = UNREAD.test(layout.text.slice(phrase.end, phrase.end + 30));
    const timed = !isUnread && anchor?.date.time ? anchor : undefined;
    const near = clocks.filter((each) =>
      timed
        ? each.token.time === timed.date.time && (each.segment === segment || each.segment === timed.segment)
        : each.segment === segment,
    );
    // `Every Tuesday at 4pm and every Thursday at 5pm`: each has its own behind it.
    const next = phraseStarts[placeOf(phraseStarts, phrase.start) + 1] ?? Infinity;
    const own = near.find(({ token }) => token.start >= phrase.end && token.start < next);
    const clock = (own ?? (isUnread ? undefined : near[0]))?.token;
    const cutSpans: Span[] = [];
    if (anchor) cutSpans.push({ start: phrase.start, end: phrase.end });
    else if (start) cutSpans.push({ start: start.date.index, end: start.date.end });
    if (until) cutSpans.push({ start: until.untilStart, end: until.date.end });
    if (later) {
      const laterStart = sentence + later.index;
      cutSpans.push({ start: laterStart, end: laterStart + later[0].length });
    }
    if (clock) cutSpans.push({ start: clock.start, end: clock.end });

    const isBounded = phrase.count !== null || last !== undefined;
    const isHabit = phrase.isPlural && phrase.recEvery === 1 && !isBounded && !start && !clock;
    if (isHabit && !HOURS_BEHIND.test(layout.text.slice(phrase.end, phrase.end + 10))) continue;
    const first: DateCandidate = {
      date: days[0]!,
      time: (timed?.date ?? clock)?.time ?? null,
      timeEnd: (timed?.date ?? clock)?.timeEnd ?? null,
      raw: layout.text.slice(phrase.start, phrase.end),
      index: anchor?.date.index ?? phrase.start,
      end: anchor?.date.end ?? phrase.end,
      specificity: SERIES,
      weekdayMismatch: false,
      cutSpans,
    };
    if (isBounded) for (const date of days) series.push({ ...first, date });
    else {
      first.recurring = 'weekdays';
      first.byWeekday = [...phrase.byWeekday];
      first.recEvery = phrase.recEvery;
      series.push(first);
    }
  }
  const alone = neighbours.filter(({ consumed }) => !consumed).map(({ date }) => date);
  return [...alone, ...series].toSorted((a, b) => a.index - b.index);
}

function neighbourOf({ text, lineAt, segmentAt }: Layout, date: DateCandidate): Neighbour {
  const lineStart = lineAt(date.index).start;
  const line = text.slice(lineStart, date.index).trimEnd();
  const words = line.slice(-30);
  const until = UNTIL_RE.exec(words);
  const { day } = referenceOf(date.date);
  return {
    date,
    day,
    weekday: weekdayOf(day),
    segment: segmentAt(date.index),
    untilStart: until ? lineStart + line.length - until[0].length : -1,
    isLast: /^last/i.test(until?.[0] ?? ''),
    isStart: START_RE.test(words),
    consumed: false,
  };
}

/** The date that a series starts from: one on its weekdays, best with `starting` before it. */
function anchorOf(
  phrase: RecurrencePhrase,
  onWeekday: ReadonlyMap<number, readonly Neighbour[]>,
  mayBe: (neighbour: Neighbour) => boolean,
): Neighbour | undefined {
  const distance = ({ date }: Neighbour) => Math.abs(date.index - phrase.start);
  let best: Neighbour | undefined;
  for (const weekday of phrase.byWeekday) {
    for (const each of onWeekday.get(weekday) ?? []) {
      if (!mayBe(each)) continue;
      const order = best
        ? Number(each.isStart) - Number(best.isStart) ||
          each.date.specificity - best.date.specificity ||
          distance(best) - distance(each) ||
          best.date.index - each.date.index
        : 1;
      if (order > 0) best = each;
    }
  }
  return best;
}

/** The days of a phrase from its first day on. Weeks begin on Sunday, as in the calendar's own series. */
function seriesDates(phrase: RecurrencePhrase, base: number, untilISO?: DayText): DayText[] {
  const { byWeekday, recEvery, count, countUnit } = phrase;
  const sunday = base - weekdayOf(base);
  const last = Math.min(base + LONGEST_SERIES_DAYS, untilISO ? referenceOf(untilISO).day : Infinity);
  const most = countUnit === 'occurrences' && count ? count : MAX_OCCURRENCES;
  const days: DayText[] = [];
  for (let day = base; day <= last && days.length < most; day++) {
    const week = Math.floor((day - sunday) / 7);
    if (countUnit === 'weeks' && count && week >= count * recEvery) break;
    if (byWeekday.includes(weekdayOf(day)) && week % recEvery === 0) days.push(dayOfNumber(day));
  }
  return days;
}
