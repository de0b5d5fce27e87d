import { datesOf } from './dates';
import { groupBy, layoutOf, remember } from './layout';
import { withoutAbbreviations, withoutLabels } from './labels';
import { isName, titleReader, withoutReplyPrefixes } from './titles';
import { before, SERIES, type DateCandidate } from './candidates';
import { sharesSignificantWord } from './wording';
import type { DayText, TimeText } from '../document/common';

/** A date of an e-mail with a name, offered for the calendar. */
export interface DateProposal {
  /** Of a range or a series: its first day. */
  date: DayText;
  dateEnd: DayText | null;
  time: TimeText | null;
  timeEnd: TimeText | null;
  title: string;
  /** What the e-mail says there, for a parent to check. */
  context: string;
  raw: string;
  index: number;
  weekdayMismatch: boolean;
  // A series without an end.
  recurring?: 'weekdays';
  byWeekday?: number[];
  recEvery?: number;
}

const QUOTE_LENGTH = 260;
const QUOTE_LINES = 3;
/** How far behind its date a quote may run. */
const QUOTE_REACH = 220;
/** More than a quote needs of a line without end. */
const QUOTE_SOURCE = 1000;

interface Reading {
  /** With the titles that the phones give them. */
  asPhones?: boolean;
  /** The family writes 4/9 for the 9th of April. */
  monthFirst?: boolean;
}

/**
 * The calendar entries that a text proposes, read from the day `todayISO`. `fallbackTitle`, as a rule the e-mail's subject,
 * names the dates that nothing in the text names.
 */
export function proposalsFromText(
  text: string | null | undefined,
  todayISO: DayText,
  fallbackTitle?: string | null,
  { asPhones = false, monthFirst = false }: Reading = {},
): DateProposal[] {
  const written = String(text ?? '');
  const layout = layoutOf(withoutAbbreviations(written, asPhones));
  const fallback = withoutReplyPrefixes(String(fallbackTitle ?? '')).trim() || 'Event';
  const dates = datesOf(layout, todayISO, monthFirst, asPhones).filter(
    (date) =>
      date.date !== todayISO || isMore(date) || /\btoday\W*$/i.test(before(layout.text, date.index, 12)),
  );
  const named = layoutOf(asPhones ? written : withoutLabels(layout.text));
  const titleOf = titleReader(named, dates, fallback, asPhones);
  const rows = [...groupBy(dates, ({ index }) => layout.lineAt(index).start)];

  const proposals = new Map<string, DateProposal>();
  for (const [place, [rowStart, datesInRow]] of rows.entries()) {
    const nextRow = rows[place + 1]?.[0] ?? layout.text.length;
    const quote = remember((end: number) => quoteOf(written.slice(rowStart, end)));
    for (const date of datesInRow) {
      const title = titleOf(date).trim() || fallback;
      const key = `${date.date}|${date.time ?? ''}|${title.toLowerCase()}`;
      // Subject and body often state the same event.
      if (proposals.has(key)) continue;
      const quoteEnd = quoteEndOf(layout.text, rowStart, date.end, nextRow);
      proposals.set(key, proposalOf(date, title, quote(quoteEnd)));
    }
  }
  const all = [...proposals.values()];
  return asPhones ? all : withSubject(all, layout.lineAt(0).end);
}

/** The subject says `Sports day on 18 June`, and the e-mail below it at what hour. */
function withSubject(dates: readonly DateProposal[], end: number): DateProposal[] {
  const below = dates.filter(({ index }) => index > end);
  const names = new Map<DateProposal, string>();
  const apart = dates.filter((one) => {
    if (one.index > end) return true;
    // But `The cake sale is on 18 June, too` is another event.
    const isOther = ({ title }: DateProposal) => isName(title) && !sharesSignificantWord(title, one.title);
    const same = below.filter(
      (other) =>
        other.date === one.date &&
        other.dateEnd === one.dateEnd &&
        other.recurring === one.recurring &&
        (other.time === one.time ? !isOther(other) : !one.time),
    );
    if (same.length === 1 && isName(one.title)) names.set(same[0]!, one.title);
    return same.length === 0;
  });
  return apart.map((one) => ({ ...one, title: names.get(one) ?? one.title }));
}

/**
 * `Book today!`, `Newsletter of 1 January`: the mail's own day is an appointment only with an hour, or where something begins
 * that runs for days or comes every week.
 */
function isMore({ time, dateEnd, specificity }: DateCandidate): boolean {
  return !!time || !!dateEnd || specificity === SERIES;
}

function proposalOf(candidate: DateCandidate, title: string, context: string): DateProposal {
  const { date, dateEnd = null, time, timeEnd, raw, index, weekdayMismatch } = candidate;
  const proposal = { date, dateEnd, time, timeEnd, title, context, raw, index, weekdayMismatch };
  const { recurring, byWeekday, recEvery } = candidate;
  return recurring ? { ...proposal, recurring, byWeekday, recEvery } : proposal;
}

/** What a text says at one of its dates. The quote ends before `boundPos`, where another row with a date begins. */
export function contextForCandidate(
  text: string,
  cand: DateCandidate | null | undefined,
  boundPos?: number | null,
): string {
  if (!text || typeof cand?.index !== 'number') return '';
  const { start } = layoutOf(text).lineAt(cand.index);
  return quoteOf(text.slice(start, quoteEndOf(text, start, cand.end, boundPos ?? text.length)));
}

function quoteEndOf({ length }: string, rowStart: number, dateEnd: number, nextRow: number): number {
  return Math.min(nextRow > dateEnd ? nextRow : length, dateEnd + QUOTE_REACH, rowStart + QUOTE_SOURCE);
}

/** Up to three lines in one. */
function quoteOf(source: string): string {
  const words = source
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
    .slice(0, QUOTE_LINES)
    .join(' · ')
    .replace(/\s+/g, ' ');
  return words.length > QUOTE_LENGTH ? `${words.slice(0, QUOTE_LENGTH - 1)}…` : words;
}
