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
import { STREET } from './words';
import { SERIES, type DateCandidate } from './candidates';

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
  asPhones = true,
): (date: DateCandidate) => string {
  const { text, lineAt, segments, segmentAt } = layout;
  const lines = writtenLines(text);
  const lineStarts = lines.map(({ start }) => start);
  const lineReading = remember((place: number) => {
    const { start, text: written } = lines[place]!;
    const own = (!asPhones && spansOnLine.get(start)) || [];
    const line = own.length > 0 ? withoutSpans(text, { start, end: lineAt(start).end }, own).trim() : written;
    const reading = readLine(line);
    const isNameless = ASKS.test(line) || ADDRESS.test(line) || NO_TITLE.test(reading.title);
    return !asPhones && isNameless ? NAMELESS : reading;
  });
  /** A line with a date of its own names nothing else, unless it is the subject. */
  const isOfAnother = (place: number) => !asPhones && place > 0 && spansOnLine.has(lines[place]!.start);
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

  const titleAt = remember((index: number) => {
    const date = byPlace.get(index)!;
    if (asPhones) return titleOf(date);
    const name = nameOf(date);
    return name === fallback ? fallback : (plainTitle(name, fallback) ?? fallback);
  });
  return ({ index }) => titleAt(index);

  function titleOf(date: DateCandidate): string {
    const { start, end } = lineOf(date);
    const title = crowded.has(start) ? crowdedTitle(start) : titleWithin(date, { start, end });
    return title ?? titleAround(start, end) ?? fallback;
  }

  /** A date's own sentence names it better than the next one on its line. */
  function nameOf(date: DateCandidate): string {
    const { start, end } = lineOf(date);
    const sentence = segments[segmentAt(date.index)];
    if (crowded.has(start) || !sentence) return titleOf(date);
    const before = withoutSpans(text, { start: sentence.start, end: date.index }, date.cutSpans ?? []);
    if (asksForReply(/^by\b/i.test(date.raw) ? `${before} by` : before)) return replyTitle(fallback);
    // Whoever asks "Can Ava come?" has said in the subject to what.
    if (text[sentence.end - 1] === '?') return fallback;
    return (
      titleOfGroup(date, sentence) ??
      titleWithin(date, sentence) ??
      titleWithin(date, { start, end: sentence.end }) ??
      titleAround(start, end) ??
      titleWithin(date, { start, end }) ??
      fallback
    );
  }

  /** Behind the date of a sports day `(reserve date 2 July)` names itself. */
  function titleOfGroup(date: DateCandidate, sentence: Span): string | null {
    const lead = text.slice(sentence.start, date.index);
    const open = lead.lastIndexOf('(');
    const start = sentence.start + open;
    const isSecond = date.cutSpans?.some(({ end }) => end > sentence.start && end <= start);
    return isSecond && !lead.includes(')', open)
      ? titleWithin(date, { start: start + 1, end: date.end })
      : null;
  }

  function lineOf({ index, end }: DateCandidate): Span {
    return { start: lineAt(index).start, end: lineAt(end).end };
  }

  function titleWithin(
    { index, end, specificity, cutSpans = [] }: DateCandidate,
    place: Span,
  ): string | null {
    const before = withoutSpans(text, { start: place.start, end: index }, cutSpans);
    if (isReplyLine(before)) return replyTitle(fallback);
    const after = withoutSpans(text, { start: end, end: place.end }, cutSpans);
    // Behind another date of the sentence begins what belongs to this one. A series has cut out only its own words.
    const other = Math.max(0, ...cutSpans.map((span) => (span.end <= index ? span.end : 0)));
    const own = withoutTimes(text.slice(Math.max(place.start, other), index)).replace(OPENING, '');
    if (!asPhones && specificity !== SERIES && other > place.start && hasWords(tidyTitle(own))) {
      const title = titleOnOwnLine(own, '');
      if (title) return title;
    }
    return titleOnOwnLine(
      before,
      after,
      asPhones ? before : before.replace(/\s(?:on|from|by)(?:\s*|\s{2,},[^]*)$/i, ''),
    );
  }

  /** Looks at the lines above and below a date's line. */
  function titleAround(start: number, end: number): string | null {
    const above = placeOf(lineStarts, start - 1);
    const below = placeOf(lineStarts, end) + 1;
    const next = below < lines.length && !isOfAnother(below) ? lineReading(below) : null;
    const heading = asPhones ? '' : headingAt(above);
    if (heading && !sharesSignificantWord(next?.title ?? '', fallback)) return heading;
    if (next && !next.isDateRow && !next.isScheduleRow && hasWords(next.title)) return next.title;
    return titleAbove(above) ?? titleBelow(below);
  }

  /** The line above the date of an invitation, where it says what the subject says and no date before it may have this name. */
  function headingAt(above: number): string {
    const name = above > 0 && dates.length <= 2 ? lineReading(above).name : '';
    if (/\bnews/i.test(fallback) || !sharesSignificantWord(name, fallback)) return '';
    const isOther = [1, 2, 3].some((back) => above > back && lineReading(above - back).isDateRow);
    return isOther ? '' : name;
  }

  /** An invitation names the event above its date. */
  function titleAbove(nearest: number): string | null {
    const names: string[] = [];
    for (let place = nearest; place >= 0 && place > nearest - LINES_BACK; place--) {
      const { isDateRow, name } = lineReading(place);
      // The event before this one ends here, so the lines in between belong to it.
      if (isDateRow) return null;
      if (isOfAnother(place)) break;
      if (hasWords(name) && !isListingHeader(name)) names.push(name);
    }
    return names.find((name) => sharesSignificantWord(name, fallback)) ?? names[0] ?? null;
  }

  /** A table may put time, name and place below the date, each on a line of its own. */
  function titleBelow(nearest: number): string | null {
    for (let place = nearest; place < lines.length && place < nearest + LINES_FORWARD; place++) {
      const { isTime, isDateRow, isScheduleRow, title } = lineReading(place);
      if (isTime) continue;
      if (isDateRow || isOfAnother(place)) return null;
      if (!isScheduleRow && hasWords(title)) return title;
    }
    return null;
  }
}

