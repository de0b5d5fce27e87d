import { EXPLICIT, findDates, referenceOf, type DateCandidate } from './candidates';
import { groupBy, layoutOf, type Layout } from './layout';
import { findPhrases, resolvePhrases } from './series';
import { attachTimes, attachTimesBelow, findTimes } from './times';
import type { DayText } from '../document/common';

/**
 * On a line with more dates than this, which is a page run together and no sentence, all of them share one list of cut
 * spans: one list for each would grow with the square of their number.
 */
export const CROWDED_LINE = 24;

/** The dates that a text states, in the order of the text, read from the day `todayISO`. */
export function extractDates(text: string | null | undefined, todayISO: DayText): DateCandidate[] {
  return datesOf(layoutOf(String(text ?? '')), todayISO);
}

export function datesOf(layout: Layout, todayISO: DayText): DateCandidate[] {
  const reference = referenceOf(todayISO);
  const found = findDates(layout, reference);
  const phrases = findPhrases(layout, reference);

  // The bare `Monday` of `every Monday` isn't next Monday too.
  const inPhrase = new Uint8Array(layout.text.length);
  for (const { start, end } of phrases) inPhrase.fill(1, start, end);
  const dates = found.filter(
    ({ specificity, index, end }) => specificity >= EXPLICIT || !inPhrase.subarray(index, end).includes(1),
  );

  const times = findTimes(layout);
  attachTimes(layout, times, dates);
  const taken = new Set([...dates.map(({ index }) => index), ...phrases.map(({ start }) => start)]);
  attachTimesBelow(layout, times, dates, new Set(Array.from(taken, layout.segmentAt)));
  return resolvePhrases(layout, reference, phrases, times, onceALine(layout, dates));
}

/**
 * Keeps one of the dates that name the same day and time on a line, and cuts the others on the line out of its title.
 * The same day on two lines is two events.
 */
function onceALine({ lineAt }: Layout, dates: readonly DateCandidate[]): DateCandidate[] {
  const lines = groupBy(dates, ({ index }) => lineAt(index).start);
  const kept = Array.from(lines.values(), (line) => {
    const best = groupBy(line.toSorted(byWeight), ({ date, time }) => `${date} ${time ?? ''}`);
    return Array.from(best.values(), ([first]) => first!);
  });
  for (const line of kept) cutSiblings(line);
  return kept.flat().toSorted((a, b) => a.index - b.index);
}

function byWeight(a: DateCandidate, b: DateCandidate): number {
  return b.specificity - a.specificity || a.index - b.index;
}

function cutSiblings(line: readonly DateCandidate[]): void {
  const spans = line.map(({ index, end }) => ({ start: index, end }));
  for (const [place, date] of line.entries()) {
    if (line.length > CROWDED_LINE) date.cutSpans = spans;
    else if (line.length > 1) date.cutSpans = [...(date.cutSpans ?? []), ...spans.toSpliced(place, 1)];
  }
}
