// The name of the event that a date belongs to, read from the words around it. Everything is found by position: many
// lines of one letter begin with the same date words.
import { groupBy, layoutOf, placeOf, remember, type Layout, type Span } from './layout';
import {
  hasWords,
  isListingHeader,
  looksLikeDateRow,
  looksLikeScheduleRow,
  nameFromLine,
  sharesSignificantWord,
  significantWords,
  stripScheduleTail,
  tidyTitle,
  withoutConnectiveTail,
  withoutPlace,
  withoutPreamble,
  withoutTimes,
} from './wording';
import { crowdedLines } from './dates';
import type { DateCandidate } from './candidates';

const RSVP_TITLE_LENGTH = 44;
const LINES_BACK = 3;
const LINES_FORWARD = 4;

/** `Fwd: Re: Book Week` is `Book Week`. */
export function withoutReplyPrefixes(subject: string): string {
  return subject.trim().replace(/^(?:(?:fwd?|re)\s*:\s*)+/i, '');
}

/** The name of the event of one date of a text. */
export function titleForCandidate(
  text: string,
  cand: DateCandidate | null | undefined,
  fallback: string,
): string {
  if (!text || typeof cand?.index !== 'number') return fallback;
  return titleReader(layoutOf(text), [cand], fallback)(cand);
}

/** Names the event of each of a text's dates; `fallback` names those that nothing around them does. */
export function titleReader(
  layout: Layout,
  dates: readonly DateCandidate[],
  fallback: string,
): (date: DateCandidate) => string {
  const { text, lineAt } = layout;
  const lines = writtenLines(text);
  const lineStarts = lines.map(({ start }) => start);
  const lineReading = remember((place: number) => readLine(lines[place]!.text));
  // The days of one series stand in the same place and share their title.
  const byPlace = new Map(dates.map((date) => [date.index, date]));
  const spans = Array.from(byPlace.values(), ({ index, end }) => ({ start: index, end }));
  const spansOnLine = groupBy(spans, ({ start }) => lineAt(start).start);
  const crowded = crowdedLines(layout, spansOnLine);
  const crowdedTitle = remember((lineStart: number) => {
    const spans = spansOnLine.get(lineStart)!;
    const { start, end } = spans[0]!;
    const after = withoutSpans(text, { start: end, end: lineAt(end).end }, spans);
    return titleOnOwnLine(text.slice(lineStart, start), after);
  });

  const titleAt = remember((index: number) => titleOf(byPlace.get(index)!));
  return ({ index }) => titleAt(index);

  function titleOf(date: DateCandidate): string {
    const start = lineAt(date.index).start;
    const end = lineAt(date.end).end;
    const cuts = date.cutSpans ?? [];
    let title: string | null;
    if (crowded.has(start)) title = crowdedTitle(start);
    else {
      const before = withoutSpans(text, { start, end: date.index }, cuts);
      if (isReplyLine(before)) return replyTitle(fallback);
      title = titleOnOwnLine(before, withoutSpans(text, { start: date.end, end }, cuts));
    }
    return title ?? titleAround(placeOf(lineStarts, start - 1), placeOf(lineStarts, end) + 1) ?? fallback;
  }

  /** Looks at the lines above and below a date's line, `above` and `below` being the nearest. */
  function titleAround(above: number, below: number): string | null {
    const next = below < lines.length ? lineReading(below) : null;
    if (next && !next.isDateRow && !next.isScheduleRow && hasWords(next.title)) return next.title;
    return titleAbove(above) ?? titleBelow(below);
  }

  /** An invitation names the event above its date. */
  function titleAbove(nearest: number): string | null {
    const names: string[] = [];
    for (let place = nearest; place >= 0 && place > nearest - LINES_BACK; place--) {
      const { isDateRow, name } = lineReading(place);
      // The event before this one ends here, so the lines in between belong to it.
      if (isDateRow) return null;
      if (hasWords(name) && !isListingHeader(name)) names.push(name);
    }
    return names.find((name) => sharesSignificantWord(name, fallback)) ?? names[0] ?? null;
  }

  /** A table may put time, name and place below the date, each on a line of its own. */
  function titleBelow(nearest: number): string | null {
    for (let place = nearest; place < lines.length && place < nearest + LINES_FORWARD; place++) {
      const { isTime, isDateRow, isScheduleRow, title } = lineReading(place);
      if (isTime) continue;
      if (isDateRow) return null;
      if (!isScheduleRow && hasWords(title)) return title;
    }
    return null;
  }
}

