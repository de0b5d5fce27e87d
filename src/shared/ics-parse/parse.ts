// Reads a whole calendar file: its components, its events, and what is left to settle once the last line is known.
import { numberOfDay } from '../days';
import { _tzKnown, addDaysYmd, zoneOffsetMin } from './dates';
import { importEvent, movedText, onLaterDay, roomForSkipped } from './events';
import { splitLine, unescapeText, unfold, unfoldedLines, type ContentLine } from './lines';
import {
  addNote,
  countOne,
  MAX_DEPTH,
  MAX_EVENTS,
  MAX_SPAN_DAYS,
  newReading,
  type CollectedEvent,
  type Occurrence,
  type Reading,
} from './reading';
import type { ImportedEvent, ReadingResult } from './result';

export interface ReadingOptions {
  /** Stamped on every event, so that one import can be undone as a whole. */
  batch?: string | null;
  /** The most days of one event. */
  maxSpanDays?: number;
}

/** Reads any text; what it can't read stands in the result, never in an exception. */
export function parseICS(text: string | null | undefined, options: ReadingOptions = {}): ReadingResult {
  const reading = newReading(options.batch ?? null, options.maxSpanDays || MAX_SPAN_DAYS);
  const file = typeof text === 'string' ? text : '';
  const start = /BEGIN:VCALENDAR/i;
  if (start.test(file) || start.test(unfold(file))) {
    readLines(reading, file);
    changeSeries(reading);
    skipCancelled(reading);
    nameTheRest(reading);
  } else {
    addNote(
      reading,
      'unread',
      'not-a-calendar',
      'this file has no BEGIN:VCALENDAR line, so it is not an iCalendar file',
    );
  }
  const { events, unread, info, stats } = reading;
  return { events, unread, info, stats };
}

function readLines(reading: Reading, text: string): void {
  const open = openComponents();
  const unread = (reason: string, detail: string) => addNote(reading, 'unread', reason, detail);
  let event: CollectedEvent | null = null;
  for (const written of unfoldedLines(text)) {
    reading.stats.lines++;
    const line = splitLine(written);
    if (!line) continue;
    if (line.name === 'BEGIN') {
      const name = line.value.trim().toUpperCase();
      reading.stats.components++;
      if (open.depth() >= MAX_DEPTH) {
        if (open.depth() === MAX_DEPTH) {
          unread(
            'too-deeply-nested',
            'this file nests components more than 20 deep, which no real calendar does — the rest was not read',
          );
        }
        open.push(name);
        continue;
      }
      if (name === 'VEVENT') {
        if (event) {
          unread(
            'missing-end',
            'an event in this file has no END:VEVENT line; it was closed where the next one began',
          );
          finish(reading, event);
          open.close('VEVENT');
        }
        reading.stats.vevents++;
        event = { line: written, properties: new Map(), exdates: [], rdates: [], exrules: 0 };
      } else if (name === 'VCALENDAR') {
        reading.method = null;
      } else {
        countOne(reading.stats.otherComponents, name);
      }
      open.push(name);
    } else if (line.name === 'END') {
      const name = line.value.trim().toUpperCase();
      if (!open.close(name)) {
        unread(
          'unbalanced-component',
          `this file closes ${name} without ever opening it; that line was ignored`,
        );
      } else if (name === 'VEVENT' && event) {
        finish(reading, event);
        event = null;
      }
    } else if (event) {
      if (open.innermost() === 'VEVENT') collect(event, line);
    } else if (open.innermost() === 'VCALENDAR') {
      readCalendarLine(reading, line);
    }
  }
  if (open.depth() > 0) {
    unread('unclosed-component', `the file ends inside ${open.names().join(' > ')} — it may be truncated`);
  }
  if (event) {
    unread('missing-end', 'the last event in this file has no END:VEVENT line; it was read anyway');
    finish(reading, event);
  }
}

/** The components that are open, the outermost first. A count for each name tells at once whether there is one to close. */
function openComponents() {
  const names: string[] = [];
  const counts = new Map<string, number>();
  return {
    depth: () => names.length,
    innermost: () => names.at(-1),
    names: () => names.slice(0, MAX_DEPTH),
    push(name: string): void {
      names.push(name);
      counts.set(name, (counts.get(name) ?? 0) + 1);
    },
    /** Closes the innermost component of a name together with everything opened inside it. */
    close(name: string): boolean {
      if (!counts.get(name)) return false;
      for (let closed = ''; closed !== name;) {
        closed = names.pop() ?? name;
        counts.set(closed, (counts.get(closed) ?? 1) - 1);
      }
      return true;
    },
  };
}

const EVENT_PROPERTIES: ReadonlySet<string> = new Set(
  'UID STATUS SEQUENCE DTSTART DTEND DURATION SUMMARY DESCRIPTION LOCATION RRULE RECURRENCE-ID'.split(' '),
);

function collect(event: CollectedEvent, line: ContentLine): void {
  const { name, params, value } = line;
  if (name === 'EXDATE' || name === 'RDATE') {
    const list = name === 'EXDATE' ? event.exdates : event.rdates;
    // Resolved at the event's end: these lines can stand before its DTSTART.
    for (const piece of value.split(',')) if (piece.trim()) list.push({ value: piece.trim(), params });
  } else if (name === 'EXRULE') {
    event.exrules++;
  } else if (EVENT_PROPERTIES.has(name) && !event.properties.has(name)) {
    event.properties.set(name, line);
  }
}

function readCalendarLine(reading: Reading, { name, value }: ContentLine): void {
  const { stats } = reading;
  const text = unescapeText(value).trim() || null;
  if (name === 'X-WR-CALNAME') stats.calendarName = text;
  else if (name === 'PRODID') stats.prodId = text;
  else if (name === 'X-WR-TIMEZONE') stats.calendarTz = text;
  else if (name === 'METHOD') reading.method = stats.method = value.trim().toUpperCase() || null;
}

