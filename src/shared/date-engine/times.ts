// The clock times of a text, and the dates that they belong to. No time is better than a doubtful one, so a time reaches
// only the nearest date of its own sentence or line, the date just above it, or that of the subject.
import { weekdayOf } from '../days';
import { bySpecificity, before, MOVED, referenceOf, type DateCandidate } from './candidates';
import { AT_HOUR, EVENING } from './labels';
import { placeOf, remember, type Layout, type Span } from './layout';
import { CLOSED, hasWords } from './wording';
import { getWeekdayIndex, WEEKDAY } from './words';
import type { DayText, TimeText } from '../document/common';

export interface TimeToken extends Span {
  time: TimeText;
  timeEnd: TimeText | null;
  /** Written so that the rest of its line is schedule too and no part of the event's name. */
  bare: boolean;
  /** With neither `am` nor `pm` nor a cue: counts only where no other hour is told. */
  plain: boolean;
}

interface Clock {
  time: TimeText | null;
  timeEnd?: TimeText | null;
}

/** `evening` says whether the sentence speaks of one: `at 8:00` is then eight at night. `isOfDay`: right behind a day. */
type Read = (match: RegExpExecArray, evening: (hour: number) => boolean, isOfDay: boolean) => Clock | null;

const MINUTES = '(?:[:.](\\d{2}))?';
const TO = '\\s*(?:-|–|—|to|until|till|til)\\s*';
/** `between 1:00 and 3:00 pm` */
const TO_OR_AND = `(?:${TO}|(?<=\\bbetween\\s[\\d:.]{1,5}(?:\\s?[ap]m)?)\\s+and\\s+)`;
/** Of `8:00, 9:15 and 10:30 am` the last is no beginning. */
const FIRST = '(?<!\\d:\\d\\d\\s?,\\s?|\\d[:.]\\d\\d,?\\s(?:and|or|&)\\s)';
const HALF = '\\s*(am|pm)';
const NOT_HALF = '(?!\\s*(?:am|pm))';
const LATE_HOUR = '(1[3-9]|2[0-3])';
const ANY_HOUR = '([01]?\\d|2[0-3])';
const FULL_MINUTES = '([0-5]\\d)';
/** What stands behind another clock time is an end, and `£18.50` a price. */
const NO_END = `(?<!\\d[:.]\\d\\d${TO}|[$£€]\\s?)`;
const CUED_CLOCK = `(\\d{1,2})[:.]${FULL_MINUTES}(?![./]\\d)`;
const TIME_CUE =
  '(?:time\\s*:|@|k\\.?o|kick[-\\s]?off|at|from|between|until|till|by|(?:starts?|begins?|commences|commencing|opens?|opening)(?:\\s+at)?|doors?(?:\\s+open)?(?:\\s+at)?)';
const EVENT =
  '(?:party|dinner|lunch|breakfast|meeting|event|drinks|bbq|barbecue|catch[-\\s]?up|drop[-\\s]?off|pick[-\\s]?up|starts?|begins?)';

const NOON = '(?:12\\s*)?(noon|midday|midnight)';

/** An hour without `am`, `pm` or a cue. Daily life keeps to fives; `3:16` is a verse, `£3.50` and `2.50 each` are prices. */
const PLAIN_HOUR = '(?<![\\w$£€#/+&-]|\\w[:.,])(0?[1-9]|1[0-2])';
const PLAIN_MINUTES = '[:.]([0-5][05])';
const NO_AMOUNT =
  '(?![\\w%]|[:./,-]\\d|\\s?(?:[ap]m|km|kg|k|m|g|p|each|per|of|people|children|helpers|players|euros?|pounds|dollars|miles?|years?|yrs?|months?|weeks?|days?|hours?|min(?:ute)?s?|a\\s(?:bag|cup|head|portion|slice))\\b)';