/** The title that the date's own line gives, or null. `before` and `after` are its words without the schedule. */
function titleOnOwnLine(before: string, after: string, lead = before): string | null {
  let words = `${lead} ${after}`;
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
  return /^rsvp\b[\s:,.|\-–—]*(?:by|before|(?:due\s+)?on)?$/i.test(before.trim());
}

/** What a date before it leaves in front of the next one's name: `about` midday `and`. */
const OPENING = /^\W*(?:(?:at|from|about|around)\b\W*)?(?:(?:and|but|then)\b)?/i;

const ASKS =
  /^(?:(?:please|kindly|can|could|would|you)\s+)*(?:rsvp|reply|respond|confirm|let\s+\w+(?:\s+\w+)?\s+know)\b/i;

/** `Please let us know by` Friday, also behind `2-4pm,`. */
function asksForReply(before: string): boolean {
  const clause = before.split(/[,;]/).at(-1)!.trim().replace(/^\W+/, '');
  return isReplyLine(clause) || (ASKS.test(clause) && /\b(?:by|before)(?:\s+\w+)?$/i.test(clause));
}

const PREAMBLE =
  /^(?:(?:updated\s+)?invitation:|and|(?:please\s+)?don['’]t\s+forget(?:\s+(?:that\s+)?it['’]s)?|(?:.{0,60}\b)?(?:come|join\s+(?:us|me)|invited?(?:\s+you)?)\s+(?:to|for)|on|is|are|that\s+(?:it\s+)?(?:is|are)(?:\s+(?:an?|the))?)\s+/i;
const NO_TITLE =
  /^(?:\(|[$£€]\d|(?:it\s+(?:is|was)|ha(?:s|ve)\s+been|will\s+be)\b|(?:will|both|all|now(?:\s+it['’]s)?)$|\w+\s+o['’]clock\b|(?:the\s+)?(?:next|new|following)\s+(?:one|meeting|date|time)\b[:\s\d.]*$|(?:the\s+)?first\s+(?:lesson|class|session)$|(?:call|show|performance|kick[-\s]?off|works|fine)(?:\s+time)?!?$|(?:is|are|on|and)\s*,|(?:my|our|his|her|their|at|till?|until|from|to|by|in)\s|(?:please\s+)?(?:join\s+(?:us|me)|come(?:\s+(?:along|over|round|around))*)$)/i;

/** Of `12-3 Annual BBQ`, but not of `5-11 year olds`. */
const LEADING_HOURS = /^[\s,]*(?:\d{1,2}(?:[:.]\d\d)?\s?[-–]\s?\d{1,2}(?:[:.]\d\d)?\s(?!ye?a?r))?/i;

/** `, 1-2.30`, and what a date leaves between two commas. */
const BARE_HOURS = /[,:](?=\s?,)|,\s?\d{1,2}(?:[:.]\d\d)?\s?[-–]\s?\d{1,2}(?:[:.]\d\d)?$|\snow$|\s?@$/gi;

/** `Please join us for Mia's christening` is `Mia's christening`. Null for what is no name: `my party`, `till late`. */
function plainTitle(title: string, subject: string): string | null {
  const whole = withoutReplyPrefixes(title);
  const words = /^\d/.test(whole) ? withoutTimes(whole).replace(LEADING_HOURS, '') : whole;
  const said = tidyTitle(
    withoutHalfGroup(words.replace(PREAMBLE, ''))
      .replace(BARE_HOURS, '')
      .replace(/ ?\| ?/g, ' '),
  );
  const name = withoutConnectiveTail(said);
  // The subject says which "Trials will be held".
  if (name !== said && !name.includes(' ') && sharesSignificantWord(name, subject)) return null;
  return hasWords(name) && !NO_TITLE.test(name) ? name : null;
}

/** Up to a bracket that has lost the other one to a date. */
function withoutHalfGroup(title: string): string {
  let open = -1;
  for (let at = 0; at < title.length; at++) {
    if (title[at] === '(') open = at;
    else if (title[at] === ')' && open < 0) return title.slice(0, at);
    else if (title[at] === ')') open = -1;
  }
  return open < 0 ? title : title.slice(0, open);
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

const ADDRESS = new RegExp(`^\\d{1,5}[a-z]?\\s+(?:[\\w'.-]+\\s+){1,4}${STREET}`, 'i');
/** A line that only says where, or by when to answer. */
const NAMELESS: LineReading = { isDateRow: false, isScheduleRow: true, isTime: false, name: '', title: '' };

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
