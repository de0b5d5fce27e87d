import type { DayText, Milliseconds, Scope, TimeText, Times } from './common';

/** The fields that turn an event into a series. Only the recurrence engine interprets them. */
export interface Recurrence {
  /** The day; for a series its first. */
  date?: DayText;
  /** A cadence such as `weekly` or `monthly`; null or blank for a one-off event. */
  recurring?: string | null;
  /** For `weekdays`: 0 (Sunday) to 6. */
  byWeekday?: number[] | null;
  /** For `weekdays`: every Nth week. */
  recEvery?: number | null;
  /** The last day of the series, itself included. */
  recUntil?: DayText | null;
  /** Cancelled days. */
  recSkip?: DayText[] | null;
}

export interface CalendarEvent extends Recurrence {
  id: string;
  title?: string;
  /** Blank or null: the whole day. */
  time?: TimeText | null;
  timeEnd?: TimeText | null;
  allDay?: boolean;
  type?: string;
  notes?: string | null;
  scope?: Scope;
  /** `admin`, `coparent`, `both` or `kid:` and a child's id; missing reads as `both`. */
  who?: string;
  /** The older child tag, kept beside `who`. */
  kidId?: string | null;
  /** English weekday of a series' first day, and that day again: written for older readers. */
  dayOfWeek?: string | null;
  startDate?: DayText | null;
  done?: boolean;
  /** A series' ticked-off days, ascending. */
  doneDates?: DayText[];
  /** `email` or `phone`, where it came from. */
  source?: string;

  // Written by the reader of calendar files.
  src?: string;
  srcUid?: string | null;
  srcSeq?: number;
  importBatch?: string;
  spanIndex?: number | null;
  spanTotal?: number | null;
  isOverride?: boolean;

  /** ISO. */
  created_ts?: string;
  /** The revision: the latest writer wins. */
  updatedAt?: Milliseconds;
  /** When each part was changed, and the `rest`. Holds only while `revision` is `updatedAt`; else all were changed at `updatedAt`. */
  _at?: Times;
}

/** A deleted event and when it was deleted. */
export interface Tombstone {
  id: string;
  at: Milliseconds;
}

/** The family calendar as the host stores it and the page mirrors it. */
export interface CalendarStore {
  events: CalendarEvent[];
  deleted: Tombstone[];
}
