// The name of the event that a date belongs to, read from the words around it. Everything is found by position: many
// lines of one letter begin with the same date words.
import { groupBy, layoutOf, placeOf, remember, type Layout, type Span } from './layout';
import {
  CLOSED,
  EVENT,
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
import { MONTH, STREET, WEEKDAY } from './words';
import { SERIES, type DateCandidate } from './candidates';

const RSVP_TITLE_LENGTH = 44;
/** With more of them a mail is a list, of which the subject names none. */
const MOST_DATES = 4;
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
    const line = lines[place]!.text;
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

  const isShort = new Set(dates.map(({ index }) => segmentAt(index))).size <= MOST_DATES;
  const hasFew = isShort && isName(fallback);
  const first = dates.find((date) => lineAt(date.index).start > 0);
  const titleAt = remember((index: number) => {
    const date = byPlace.get(index)!;
    return asPhones ? titleOf(date) : nameOf(date);
  });
  return ({ index }) => titleAt(index);

  function titleOf(date: DateCandidate): string {
    const { start, end } = lineOf(date);
    const title = crowded.has(start) ? crowdedTitle(start) : titleWithin(date, { start, end });
    return title ?? titleAround(start, end) ?? fallback;
  }

  /** The first that names something: the words of its sentence, the lines around it, the subject. */
  function nameOf(date: DateCandidate): string {
    const { start, end } = lineOf(date);
    const whole = segments[segmentAt(date.index)];
    if (crowded.has(start) || !whole) return titleOf(date);
    // `It costs $12; please return the slip by` Friday.
    const clause = text.slice(whole.start, date.index).lastIndexOf('; ') + 1;
    const sentence = { start: whole.start + clause, end: whole.end };
    const spans = date.cutSpans ?? [];
    const before = withoutSpans(text, { start: sentence.start, end: date.index }, spans);
    if (asksForReply(/^by\b/i.test(date.raw) ? `${before} by` : before)) return replyTitle(fallback);
    // Whoever asks "Can Ava come?" has said in the subject to what.
    if (text[sentence.end - 1] === '?') return fallback;
    const cells = cellsBehind(date);
    const way = !cells && isShort && wayOf(before, fallback);
    // `School closes at 2pm for Easter`
    const beside = hasWords(before) ? before : text.slice(date.end, end).replace(/\sat\s.*/i, '');
    const said = way || TURN.exec(withoutTimes(cells || beside))?.[1];
    if (said) return said;

    const { name: own = '', isVague } = nameInSentence(date, sentence, before, cells);
    // The subject is about the first event of a mail, and about what has an hour.
    const isOfSubject = hasFew && (!!date.time || segmentAt(date.index) === segmentAt(first?.index ?? -1));
    if (own && !(isOfSubject && isVague)) return own;
    const closed = CLOSED.exec(own)?.[0];
    if (closed) return closed;

    const here = [{ start: date.index, end: date.end }, ...spans];
    const isBare = !hasWords(withoutTimes(withoutSpans(text, { start, end }, here)));
    const nearest = placeOf(lineStarts, start - 1);
    // An invitation to one event may name it above its date in more words than the subject.
    const isOne = hasFew && dates.length <= 2;
    const around = isBare ? (isOne ? titleAbove(nearest) : titleAround(start, end)) : null;
    const isNamed =
      around && isName(around) && !VERB.test(around) && (!isOne || sharesSignificantWord(around, fallback));
    const heading = headingAt(nearest, !own && !isBare && !isOne);
    return firstName([isNamed ? around : null, heading]) ?? fallback;
  }

  /** What stands before a date in its sentence or behind it, or what its line says before that. */
  function nameInSentence(date: DateCandidate, { start, end }: Span, before: string, cells: string) {
    const spans = date.cutSpans ?? [];
    const after = withoutSpans(text, { start: date.end, end }, spans);
    const behind = after.replace(OPENING, '');
    const earlier = titleOnOwnLine(withoutSpans(text, { start: lineOf(date).start, end: start }, spans), '');
    const name = firstName([
      titleOnOwnLine('', cells),
      titleOnOwnLine(OPEN_GROUP.exec(before)?.[1] ?? '', ''),
      titleWithin(date, { start, end: GOES_ON.test(before) ? end : date.end }),
      looksLikeDateRow(before.replace(OPENING, '')) ? titleOnOwnLine('', behind) : null,
      earlier && !hasWords(before) && isName(earlier) ? earlier : null,
    ]);
    if (!name) return { isVague: true };
    const gap = hasWords(before) ? before : after.slice(0, after.length - behind.length);
    const isRow = behind.startsWith('|') || /[-–—:|]\s*$/.test(gap);
    const isLoose = !isRow && (/,\s*$/.test(gap) || VERB.test(name) || LONG.test(name));
    // `Year 4 will be visiting the museum`, `10am, Village hall`: the subject says it better.
    const isVague =
      SENTENCE.test(name) ||
      (VERB.test(name) && sharesSignificantWord(name, fallback)) ||
      (isLoose && !EVENT.test(name));
    return { name, isVague };
  }

  /** `12 Feb | Sports day | 15 March | Photo day`: where each date begins a cell, its event stands behind it. */
  function cellsBehind(date: DateCandidate): string {
    const { start, end } = lineOf(date);
    const [first, ...others] = spansOnLine.get(start) ?? [];
    const next = others.find((span) => span.start > date.index);
    const cells = text.slice(date.end, next?.start ?? end);
    // `February` may stand above `5th | Sports day`.
    const isTable = others.length
      ? others.every((span) => text.slice(start, span.start).trimEnd().endsWith('|'))
      : lineAt(date.end).start > start && /^\s*\|\s*[a-z]/i.test(cells);
    return isTable && looksLikeDateRow(text.slice(start, first?.start)) && hasWords(cells) ? cells : '';
  }

  /** The first of some titles that holds a name. */
  function firstName(titles: readonly (string | null)[]): string | undefined {
    for (const title of titles) {
      const name = title && plainTitle(title, fallback);
      if (name) return name;
    }
    return undefined;
  }

  /** The heading of a date's block: one in capitals, or any where the date's own line speaks of something else. */
  function headingAt(place: number, isAny: boolean): string | null {
    const line = place < 0 || isOfAnother(place) ? '' : lines[place]!.text;
    return !/[a-z:]/.test(line) || (isAny && HEADING.test(line)) ? nameFromLine(line) : null;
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
    const own = text.slice(Math.max(place.start, other), index).replace(OPENING, '');
    if (!asPhones && specificity !== SERIES && other > place.start && hasWords(tidyTitle(own))) {
      const title = titleOnOwnLine(own, '');
      if (title) return title;
    }
    return titleOnOwnLine(
      before,
      after,
      asPhones ? before : before.replace(/\s(?:on|from|by|(?:no\s)?later\sthan)(?:\s*|\s{2,},[^]*)$/i, ''),
    );
  }

  /** Looks at the lines above and below a date's line. */
  function titleAround(start: number, end: number): string | null {
    const above = placeOf(lineStarts, start - 1);
    const below = placeOf(lineStarts, end) + 1;
    const next = below < lines.length && !isOfAnother(below) ? lineReading(below) : null;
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
      if (isOfAnother(place)) break;
      if (hasWords(name) && !isListingHeader(name) && (asPhones || !SENTENCE.test(name))) names.push(name);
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

/** `School closes` on Friday, 2 April: `Term ends at 2pm`. Without the verb a parent wouldn't know which day that is. */
const TURN =
  /^(?:[\w\s]{0,20}:)?\W*((?:the\s)?(?:school|nursery|(?:(?:autumn|half|spring|summer)[-\s])?term)\s(?:closes|ends|finishes|starts|begins|opens))\b(?:\s+(?:at|on|for))*\W*$/i;

/** After a sports day `(reserve date` 2 July `)` names itself. */
const OPEN_GROUP = /\(([^()]*)$/;

/** `If you leave before` Friday, `at the` 5 March `meeting`: only what follows makes sense of it. */
const GOES_ON = /^\W*(?:as|because|if|when)\b|\b(?:a|our|that|the|your)\s*$/i;

const WAY = new RegExp(
  `^\\W*(${[
    '(?:arriv|collect|com|depart|drop|go|leav|off|pick|return)[a-z]*(?:[-\\s](?:back|home|in|off|out|up))?|check[-\\s](?:in|out)',
    '(?:please\\s)?(?:apply|book|order|pay|register)(?:\\sonline)?',
  ].join('|')})(?:\\s(?:by|before|on))*\\W*$`,
  'i',
);

/** `Depart:` Friday, `please pay by` Monday: the subject says for what. */
function wayOf(before: string, subject: string): string {
  const way = WAY.exec(before)?.[1] ?? '';
  return way && !sharesSignificantWord(way, subject) ? `${way}: ${subject}` : '';
}

/** What other dates leave in front of a name: `(Thu)`, `, at 6pm, and`. */
const OPENING =
  /^(?:[\s,;:–—-]|\([a-z]+\W*\)|(?:(?:about|around|at|@|from|to|until)\s*)?(?:\d{1,2}(?:[:.]\d\d)?\s?[ap]m|\d{1,2}[:.]\d\d|(?:12\s)?(?:midday|noon))\b|(?:and|but|then)\b)+/i;

const ASKS =
  /^(?:(?:please|kindly|can|could|would|you)\s+)*(?:rsvp|reply|respond|confirm|let\s+\w+(?:\s+\w+)?\s+know)\b/i;

/** `Please let us know by` Friday, also behind `2-4pm,`. */
function asksForReply(before: string): boolean {
  const clause = before.split(/[,;]/).at(-1)!.trim().replace(/^\W+/, '');
  return isReplyLine(clause) || (ASKS.test(clause) && /\b(?:by|before)(?:\s+\w+)?$/i.test(clause));
}

/** `I've put him down for` Tuesday, and what had to be cut: said of an event, and not its name. */
const SENTENCE =
  /^(?!I['’]m\b)(?:[\w’' ]{1,15},\s)?(?:I|so|ok|we|you|they|he|she|it|my|our|his|her|their|that|this|there|dear|hello|hi|hope|see|sorry|thanks?)\b(?!\s(?!need)[a-z]+ed\b)|\s(?:can|should|must|needs?\sto)\s|…$/i;
/** Few words, and no sentence: `Comic workshop with an author`. */
const HEADING = /^[A-Z\d]\S*(?:\s\S+){0,5}(?<![.,:;!?])$/;
/** It says what somebody does at an event. */
const VERB = /\s(?:is|are|was|were|will|ha(?:s|ve))\s/i;
const LONG = /(?:\S+\s){5}\S/;
/** `Your appointment`, `Newsletter of 8 May`: a subject that doesn't say what takes place. */
const NO_EVENT = new RegExp(
  `\\b(?:news|today|tonight|tomorrow)|(?:${MONTH}|${WEEKDAY})\\s\\d|\\d(?:st|nd|rd|th)?\\s${MONTH}|^(?:\\W*\\b(?:your(?:\\strip)?|weekend|appointment|booking|changed?|code|confirm\\w*|date|favou?r|from|important|info(?:rmation)?|itinerary|letter|message|new|plans|question|quick|school|order|receipt|ref(?:erence)?|registration|reminder|upcoming|(?<!\\S)(?=\\S*\\d\\S{3})\\S+(?!\\S)|${WEEKDAY})(?!\\w))+\\W*$`,
  'i',
);

export function isName(title: string): boolean {
  return !SENTENCE.test(title) && !NO_EVENT.test(title) && !isListingHeader(title);
}

/** `There will be a` dress rehearsal, `we're holding our` fair. */
const OFFER = new RegExp(
  `^(?:.{0,30}\\b)?(?:there(?:['’]\\w+|\\s(?:is|will))(?:\\sbe)?|(?:I|we)(?:['’]\\w+|\\s(?:are|will))?(?:\\sbe)?\\s(?:ha[vs]|hold|host|do|run)(?:e|ing)?)\\s(?:an?|another|our)\\s(?=(?:\\S+\\s){0,3}${EVENT.source})`,
  'i',
);
const PREAMBLE =
  /^(?:\d\)|(?:updated\s+)?invitation:|and|(?:please\s+)?don['’]t\s+forget(?:\s+(?:that\s+)?it['’]s)?|(?:.{0,60}\b)?(?:come|join\s+(?:us|me)|invited?(?:\s+you)?|see(?:ing)?\s+you)\s+(?:to|for|at)(?:\s+the)?|is|are|of(?:\s+your)?|our(?=(?:\s\S+){1,7}$)|that\s+(?:it\s+)?(?:is|are)(?:\s+(?:an?|the))?)\s+/i;
const NO_TITLE =
  /^(?:(?:after\sschool(?=$|[,.]|\s(?:at|in|on|until)\b)|also|not|on|straight|please\ssave|(?:the\s)?(?:(?!year)\w+\s)?one|(?:the\s)?(?:next|new|following|right|correct)\s(?:date|meeting|time))\b|\(|[$£€]\d\S*(?:$|\s(?:per|a|each)\b)|(?:court|field|gym|pitch|rink|room)\s\w{1,2}$|(?:it\s+(?:is|was|should|must)|ha(?:s|ve)\s+been|will\s+be)\b|(?:will|about|around|that|they|we(?:['’]re)?|you|yes|still|through|both|all|now(?:\s+it['’]s)?)$|(?:the\s+)?first\s+(?:lesson|class|session)$|(?:call|performance|kick[-\s]?off)(?:\s+time)?$|show\s+time$|(?:yes,?\s)?(?:works|suits|fine|perfect|great|good|best)(?:\s+(?:for\s+)?(?:us|me|you))?!?$|(?:is|are|on|and)\s*,|(?:at|till?|until|from|to|by|in|of|with)[\s,]|(?:please\s+)?(?:join\s+(?:us|me)|come(?:\s+(?:along|over|round|around))*)$)/i;

/** `, 1-2.30`, and what a date leaves between two commas. */
const BARE_HOURS =
  /[,:](?=\s?,)|,\s?\d{1,2}(?:[:.]\d\d)?\s?[-–]\s?\d{1,2}(?:[:.]\d\d)?$|\snow$|\s?@$|\s?\((?:[^a-z]*\)|[^)]*)$/gi;

/** `A meeting for parents of Junior…` */
const CUT = /\s(?:and|at|for|from|in|of|on|to|with)(?:\s\S+){0,3}…$/i;

/** `Medical forms must be` in by Friday. */
const AWAITED = /\s(?:must|should|(?:ha(?:s|ve)|needs?)\sto)\sbe$/i;

/** `Please join us for Mia's christening` is `Mia's christening`. Null for what is no name: `my party`, `till late`. */
function plainTitle(title: string, subject: string): string | null {
  const whole = withoutReplyPrefixes(title).replace(/^[\s!&),:/]+(?:and\s)?/, '');
  const words = /^\d/.test(whole) ? withoutTimes(whole) : whole;
  const bare = words.replace(OFFER, '').replace(PREAMBLE, '');
  const said = tidyTitle(
    (bare === words ? words : bare.replace(CUT, '')).replace(BARE_HOURS, '').replace(/ ?\| ?/g, ' '),
  );
  const name = withoutConnectiveTail(said);
  // The subject says which "Trials will be held".
  if (name !== said && !name.includes(' ') && sharesSignificantWord(name, subject)) return subject;
  return hasWords(name) && !NO_TITLE.test(name) ? name.replace(AWAITED, ' due') : null;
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