function finish(reading: Reading, event: CollectedEvent): void {
  if (reading.events.length < MAX_EVENTS) importEvent(reading, event);
  else reading.overCap++;
}

/** Series that changed from a day on: the old one ends the day before, the change carries on in its place. */
function changeSeries(reading: Reading): void {
  const byUid = reading.changes.length > 0 ? eventsByUid(reading) : null;
  for (const { uid, at, title, events } of reading.changes) {
    const masters = byUid?.get(uid)?.filter((event) => event.recurring && !event.isOverride) ?? [];
    const [master] = masters;
    const [first] = events;
    if (!master || !first) {
      addNote(reading, 'unread', 'moved-occurrence', movedText(title, true), { uid });
      continue;
    }
    const { recurring, byWeekday, recEvery, recUntil } = master;
    const from = dayFor(master, at);
    const cut = addDaysYmd(from, -1);
    for (const event of masters) {
      const ownCut = addDaysYmd(cut, laterBy(event));
      if (!event.recUntil || event.recUntil > ownCut) event.recUntil = ownCut;
    }
    for (const event of events) {
      Object.assign(event, onLaterDay({ recurring, byWeekday, recEvery, recUntil }, laterBy(event)));
    }
    reading.stats.recurring++;
    addNote(
      reading,
      'info',
      'series-changed',
      `"${title}" changes from ${from} onward in the source calendar; it was imported as the original series ending ${cut} plus a new series starting ${first.date}`,
      { uid },
    );
  }
}

/** Cancelled occurrences become skipped days of their series, on each day of an event over several. */
function skipCancelled(reading: Reading): void {
  if (reading.cancellations.length === 0) return;
  const byUid = eventsByUid(reading);
  const cancelled = new Map<string, Occurrence[]>();
  for (const { uid, at } of reading.cancellations) {
    const list = cancelled.get(uid);
    if (list) list.push(at);
    else if (byUid.get(uid)?.some((event) => event.recurring)) cancelled.set(uid, [at]);
    else {
      addNote(
        reading,
        'unread',
        'cancelled',
        `one occurrence on ${at.ymd} was cancelled in the source calendar, but its repeating event is not in this file`,
      );
    }
  }
  for (const [uid, occurrences] of cancelled) {
    const series = byUid.get(uid)?.filter((event) => event.recurring) ?? [];
    if (!roomForSkipped(reading, occurrences.length * series.length, series[0]?.title ?? '', { uid }))
      continue;
    for (const event of series) {
      const days = occurrences.map((at) => addDaysYmd(dayFor(event, at), laterBy(event)));
      event.recSkip = [...new Set([...(event.recSkip ?? []), ...days])].toSorted();
    }
  }
}

function eventsByUid(reading: Reading): Map<string, ImportedEvent[]> {
  const byUid = new Map<string, ImportedEvent[]>();
  for (const event of reading.events) {
    const list = byUid.get(event.srcUid ?? '');
    if (list) list.push(event);
    else byUid.set(event.srcUid ?? '', [event]);
  }
  return byUid;
}

/** How many days after its event's first day an entry lies. */
function laterBy(event: ImportedEvent): number {
  return (event.spanIndex ?? 1) - 1;
}

function dayFor(event: ImportedEvent, at: Occurrence): string {
  return event.allDay ? at.srcYmd : at.ymd;
}

const NOT_IMPORTED = [
  ['VTODO', 'to-do', 'to-dos'],
  ['VJOURNAL', 'journal entry', 'journal entries'],
  ['VFREEBUSY', 'free/busy block', 'free/busy blocks'],
] as const;

function nameTheRest(reading: Reading): void {
  const { stats, overCap } = reading;
  const unread = (reason: string, detail: string) => addNote(reading, 'unread', reason, detail);
  if (overCap > 0) {
    unread(
      'too-many-events',
      `this file holds more than ${MAX_EVENTS} events; ${overCap} more were not read`,
    );
  }
  for (const [component, one, many] of NOT_IMPORTED) {
    const count = stats.otherComponents[component] ?? 0;
    if (count === 0) continue;
    const label = count === 1 ? one : many;
    unread(
      'component-not-imported',
      `this file also holds ${count} ${label} (${component}), which the Kinhaven calendar cannot hold`,
    );
  }
  compareCalendarZone(reading);
  if (reading.events.length === 0 && reading.unread.length === 0) {
    unread(
      'no-events',
      stats.vevents > 0
        ? 'this file has events but none of them could be read'
        : 'this calendar file contains no events at all',
    );
  }
  if (reading.unlisted > 0) {
    const last = `${reading.unlisted} more things in this file need a look than can be listed`;
    reading.unread.push({ reason: 'too-many-notes', detail: last });
  }
}

/** Times without a zone stay local: the calendar's own zone is outside the standard, and only worth a word. */
function compareCalendarZone(reading: Reading): void {
  const { count, sample } = reading.floating;
  const zone = reading.stats.calendarTz;
  if (!sample || !zone || !_tzKnown(zone)) return;
  const instant = numberOfDay(sample) * 86_400_000 + 2 * 3_600_000;
  if (zoneOffsetMin(zone, instant) === -new Date(instant).getTimezoneOffset()) return;
  addNote(
    reading,
    'info',
    'calendar-timezone',
    `this calendar says its times are in ${zone}, but ${count} of them ${count === 1 ? 'carries' : 'carry'} no time zone — they were read at this device’s own clock, which may be the wrong hour`,
  );
}
