// The state of one reading: the result as it grows, its notes and counts, and what has to wait for the end of the file.
import type { DayText } from '../document/common';
import { clip, type ContentLine, type Params } from './lines';
import type { ImportedEvent, ReadingNote, ReadingResult } from './result';

/**
 * The file comes from outside the family, and its measures multiply: one long title on the sixty days of one event, one
 * wrong date a thousand times in one line. Every one of them has its bound.
 */
export const MAX_EVENTS = 5000;
export const MAX_SPAN_DAYS = 60;
export const MAX_TITLE = 300;
export const MAX_NOTES = 4000;
export const MAX_DEPTH = 20;
const MAX_LISTED_NOTES = 20_000;
const MAX_DETAIL = 2000;

export interface Reading extends ReadingResult {
  batch: string | null;
  maxSpanDays: number;
  /** METHOD of the calendar being read; several can stand in one file. */
  method: string | null;
  /** Timed starts without a zone, and the day of the first. */
  floating: { count: number; sample: DayText | null };
  /** Series that change from a day on, and cancelled occurrences: their series can come later in the file. */
  changes: SeriesChange[];
  cancellations: Cancellation[];
  /** Whether a zone's clock and this computer's drift apart in the year from a day, by zone and day. */
  drifts: Map<string, boolean>;
  overCap: number;
  /** Skipped days handed out so far; each day of a long event carries its own list. */
  skippedDays: number;
  unlisted: number;
}

export interface SeriesChange {
  uid: string;
  at: Occurrence;
  title: string;
  events: ImportedEvent[];
}

export interface Cancellation {
  uid: string;
  at: Occurrence;
}

/** The day of an occurrence on this computer, and as the file wrote it, which is what an all-day series goes by. */
export interface Occurrence {
  ymd: DayText;
  srcYmd: DayText;
}

/** The lines of one event, held until its end. */
export interface CollectedEvent {
  /** The line that opened it. */
  line: string;
  /** The first of each name; a property given twice is a damaged file, and the first is stable. */
  properties: Map<string, ContentLine>;
  exdates: DatedValue[];
  rdates: DatedValue[];
  exrules: number;
}

export interface DatedValue {
  value: string;
  params: Params;
}

export function newReading(batch: string | null, maxSpanDays: number): Reading {
  return {
    events: [],
    unread: [],
    info: [],
    stats: {
      lines: 0,
      components: 0,
      vevents: 0,
      imported: 0,
      cancelled: 0,
      noStart: 0,
      recurring: 0,
      allDay: 0,
      multiDay: 0,
      overrides: 0,
      unsupported: {},
      calendarName: null,
      prodId: null,
      calendarTz: null,
      method: null,
      otherComponents: {},
      info: {},
    },
    batch,
    maxSpanDays,
    method: null,
    floating: { count: 0, sample: null },
    changes: [],
    cancellations: [],
    drifts: new Map(),
    overCap: 0,
    skippedDays: 0,
    unlisted: 0,
  };
}

/** `about` names the event that a note is about. */
export type About = Pick<ReadingNote, 'uid' | 'line'>;

export function addNote(
  reading: Reading,
  list: 'unread' | 'info',
  reason: string,
  detail: string,
  about: About = {},
): void {
  countOne(list === 'unread' ? reading.stats.unsupported : reading.stats.info, reason);
  if (reading[list].length >= MAX_LISTED_NOTES) reading.unlisted++;
  else reading[list].push({ reason, detail: clip(detail, MAX_DETAIL), ...about });
}

export function countOne(counts: Record<string, number>, name: string): void {
  counts[name] = (counts[name] ?? 0) + 1;
}
