// What a weekday means that stands alone: the coming one, that of a week which the text names, or that of every week.
import { dayOfNumber, weekdayOf } from '../days';
import {
  before,
  bySpecificity,
  EXPLICIT,
  nextMonday,
  nextWeekday,
  referenceOf,
  TODAY,
  WEEKDAY_ONLY,
  type DateCandidate,
  type Reference,
} from './candidates';
import { groupBy, remember, type Layout } from './layout';
import { getWeekdayIndex, WEEKDAY } from './words';

/** A date with what stands around it. */
export interface Mention {
  date: DateCandidate;
  day: number;
  /** The sixty characters before it, and the hundred behind it. */
  lead: string;
  tail: string;
  /** Where its line starts, and which sentence it is in. */
  line: number;
  segment: number;
}

const LONGEST_LABEL = 30;

/** Before the day with which a week begins. */
export const WEEK_OF =
  /\b(?:w\W?[cb]|week(?:\s\d{1,2})?(?:\s(?:commencing|beginning|starting|of|from))?)\W*$/i;
const WEEK_HEADING = /^.{0,40}?\b(?:(?:this|(next))\s+week|week\s+ahead|coming\s+up)\b.{0,40}$/gim;
/**
 * `Next week we have swimming on Tuesday and a test on Friday` speaks of that week's, and so does each line right below
 * `Next week:` that names a weekday.
 */
const NEXT_WEEK = new RegExp(
  `\\bnext\\s+week(?:(?:\\s*:|(?<=^\\W*next\\s+week))\\W*\\n(?:.{0,80}${WEEKDAY}.{0,80}(?:\\n|$))+|(?:(?!\\b(?:but|so|because)\\b)[^.!?;\\n])*)`,
  'gim',
);

/**
 * Below `Week commencing 11 January` or `Next week:` a line that begins with `Tuesday` speaks of that week's, and below
 * `Camp: 3 to 5 March` the `Return: Fri 3pm` of the camp's.
 */