/** The title that the date's own line gives, or null. `before` and `after` are its words without the schedule. */
function titleOnOwnLine(before: string, after: string): string | null {
  let words = `${before} ${after}`;
  const cells = /[|\t]/.test(words) ? namingCells(words) : [];
  const isRow = cells.length > 0;
  if (isRow) words = cells.join(' ');

  let title = tidyTitle(withoutPlace(stripScheduleTail(words)));
  if (!hasWords(title)) title = tidyTitle(words);
  if (isRow && significantWords(title).length === 0) {
    // `All: 10am Grandma visiting` is more than `All`.
    const whole = tidyTitle(withoutTimes(words));
    if (hasWords(whole)) title = whole;
  }
  if (!hasWords(title) || looksLikeDateRow(title) || looksLikeScheduleRow(title)) return null;
  return titleInProse(before) ?? title;
}

/** The cells of a table's row that hold more than dates and times. */
function namingCells(row: string): string[] {
  return row
    .split(/[|\t]+/)
    .map((cell) => cell.trim())
    .filter((cell) => hasWords(withoutTimes(cell)) && !looksLikeDateRow(cell));
}

/** `The Museum Excursion will take place on` Thursday: the name is what stands before the verb. */
function titleInProse(before: string): string | null {
  const clause = stripScheduleTail(before);
  const name = withoutConnectiveTail(clause);
  if (name === clause && !/\b(?:on|for)\s*[,:]?$/i.test(before.trimEnd().slice(-12))) return null;
  const title = tidyTitle(withoutPreamble(name));
  return hasWords(title) && title.includes(' ') ? title : null;
}

function isReplyLine(before: string): boolean {
  return /^rsvp\b[\s:,.\-–—]*(?:by|before|(?:due\s+)?on)?$/i.test(before.trim());
}

/** The date by which to answer an invitation to something else. */
function replyTitle(subject: string): string {
  const title = tidyTitle(withoutReplyPrefixes(subject), RSVP_TITLE_LENGTH);
  return hasWords(title) && !/^rsvp\b/i.test(title) ? `RSVP: ${title}` : 'RSVP';
}

interface WrittenLine {
  start: number;
  text: string;
}

/** The lines that aren't blank, trimmed. */
function writtenLines(text: string): WrittenLine[] {
  let start = 0;
  return text.split('\n').flatMap((line) => {
    const written = { start, text: line.trim() };
    start += line.length + 1;
    return written.text ? [written] : [];
  });
}

interface LineReading {
  isDateRow: boolean;
  isScheduleRow: boolean;
  /** Nothing but a time. */
  isTime: boolean;
  name: string;
  /** The name, or what the line says beside its time. */
  title: string;
}

function readLine(line: string): LineReading {
  const isTime = !hasWords(withoutTimes(line));
  // Nobody asks for the name of a date.
  if (looksLikeDateRow(line)) return { isDateRow: true, isScheduleRow: false, isTime, name: '', title: '' };
  const name = nameFromLine(line);
  return {
    isDateRow: false,
    isScheduleRow: looksLikeScheduleRow(line),
    isTime,
    name,
    title: hasWords(withoutPlace(stripScheduleTail(line))) ? name : tidyTitle(withoutTimes(line)),
  };
}

/** A stretch of the text with a blank in place of each of the given spans. */
function withoutSpans(text: string, { start, end }: Span, spans: readonly Span[]): string {
  const pieces: string[] = [];
  let from = start;
  for (const span of spans.toSorted((a, b) => a.start - b.start)) {
    if (span.end <= from || span.start >= end) continue;
    pieces.push(text.slice(from, span.start));
    from = span.end;
  }
  pieces.push(text.slice(from, end));
  return pieces.join(' ');
}