/** `Bring 2.50`, `adults 4.50`, `ages from 3 to 5` and `chapter 4.15` count something else. */
const COUNTS =
  /\b(?:admission|adults?|age[ds]?|balance|bring|chapters?|children|costs?|deposit|entry|exercises?|fees?|grades?|money|pages?|pay|prices?|room|scores?|subs|tickets?|total|version|years?)[ :]{1,2}(?:(?:about|are|for|is|of)\s)?$/i;

/** The forms of a time in the order of their priority. */
const forms: readonly { pattern: RegExp; bare: boolean; plain?: boolean; read: Read }[] = [
  {
    pattern: new RegExp(`\\b${NOON}${TO}(\\d{1,2})${MINUTES}(?:${HALF})?\\b`, 'gi'),
    bare: true,
    read: ([, word, endHour, endMinute, endHalf]) => ({
      time: middle(word!),
      timeEnd: parseTimeToken(endHour!, endMinute, endHalf ?? (middle(word!) === '12:00' ? 'pm' : 'am')),
    }),
  },
  {
    pattern: new RegExp(`\\b(\\d{1,2})${MINUTES}(?:${HALF})?${TO}${NOON}\\b`, 'gi'),
    bare: false,
    read: ([, hour, minute, half, word]) => ({
      time: parseTimeToken(hour!, minute, half ?? (middle(word!) === '12:00' ? 'am' : 'pm')),
      timeEnd: middle(word!),
    }),
  },
  {
    pattern: new RegExp(
      `\\b(\\d{1,2})${MINUTES}(?:${HALF})?${TO_OR_AND}(\\d{1,2})${MINUTES}${HALF}\\b`,
      'gi',
    ),
    bare: false,
    read: ([, hour, minute, half, endHour, endMinute, endHalf]) => {
      const [time, timeEnd] = [
        parseTimeToken(hour!, minute, half ?? endHalf),
        parseTimeToken(endHour!, endMinute, endHalf),
      ];
      // `11-1pm` begins in the morning, `9-1am` in the evening.
      const isOther = !half && !!time && !!timeEnd && time > timeEnd;
      const other = /p/i.test(endHalf!) ? 'am' : 'pm';
      return { time: isOther ? parseTimeToken(hour!, minute, other) : time, timeEnd };
    },
  },
  {
    pattern: new RegExp(`${FIRST}\\b(\\d{1,2})${MINUTES}${HALF}\\b`, 'gi'),
    bare: false,
    read: ([, hour, minute, half]) => ({ time: parseTimeToken(hour!, minute, half) }),
  },
  {
    // `Midnight on Sunday` is when that day ends, and with it what can be booked.
    pattern: /\b(?:12\s*)?(?:noon|midday)\b/gi,
    bare: true,
    read: () => ({ time: '12:00' }),
  },
  {
    // `9p`, and slips of the finger such as `9:00an`. `3A` is a class, `2AN` the end of a postcode, and `2pk` two in a pack.
    pattern: new RegExp(`\\b(\\d{1,2})${MINUTES}([ap])(?:m[a-z]?|n)?\\b`, 'gi'),
    bare: false,
    read: ([whole, hour, minute, letter]) =>
      /^\d+[AP]N?$/.test(whole) ? null : { time: parseTimeToken(hour!, minute, `${letter}m`) },
  },
  {
    // `10 to 11.15`, `between 10 and 1`, `Saturday 9-12`. But `3 to 5` may be an age.
    pattern: new RegExp(
      `(?:\\b(?:from|between)\\s)?${PLAIN_HOUR}(?:${PLAIN_MINUTES})?${TO_OR_AND}(\\d{1,2})(?:${PLAIN_MINUTES})?${NO_AMOUNT}`,
      'gi',
    ),
    bare: false,
    plain: true,
    read: (match, evening, isOfDay) => {
      const { time, timeEnd } = bareRange(match, evening);
      const hasMinutes = !!(match[2] ?? match[4]);
      // A game that ended 3-2 didn't begin at three.
      const isTime = hasMinutes || isOfDay || /^[fb]/i.test(match[0]);
      if (!isTime || !time || !timeEnd || timeEnd <= time) return null;
      // `7-9` may be in either half of the day.
      const isOpen = timeEnd < '12' && (time < '08' || (time < '09' && !hasMinutes));
      return isOpen ? null : { time, timeEnd };
    },
  },
  {
    pattern: new RegExp(`\\b${ANY_HOUR}:${FULL_MINUTES}${TO}${ANY_HOUR}:${FULL_MINUTES}\\b`, 'g'),
    bare: true,
    read: (match) => lateRange(match),
  },
  {
    // Also a ticket's `06:15`.
    pattern: new RegExp(`${NO_END}\\b([01]\\d|2[0-3]):${FULL_MINUTES}\\b${NOT_HALF}`, 'gi'),
    bare: true,
    read: ([, hour, minute]) => ({ time: clock(Number(hour), Number(minute)) }),
  },
  {
    pattern: new RegExp(
      `\\b${ANY_HOUR}\\.${FULL_MINUTES}${TO}${ANY_HOUR}\\.${FULL_MINUTES}\\b${NOT_HALF}`,
      'gi',
    ),
    bare: true,
    read: (match) => {
      const range = mayBeDate(match, match[2]!) ? null : lateRange(match);
      return range && inOrder(range.time, range.timeEnd);
    },
  },
  {
    pattern: new RegExp(`${NO_END}\\b${LATE_HOUR}\\.${FULL_MINUTES}\\b${NOT_HALF}`, 'g'),
    bare: true,
    read: (match) =>
      mayBeDate(match, match[2]!) ? null : { time: clock(Number(match[1]), Number(match[2])) },
  },
  {
    pattern: new RegExp(`(?<!\\w)${TIME_CUE}\\s+${CUED_CLOCK}${TO}${CUED_CLOCK}${NOT_HALF}`, 'gi'),
    bare: true,
    read: bareRange,
  },
  {
    pattern: new RegExp(`(?<!\\w)${TIME_CUE}\\s+${CUED_CLOCK}${NOT_HALF}`, 'gi'),
    bare: true,
    read: bareClock,
  },
  {
    pattern: /\b(\d{1,2})\s*o\s*(?:['’]\s*)?clock\b/gi,
    bare: true,
    read: bareClock,
  },
  {
    // `party at 3`: nobody holds these at three in the morning.
    pattern: new RegExp(
      `\\b${EVENT}\\b(?:(?!\\b${EVENT}\\b)[^]){0,40}?\\bat\\s+(\\d{1,2})\\b(?!\\s*(?:am|pm|:)|,\\d)`,
      'gi',
    ),
    bare: false,
    read: ([words, hour]) => {
      // Nor breakfast at seven in the evening. But a sleepover's drop-off is at six.
      const isEarly =
        Number(hour) >= 5 && (/^breakfast/i.test(words) || (hour === '7' && /^drop/i.test(words)));
      return {
        time: Number(hour) >= 1 && Number(hour) <= 7 ? clock(Number(hour) + (isEarly ? 0 : 12), 0) : null,
      };
    },
  },
  {
    // `Sat 13 May, 8.45 kick off`. But `7.30` may be in either half of the day.
    pattern: new RegExp(`(?<!\\d${TO}|[$£€]\\s)${PLAIN_HOUR}${PLAIN_MINUTES}${NO_AMOUNT}`, 'gi'),
    bare: false,
    plain: true,
    read: (match, evening) => {
      const found = bareClock(match, evening);
      return found.time?.startsWith('07') ? null : found;
    },
  },
  {
    pattern: AT_HOUR,
    bare: false,
    plain: true,
    read: bareClock,
  },
];

/**
 * All times, by priority: of forms that share words the earlier one counts, `9am-3pm` and not the `3pm` in it. The plain ones
 * are read only where the `days` of the text are given.
 */
export function findTimes({ text, segments, segmentAt }: Layout, days?: readonly Span[]): TimeToken[] {
  /** Before which hour a sentence means the evening: dancing at 9.30 is in the morning, a quiz night isn't. */
  const eveningTo = remember((segment: number) => {
    const { start, end } = segments[segment] ?? { start: 0, end: 0 };
    const words = text.slice(start, end);
    return EVENING.test(words) ? (/\b(?:night|tonight|drinks)\b/i.test(words) ? 10 : 9) : 0;
  });
  // 1 where a day is written, 2 where a time is.
  const taken = new Uint8Array(text.length);
  for (const { start, end } of days ?? []) taken.fill(1, start, end);
  const behindDays = new Set(days?.map(({ end }) => end + text.slice(end, end + 3).search(/[\w\n]|$/)));
  const found = forms.flatMap(({ pattern, bare, plain = false, read }) => {
    const tokens: TimeToken[] = [];
    if (plain && !days) return tokens;
    for (const match of text.matchAll(pattern)) {
      if (/\btill?\s$|\buntil\s$/i.test(before(text, match.index, 6)) || /^(?:un)?till?\b/i.test(match[0]))
        continue;
      if (plain && COUNTS.test(before(text, match.index, 30))) continue;
      const own = segmentAt(match.index);
      // `Are you at practice tonight? It ends 7:15.` But a party from 10 to 12 is in the morning.
      const evening = (hour: number) =>
        days ? hour < eveningTo(own) || (hour < 8 && eveningTo(own - 1) > 0) : eveningTo(own) > 0;
      const found = read(match, evening, behindDays.has(match.index));
      // `Rehearsals have moved from 2pm to 3pm`
      const isMoved = found?.timeEnd && MOVED.test(before(text, match.index + match[0].search(/\d/), 60));
      const { time, timeEnd = null } = (isMoved ? { time: found.timeEnd! } : found) ?? {};
      const [start, end] = [match.index, match.index + match[0].length];
      if (!time || taken.subarray(start, end).some((by) => by > (plain ? 0 : 1))) continue;
      taken.fill(2, start, end);
      tokens.push({ start, end, time, timeEnd, bare, plain });
    }
    return tokens;
  });
  // `We play at 9:15 and again at 10:30.`
  return days ? found.toSorted((a, b) => Number(a.plain) - Number(b.plain) || a.start - b.start) : found;
}

/** `at 8.45`, with neither `am` nor `pm`. */
function bareClock([, hour, minute = '0']: readonly string[], evening: (hour: number) => boolean): Clock {
  return { time: bareHourTo24(Number(hour), Number(minute), evening) };
}

function bareRange(match: RegExpExecArray, evening: (hour: number) => boolean): Clock {
  // The second clock stands two groups behind the first.
  return inOrder(bareClock(match, evening).time, bareClock(match.slice(2), evening).time);
}

/** `9:30 - 14:00`: one late hour tells of which half of the day both are, and so do the two digits of `09:30`. */
function lateRange([, hour, minute, endHour, endMinute]: RegExpExecArray): Required<Clock> | null {
  if (hour!.length < 2 && Math.max(Number(hour), Number(endHour)) < 13) return null;
  return {
    time: clock(Number(hour), Number(minute)),
    timeEnd: clock(Number(endHour), Number(endMinute)),
  };
}

/** Of the day or of the night. */
function middle(word: string): TimeText {
  return word.toLowerCase() === 'midnight' ? '00:00' : '12:00';
}

/** A written hour and minute with `am`, `pm` or neither. */
export function parseTimeToken(hourStr: string, minStr?: string, ampm?: string): TimeText | null {
  const hour = Number(hourStr);
  const minute = Number(minStr ?? 0);
  if (!ampm) return clock(hour, minute);
  if (hour < 1 || hour > 12) return null;
  return clock((hour % 12) + (ampm.toLowerCase() === 'pm' ? 12 : 0), minute);
}

/** An hour that says neither `am` nor `pm`: 1 to 6 are in the afternoon, 7 to 11 in the morning unless it is an evening. */
function bareHourTo24(hour: number, minute: number, evening: (hour: number) => boolean): TimeText | null {
  const isLater = (hour >= 1 && hour <= 6) || (hour >= 7 && hour <= 11 && evening(hour));
  return clock(isLater ? hour + 12 : hour, minute);
}

function clock(hour: number, minute: number): TimeText | null {
  if (hour > 23 || minute > 59) return null;
  return `${String(hour).padStart(2, '0')}:${String(minute).padStart(2, '0')}`;
}

/** `14.30 - 4.00` ends at 16:00. */
function inOrder(time: TimeText | null, timeEnd: TimeText | null): Clock {
  if (!time || !timeEnd || timeEnd >= time) return { time, timeEnd };
  const [hour, minute] = timeEnd.split(':').map(Number);
  return { time, timeEnd: clock(hour! + 12, minute!) ?? timeEnd };
}

/** `19.07` may be the 19th of July; `14.30` can't, unless it is a piece of a longer date. */
function mayBeDate({ 0: { length }, index, input }: RegExpExecArray, minute: string): boolean {
  const end = index + length;
  return (
    (minute !== '00' && Number(minute) <= 12) ||
    /\d[./]$/.test(before(input, index, 2)) ||
    /^[./]\d/.test(input.slice(end, end + 2))
  );
}

/** Between a day and its own time: `Friday 19 March, from` 4pm. */
const LINK = /^[\s,@(:–-]*(?:(?:at|from|between|by|about|around)\s+)*$/i;
const LONGEST_LINK = 20;
/** What a comma adds to the way from a time to a date, in characters. */
const FAR = 60;

/** `Friday 11 June at 10`, `17 February, 7-9`: when it is, though the rules can't tell of which half of the day. */
export const UNREAD =
  /^[^\w\n]{0,3}(?:(?:at|from)\s)?(?:\d{1,2}(?:[:.]\d\d)?\s?[-–]\s?\d{1,2}(?:[:.]\d\d)?|(?<=at\s)\d{1,2}(?=[.,;!?)]|\n|$|\s(?:and|for|from|in|sharp|then|to)\b))\b(?![:.]\d|\s?(?:[ap]m|noon|mid|year|yr))/i;

/**
 * Gives each time to the date right before it, and then the others to the nearest date of their segment. When that has one
 * already, the time goes to none.
 */
export function attachTimes(
  layout: Layout,
  times: readonly TimeToken[],
  dates: readonly DateCandidate[],
): void {
  const { text, segmentAt } = layout;
  const ascending = dates.toSorted((a, b) => a.index - b.index);
  const starts = ascending.map(({ index }) => index);
  const cellEnds = Array.from(text.matchAll(/[\n|\t]/g), ({ index }) => index);
  const ownerOf = ({ start }: TimeToken): DateCandidate | undefined => {
    const date = ascending[placeOf(starts, start)];
    if (!date || start - date.end > LONGEST_LINK) return undefined;
    return segmentAt(date.index) === segmentAt(start) && LINK.test(text.slice(date.end, start))
      ? date
      : undefined;
  };
  const nearest = ({ start, end }: TimeToken): DateCandidate | undefined => {
    const place = placeOf(starts, start);
    // `Jan 12 hospital 10am, Jan 19 hair`
    const distance = (date: DateCandidate) => {
      const from = Math.min(date.end, end);
      const isApart = /[,;]/.test(text.slice(from, Math.min(Math.max(date.index, start), from + FAR)));
      return Math.abs(date.index - start) + (isApart ? FAR : 0);
    };
    return ascending
      .slice(Math.max(0, place), place + 2)
      .filter(({ index }) => segmentAt(index) === segmentAt(start))
      .toSorted((a, b) => distance(a) - distance(b) || bySpecificity(a, b))[0];
  };
  const attach = (token: TimeToken, date: DateCandidate | undefined): void => {
    if (!date || date.time) return;
    const { start, end, time, timeEnd, bare, plain } = token;
    date.time = time;
    date.timeEnd = timeEnd;
    if (plain && LINK.test(text.slice(date.end, start))) date.cutSpans = [{ start: date.end, end }];
    else if (start < date.index || plain) date.cutSpans = [{ start, end }];
    else if (bare) {
      const cellEnd = cellEnds[placeOf(cellEnds, start) + 1] ?? text.length;
      date.cutSpans = [{ start, end: cellEnd }];
    }
  };
  for (const token of times) attach(token, ownerOf(token));
  // `Your 08:05 sailing on 23 January will now leave at 11:30.`
  const isNew = ({ start }: TimeToken) => /\bnow\s(?:\w+\s){0,3}$/i.test(before(text, start, 30));
  for (const token of [...times.filter(isNew), ...times]) if (!ownerOf(token)) attach(token, nearest(token));

  shareTimes(text, ascending);
}

/** Between days that share a time: `Monday 8 and` `Tuesday 9 February, 3.30pm`. */
const JOIN = new RegExp(
  `^\\s*(?:,|,?\\s*(?:and|&|or))\\s*(?:on\\s+)?(?:the\\s+)?(?:${WEEKDAY}\\s*,?\\s*)?$`,
  'i',
);

/** A `rain date` has the hour of the day that it stands in for. */
const IN_PLACE = /\b(?:rain|snow|cold|reserve|back-?up)\s(?:date|day)\W*$/i;

function shareTimes(text: string, ascending: readonly DateCandidate[]): void {
  const isJoined = (place: number): boolean => {
    const [first, last] = ascending.slice(place, place + 2);
    if (!last || last.index - first!.end > FAR) return false;
    const between = text.slice(first!.end, last.index);
    return IN_PLACE.test(between) || (between.length < LONGEST_LINK && JOIN.test(between));
  };
  const share = (date: DateCandidate, { time, timeEnd }: DateCandidate): void => {
    if (!date.time && time) Object.assign(date, { time, timeEnd });
  };
  for (const [place, date] of [...ascending.entries()].toReversed())
    if (isJoined(place)) share(date, ascending[place + 1]!);
  for (const [place, date] of ascending.entries()) if (isJoined(place)) share(ascending[place + 1]!, date);
}

const IS_END =
  /^\W*(?:(?:please|parents)\s+)?(?:pick(?:ed)?[-\s]?up|collect|ends?\b|finish|(?:we(?:['’]re|\sare)\s)?open\s(?:\d|\w+day\b))|\b(?:each (?:morning|evening)|weeknights?)\b|^\D*\b(?<!\bat\s)(?:home|back|return\w*)(?:\s+to\s+school)?\s+(?:by|at|on)\b(?! popular)/i;

/** `Pick up Sunday at 10am` says nothing of when a sleepover begins, nor does `We're open 8 till 5.30`. */
function isOfAnother(words: string, day: DayText): boolean {
  const weekday = new RegExp(WEEKDAY, 'i').exec(words)?.[0];
  return IS_END.test(words) || (!!weekday && getWeekdayIndex(weekday) !== weekdayOf(referenceOf(day).day));
}

/** What stands below `RSVP by 29 January` is something else's time. */
const IS_DEADLINE = /\b(?:by|before|due(?:\s+(?:back|on))?)\W+(?:the\s+)?$/i;

/** A cell of a table: short, and no sentence. */
const LONGEST_CELL = 60;

/** `Both at` 7pm, `all sessions start at` 7pm: said of the days before it. */
const OF_ALL = /^\W*(?:both|all|each)(?: \w+)?(?: (?:are|is|starts?|begins?|runs?))?(?: (?:at|from))?\W*$/i;

/** `Bring a hat. Be at the gate by` 8.15: behind a sentence only an hour counts that says when to be there. */
const BE_THERE =
  /\b(?:be|arrive|come|dinner|eat|meet|gather|pick|drop|leaves?|departs?|doors|starts?|begins?|report)\b/i;

/** In lines: how far from its day an invitation may name its `Time:`. */
const NEAR = 6;

/**
 * A date without a time takes the one on the next line, or the one after a single short cell, or one nearby that is called so.
 * `taken` names the segments that belong to something else.
 */
export function attachTimesBelow(
  { text, segments, segmentAt }: Layout,
  times: readonly TimeToken[],
  dates: readonly DateCandidate[],
  taken: ReadonlySet<number>,
  asPhones: boolean,
): void {
  const firstTime = new Map(times.toReversed().map((token) => [segmentAt(token.start), token]));
  const wordsOf = ({ start, end }: Span) => text.slice(start, Math.min(end, start + LONGEST_CELL + 1)).trim();
  const below = (own: number, { date }: DateCandidate): TimeToken | undefined => {
    let isApart = false;
    // What the subject names is what the whole mail is about.
    const last = own + (!asPhones && own === 0 ? NEAR : 2);
    for (let next = own + 1; next <= last; next++) {
      const segment = segments[next];
      if (!segment || taken.has(next)) return undefined;
      const token = firstTime.get(next);
      const cell = wordsOf(segment);
      if (isOfAnother(cell, date)) return undefined;
      if (token) return isApart && !BE_THERE.test(text.slice(segment.start, token.end)) ? undefined : token;
      isApart = cell.length > LONGEST_CELL || /[.!?]$/.test(cell);
      if (isApart && asPhones) return undefined;
    }
    return undefined;
  };
  const given = new Set<TimeToken | undefined>();
  const called = (own: number): TimeToken | undefined => {
    for (const step of [1, -1])
      for (let next = own + step; Math.abs(next - own) <= NEAR; next += step) {
        const segment = segments[next];
        const words = segment ? wordsOf(segment) : '';
        // The day by which to answer has no time.
        if (!words || taken.has(next) || /^rsvp\b/i.test(words)) break;
        if (/^(?:what\s+)?time\b/i.test(words)) return firstTime.get(next) ?? firstTime.get(next + 1);
      }
    return undefined;
  };
  for (const [place, { start, time, timeEnd }] of firstTime) {
    const segment = segments[place];
    const lead = segment && text.slice(segment.start, start);
    if (!lead || taken.has(place) || !OF_ALL.test(lead)) continue;
    const above = dates
      .filter(({ index }) => segmentAt(index) < place && segmentAt(index) >= place - NEAR)
      .toSorted((a, b) => a.index - b.index);
    for (const date of above.slice(/both/i.test(lead) ? -2 : 0))
      if (!date.time) Object.assign(date, { time, timeEnd });
  }
  for (const date of dates) {
    if (date.time || UNREAD.test(text.slice(date.end, date.end + 30))) continue;
    const own = segmentAt(date.index);
    if (IS_DEADLINE.test(before(text, date.index, 12)) || CLOSED.test(wordsOf(segments[own]!))) continue;
    const lead = text.slice(segments[own]!.start, date.index).replace(/^\W*(?:when|date|day)\b/i, '');
    // Below the last `19 January: Photos` of a diary something else begins, unless that starts with the hour.
    const { end } = segments[own]!;
    const isRow = text[end - 1] === '\n' && hasWords(wordsOf({ start: date.end, end })) && !hasWords(lead);
    const isLast = isRow && taken.has(own - 1) && !/^\W*\d/.test(text.slice(end));
    const token = (isLast ? undefined : below(own, date)) ?? (hasWords(lead) ? undefined : called(own));
    if (!token || given.has(token)) continue;
    given.add(token);
    date.time = token.time;
    date.timeEnd = token.timeEnd;
  }
  shareTimes(
    text,
    dates.toSorted((a, b) => a.index - b.index),
  );
}
