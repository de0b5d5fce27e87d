// What reading a calendar file gives: events for the family calendar, and an account of everything else in the file. The
// phones show the same record on their review screen.
import type { Recurrence } from '../document/calendar';
import type { DayText, TimeText } from '../document/common';

/** An event as read, without an id: whoever puts it on the calendar mints one. */
export interface ImportedEvent extends Required<Recurrence> {
  title: string;
  date: DayText;
  time: TimeText | null;
  timeEnd: TimeText | null;
  notes: string;
  allDay: boolean;
  /** The file's own id, by which a later import of the same file is known as an update. */
  srcUid: string | null;
  srcSeq: number;
  src: 'ics';
  importBatch: string | null;
  /** The day's place in an event over several days, from 1, and how many there are. */
  spanIndex: number | null;
  spanTotal: number | null;
  /** One changed occurrence of a series. */
  isOverride: boolean;
}

export interface ReadingNote {
  reason: string;
  /** A sentence for the family. */
  detail: string;
  /** Of the event that the note is about. */
  uid?: string | null;
  line?: string;
}

export interface ReadingStats {
  lines: number;
  components: number;
  vevents: number;
  imported: number;
  cancelled: number;
  noStart: number;
  recurring: number;
  allDay: number;
  multiDay: number;
  overrides: number;
  unsupported: Record<string, number>;
  calendarName: string | null;
  prodId: string | null;
  calendarTz: string | null;
  method: string | null;
  otherComponents: Record<string, number>;
  info: Record<string, number>;
}

export interface ReadingResult {
  events: ImportedEvent[];
  /** What the calendar couldn't take. */
  unread: ReadingNote[];
  /** What it took, but shows in its own way. */
  info: ReadingNote[];
  stats: ReadingStats;
}

/** "12 events · 3 repeating · 2 we couldn't read" */
export function summarise(result: ReadingResult | null | undefined): string {
  if (!result) return '';
  const { events, unread, info, stats } = result;
  const counted: [number, string][] = [
    [stats.recurring, 'repeating'],
    [stats.multiDay, 'over several days'],
    [unread.length, "we couldn't read"],
    [info.length, 'worth knowing'],
  ];
  const pieces = counted.filter(([count]) => count > 0).map(([count, words]) => `${count} ${words}`);
  return [`${events.length} event${events.length === 1 ? '' : 's'}`, ...pieces].join(' · ');
}
