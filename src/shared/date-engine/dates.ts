import { findDates } from './appointments';
import { EXPLICIT, referenceOf, type DateCandidate } from './candidates';
import { groupBy, layoutOf, type Layout } from './layout';
import { findPhrases, resolvePhrases } from './series';
import { attachTimes, attachTimesBelow, findTimes } from './times';
import type { DayText } from '../document/common';

const LABEL_LENGTH = 12;

/** The dates that a text states, in the order of the text, read from the day `todayISO`. */
export function extractDates(text: string | null | undefined, todayISO: DayText): DateCandidate[] {
  return datesOf(layoutOf(String(text ?? '')), todayISO);
}

export function datesOf(
  layout: Layout,
  todayISO: DayText,
  monthFirst = false,
  asPhones = true,
): DateCandidate[] {
  const reference = { ...referenceOf(todayISO), monthFirst };
  const { dates: found, off, notHeld } = findDates(layout, reference);
  const phrases = findPhrases(layout, reference);

  // The bare `Monday` of `every Monday` isn't next Monday too.
  const inPhrase = new Uint8Array(layout.text.length);
  for (const { start, end } of phrases) inPhrase.fill(1, start, end);
  const dates = found.filter(
    ({ specificity, index, end }) => specificity >= EXPLICIT || !inPhrase.subarray(index, end).includes(1),
  );

  const days = [...found, ...off].map(({ index, end }) => ({ start: index, end }));
  const times = findTimes(layout, asPhones ? undefined : days);
  // What a date that is off says beside it is its own.
  attachTimes(layout, times, [...dates, ...off]);
  const taken = new Set([
    ...[...dates, ...off].map(({ index }) => index),
    ...phrases.map(({ start }) => start),
  ]);
  attachTimesBelow(layout, times, dates, new Set(Array.from(taken, layout.segmentAt)), asPhones);
  const isOff = new Set(off);
  const all = onceALine(layout, [...withEnds(layout, dates), ...off]).filter((date) => !isOff.has(date));
  return resolvePhrases(layout, reference, phrases, times, all, notHeld);
}

/** `Ends: Saturday 4pm` below a date says how long that lasts, and `Saturday, October 10` below `OCT 10` when it begins. */
function withEnds({ text }: Layout, dates: DateCandidate[]): DateCandidate[] {
  const ascending = dates.toSorted((a, b) => a.index - b.index);
  return ascending.filter((date, place) => {
    const start = ascending[place - 1];
    const isAgain = start?.date === date.date && start.specificity === 90 && date.specificity === 100;
    if (isAgain && !start.time && !/[a-z]/i.test(text.slice(start.end, date.index))) {
      Object.assign(start, { time: date.time, timeEnd: date.timeEnd });
      return false;
    }
    const lead = text.slice(Math.max(0, date.index - LABEL_LENGTH), date.index);
    if (!start || !/(?:^|\n)\s*ends?\s*:\s*$/i.test(lead) || date.date < start.date) return true;
    if (date.date > start.date) start.dateEnd = date.date;
    else start.timeEnd = date.time;
    return false;
  });
}

/**
 * Keeps one of the dates that name the same day and time on a line, and cuts the others on the line out of its title.
 * The same day on two lines is two events.
 */
function onceALine(layout: Layout, dates: readonly DateCandidate[]): DateCandidate[] {
  const lines = groupBy(dates, ({ index }) => layout.lineAt(index).start);
  for (const [start, line] of lines) {
    const best = groupBy(line.toSorted(byWeight), ({ date, time }) => `${date} ${time ?? ''}`);
    const kept = Array.from(best.values(), ([first]) => first!);
    lines.set(start, kept);
  }
  const crowded = crowdedLines(layout, lines);
  for (const [start, line] of lines) cutSiblings(line, crowded.has(start));
  return [...lines.values()].flat().toSorted((a, b) => a.index - b.index);
}

function byWeight(a: DateCandidate, b: DateCandidate): number {
  return b.specificity - a.specificity || a.index - b.index;
}

function cutSiblings(line: readonly DateCandidate[], isCrowded: boolean): void {
  const spans = line.map(({ index, end }) => ({ start: index, end }));
  for (const [place, date] of line.entries()) {
    if (isCrowded) date.cutSpans = spans;
    else if (line.length > 1) date.cutSpans = [...(date.cutSpans ?? []), ...spans.toSpliced(place, 1)];
  }
}

/** Naming each date of a line on its own reads the line once for each. No letter needs more characters read than these. */
const MOST_READING = 500_000;

/**
 * The lines, given by their starts with what stands on them, for which that is too much: a book run together and no
 * letter. Their dates share one title and one list of cut spans.
 */
export function crowdedLines(
  { lineAt }: Layout,
  lines: ReadonlyMap<number, readonly unknown[]>,
): ReadonlySet<number> {
  const crowded = new Set<number>();
  let reading = 0;
  for (const [start, { length }] of lines) {
    const more = (length - 1) * (lineAt(start).end - start);
    if (reading + more > MOST_READING) crowded.add(start);
    else reading += more;
  }
  return crowded;
}