export function inTheirWeeks(
  { text, lineAt, segmentAt }: Layout,
  found: readonly DateCandidate[],
  { day }: Reference,
): Mention[] {
  const headings = [
    ...found
      .map(({ index, date, dateEnd = date, specificity }) => {
        const [from, to] = [referenceOf(date).day, referenceOf(dateEnd).day];
        const isWeek = specificity >= EXPLICIT && WEEK_OF.test(before(text, index, 24));
        return { index, from, to: isWeek ? from + 6 : to };
      })
      .filter(({ from, to }) => to > from && to < from + 7),
    ...Array.from(text.matchAll(WEEK_HEADING), ({ index, 1: next }) => {
      const from = next ? nextMonday(day) : day;
      return { index, from, to: from + 6 };
    }),
  ].toSorted((a, b) => a.index - b.index);
  // Clubs that `start w/c 11 January and finish w/c 15 March` are held from the first on.
  const weeks = Array.from(
    groupBy(headings, ({ index }) => lineAt(index).start).values(),
    ([first]) => first!,
  ).toReversed();
  const nextWeeks = Array.from(text.matchAll(NEXT_WEEK), ({ 0: { length }, index }) => ({
    index,
    end: index + length,
  }));
  return besideOthers(text, behindOthers(text, found)).map((date) => {
    const { index, end, raw, specificity } = date;
    const line = lineAt(index).start;
    const words = text.slice(line, Math.min(end, line + LONGEST_LABEL));
    // Also the second one of `Thursday: Throwback Thursday`.
    const [first = ''] = /\w+/.exec(words.replace(/^\W*\w+:\s*(?=\w+$)/, '')) ?? [];
    const isListed =
      specificity === WEEKDAY_ONLY &&
      getWeekdayIndex(first) === getWeekdayIndex(raw) &&
      !/^['’]s/.test(text.slice(end, end + 2));
    const isNext =
      specificity === WEEKDAY_ONLY && nextWeeks.some((next) => next.index < index && index < next.end);
    const listed = isListed ? weeks.find((heading) => heading.index < index) : undefined;
    const week = isNext ? { from: nextMonday(day), to: nextMonday(day) + 6 } : listed;
    const inWeek = week ? nextWeekday(raw, week.from) : Infinity;
    const own = week && inWeek <= week.to ? { ...date, date: dayOfNumber(inWeek) } : date;
    return {
      date: own,
      day: referenceOf(own.date).day,
      lead: before(text, index, 60),
      tail: text.slice(end, end + 100),
      line,
      segment: segmentAt(index),
    };
  });
}

const ON_THE = /\bon\sthe\s$/i;
export const HOME =
  /(?:\b(?:pick(?:ed)?[-\s]?up|collect|return(?=\s(?:$|home|on|to\b))|(?:be|are|get|go|come|bring|drive|fly)\s(?:\w+\s)?(?:home|back)(?!\sto\syou))|(?<=[.!?\n]\s?)back)(?:\s+[\w:]+){0,5}\s*$/i;
/** Of children. `Please bring the slip back` is said of a day before the trip. */
const DROP_OFF =
  /\b(?:drop|bring)(?:[-\s]off|\s(?!(?:an?|any|our|your|the(?!\s(?:boys|children|girls|kids)))\b)(?:\w+\s){1,3}(?:off|back|home))(?:\sto\s\w+)?\s(?:on\s)?$/i;
/** Between a date and its end: nothing but an hour. */
const UNTIL = /^(?:[^a-z\n]|(?:at|from|[ap]m)\b){0,20}(?:until|till?|to|[-–])\s$/i;
const HOUR = /\d(?::\d\d|\s?[ap]m)\b/i;

/**
 * `Camp is from 1 to 5 March, with a show on the Friday`, `We leave on Friday 5 March and are back on Sunday at 2pm`, `They are
 * with Ben from Friday 5 March at 6pm until Sunday at 5pm`: a day soon behind the one named before it, though other weeks come
 * first.
 */
function behindOthers(text: string, found: readonly DateCandidate[]): DateCandidate[] {
  const dates = found.toSorted((a, b) => a.index - b.index);
  const dayOf = ({ date }: DateCandidate) => referenceOf(date).day;
  return dates.map((date, place) => {
    const last = dates[place - 1];
    const lead = before(text, date.index, 60);
    const isThe = ON_THE.test(lead);
    const isUntil = !!last && last.specificity >= EXPLICIT && UNTIL.test(text.slice(last.end, date.index));
    const [isHome = isUntil ? ' ' : ''] = HOME.exec(lead) ?? DROP_OFF.exec(lead) ?? [];
    const hasHour = HOUR.test(isHome + text.slice(date.end, date.end + 20));
    if (date.specificity !== WEEKDAY_ONLY || !last || !(isThe || (isHome && hasHour))) return date;
    const day = nextWeekday(date.raw, dayOf(last));
    const reach = isHome ? (isThe || isUntil ? 6 : 2) : 0;
    const end = Math.max(dayOf(last) + reach, referenceOf(last.dateEnd ?? last.date).day);
    // `On the Tuesday` may be one that was named before.
    const isNamed = dates.findIndex((other) => weekdayOf(dayOf(other)) === weekdayOf(day)) < place;
    if (isNamed || day > end) return date;
    const specificity = Math.max(TODAY + 1, Math.min(EXPLICIT, last.specificity));
    return { ...date, date: dayOfNumber(day), specificity };
  });
}

const AND = /^\s*(?:,|and|&|or|to|-|–)\s*$/i;

/** Both days of `next Tuesday and Wednesday` are in that week, and so are those of `Monday and Tuesday next week`. */
function besideOthers(text: string, found: readonly DateCandidate[]): DateCandidate[] {
  const dates = found.toSorted((a, b) => a.index - b.index);
  const follow = (place: number, other: DateCandidate | undefined, from: number): void => {
    const date = dates[place]!;
    if (date.specificity !== WEEKDAY_ONLY || !other) return;
    if (other.specificity <= TODAY || other.specificity >= EXPLICIT) return;
    const [first, second] = from > 0 ? [other, date] : [date, other];
    if (!AND.test(text.slice(first.end, second.index))) return;
    const day = nextWeekday(date.raw, referenceOf(other.date).day + from);
    dates[place] = { ...date, date: dayOfNumber(day), specificity: other.specificity };
  };
  for (const place of dates.keys()) follow(place, dates[place - 1], 1);
  for (const place of [...dates.keys()].toReversed()) follow(place, dates[place + 1], -7);
  return dates.toSorted(bySpecificity);
}

/** Between days: nothing but hours, and only a few of them. */
const ONLY_HOURS = /^(?:[^a-z]|(?:and|or|on|to|till?|until|through|[ap]m|noon|late|closed)\b){0,40}$/i;

/** `Thursday 6pm, Friday 6pm and Saturday 10am` are rehearsals. A shop says until when it is open, too. */
const ONE_HOUR = /^,?\s*(?:at\s+)?\d{1,2}(?:[:.]\d\d)?\s?[ap]m\b(?!\s?(?:[-–]|to\b|till?\b|until\b))/i;

/**
 * The weekdays that are those of every week: `Mon-Fri 9-5, Sat 9-1`, `Tuesday and Thursday`. But `Saturday and Sunday` may be
 * the coming ones, and `Tuesday and Thursday this week` are.
 */
export function weeklyDays({ text, segments }: Layout, mentions: readonly Mention[]): Set<Mention> {
  const isOfOneWeek = remember((segment: number) => {
    const { start, end } = segments[segment]!;
    return /\b(?:this|next)\s+week/i.test(text.slice(start, end));
  });
  const alone = mentions.filter(
    ({ date, segment }) => date.specificity === WEEKDAY_ONLY && !isOfOneWeek(segment),
  );
  const isWeekly = (row: readonly Mention[]): boolean => {
    const [first, second, third] = row;
    if (row.every(({ tail }) => ONE_HOUR.test(tail))) return false;
    if (!first || !second || third) return !!third;
    const isNext = (second.day - first.day + 7) % 7 === 1;
    return !isNext && second.day !== first.day && first.line === second.line;
  };
  return new Set(rowsOf(text, alone).filter(isWeekly).flat());
}

/** The days below `Christmas hours`, each with nothing but its own, or `closed`. */
export function openingDays({ text }: Layout, mentions: readonly Mention[]): Set<Mention> {
  const isOpening = ([first, , third, ...more]: Mention[]): boolean => {
    if (!first || !third) return false;
    const words = text.slice(first.date.end, (more.at(-1) ?? third).date.end + 10);
    return (
      /\bclosed\b/i.test(words) || /\b(?:opening times|hours)\b/i.test(before(text, first.date.index, 40))
    );
  };
  return new Set(rowsOf(text, mentions).filter(isOpening).flat());
}

/** Days that follow each other with nothing but hours between them. */
function rowsOf(text: string, mentions: readonly Mention[]): Mention[][] {
  const rows: Mention[][] = [];
  let last: Mention | undefined;
  for (const mention of mentions.toSorted((a, b) => a.date.index - b.date.index)) {
    if (last && ONLY_HOURS.test(text.slice(last.date.end, mention.date.index))) rows.at(-1)!.push(mention);
    else rows.push([mention]);
    last = mention;
  }
  return rows;
}
