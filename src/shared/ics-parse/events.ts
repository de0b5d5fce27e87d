// Turns the lines of one event into entries of the family calendar: one a day, because that is what the calendar holds.
import type { DayText, TimeText } from '../document/common';
import { _crossesDst, addDaysYmd, daysBetween, hmOf, parseDuration, parseWhen, resolveZone } from './dates';
import type { Note, When } from './dates';
import { clip, firstPart, unescapeText } from './lines';
import {
  addNote,
  MAX_EVENTS,
  MAX_NOTES,
  MAX_TITLE,
  type About,
  type CollectedEvent,
  type Occurrence,
  type Reading,
} from './reading';
import type { ImportedEvent } from './result';
import { parseRRule } from './rules';

/** An event at work: its lines, and where its notes go. */
interface Work {
  reading: Reading;
  event: CollectedEvent;
  about: { uid: string | null; line: string };
  unread: Note;
  info: Note;
}

export function importEvent(reading: Reading, event: CollectedEvent): void {
  const about = { uid: text(event, 'UID').slice(0, MAX_UID) || null, line: event.line };
  const work: Work = {
    reading,
    event,
    about,
    unread: (reason, detail) => addNote(reading, 'unread', reason, detail, about),
    info: (reason, detail) => addNote(reading, 'info', reason, detail, about),
  };
  const start = isCancelled(work) || isReply(work) ? null : startOf(work);
  if (!start) return;
  const written = endOf(work, start);
  const { title, notes } = textsOf(work);
  const end = soundEnd(work, start, written, title);
  const { repeat, changedAt } = repeatOf(work, start, title);
  const skipped = skippedDays(work, start);
  nameRepeatLimits(work, start, repeat, title);

  const { stats } = reading;
  const slices = countSlices(work, start, end, title);
  const room = skipped.length > 0 && roomForSkipped(reading, skipped.length * slices, title, about);
  const oneDay: ImportedEvent = {
    title,
    date: start.ymd,
    time: null,
    timeEnd: null,
    notes,
    allDay: start.allDay,
    recurring: null,
    byWeekday: null,
    recEvery: null,
    recUntil: null,
    recSkip: null,
    srcUid: about.uid,
    srcSeq: Number.parseInt(text(event, 'SEQUENCE'), 10) || 0,
    src: 'ics',
    importBatch: reading.batch,
    spanIndex: null,
    spanTotal: null,
    isOverride: false,
  };
  const sameDay = end.ymd === start.ymd;
  const days = Array.from({ length: slices }, (_, index): ImportedEvent => {
    const several = slices > 1;
    const finishes = index === slices - 1 && (several || sameDay);
    return {
      ...oneDay,
      title: several ? `${title} · day ${index + 1} of ${slices}` : title,
      date: addDaysYmd(start.ymd, index),
      time: index === 0 ? start.hm : null,
      timeEnd: finishes ? end.hm : null,
      ...onLaterDay(repeat, index),
      recSkip: room ? skipped.map((day) => addDaysYmd(day, index)) : null,
      spanIndex: several ? index + 1 : null,
      spanTotal: several ? slices : null,
      isOverride: event.properties.has('RECURRENCE-ID'),
    };
  });
  for (const day of days) reading.events.push(day);
  stats.imported += slices;
  if (slices > 1) stats.multiDay++;
  if (start.allDay) stats.allDay++;
  if (changedAt && about.uid) reading.changes.push({ uid: about.uid, at: changedAt, title, events: days });

  addExtraDates(work, oneDay, start.hm && end.hm && sameDay ? minutesOf(end.hm) - minutesOf(start.hm) : 0);
}

export type Repeat = Pick<ImportedEvent, 'recurring' | 'byWeekday' | 'recEvery' | 'recUntil'>;

/** The repeat of a later day of an event: it ends, and falls on its weekdays, that much later. */
export function onLaterDay({ recurring, byWeekday, recEvery, recUntil }: Repeat, days: number): Repeat {
  return {
    recurring,
    byWeekday: byWeekday && byWeekday.map((weekday) => (weekday + days) % 7).toSorted((a, b) => a - b),
    recEvery,
    recUntil: recUntil && addDaysYmd(recUntil, days),
  };
}

/** Whether that many skipped days more can be kept; each day of a long event has a list of its own. */
export function roomForSkipped(reading: Reading, count: number, title: string, about: About): boolean {
  if (reading.skippedDays + count <= MAX_SKIPPED_DAYS) {
    reading.skippedDays += count;
    return true;
  }
  const detail = `this file cancels more single days than the calendar can keep, so those of "${title}" will still show`;
  addNote(reading, 'unread', 'too-many-dates', detail, about);
  return false;
}

export function movedText(title: string, fromThenOn: boolean): string {
  return fromThenOn
    ? `one occurrence of "${title}" was changed from that date onward in the source calendar; it is imported as a separate one-off event, and the change does NOT carry forward to the rest of the series`
    : `one occurrence of "${title}" was moved or changed in the source calendar; it is imported as a separate one-off event`;
}

const MAX_UID = 1000;
const MAX_SKIPPED_DAYS = 500_000;
const silent: Note = () => {};

/** A text property, unescaped and trimmed. */
function text(event: CollectedEvent, name: string): string {
  return unescapeText(event.properties.get(name)?.value ?? '').trim();
}

/** One cancelled occurrence waits for its series; a whole cancelled event is named. */
function isCancelled({ reading, event, about, unread }: Work): boolean {
  const byStatus = text(event, 'STATUS').toUpperCase() === 'CANCELLED';
  if (!byStatus && reading.method !== 'CANCEL') return false;
  reading.stats.cancelled++;
  const at = occurrenceOf(event);
  if (at && about.uid) reading.cancellations.push({ uid: about.uid, at });
  else if (byStatus)
    unread('cancelled', 'this event is marked CANCELLED in the file, so it was not imported');
  else {
    unread(
      'cancelled',
      'this file is a cancellation notice — the organiser cancelled this event, so it was not imported',
    );
  }
  return true;
}

function isReply({ reading, unread }: Work): boolean {
  const reply = ['REPLY', 'COUNTER', 'DECLINECOUNTER', 'REFRESH'].includes(reading.method ?? '');
  if (reply) {
    unread(
      'invite-reply',
      'this file is a reply about an existing invitation (an RSVP or a proposed change), not a new event — nothing was imported',
    );
  }
  return reply;
}

function startOf({ reading, event, unread }: Work): When | null {
  const dtstart = event.properties.get('DTSTART');
  if (!dtstart) {
    reading.stats.noStart++;
    unread('no-start', 'this event has no DTSTART, so there is no day to put it on');
    return null;
  }
  const start = parseWhen(dtstart.value, dtstart.params, unread);
  if (start.bad) return null;
  if (!start.allDay && !zoneOf(event)) {
    reading.floating.count++;
    reading.floating.sample ??= start.ymd;
  }
  return start;
}

/** The zone that a timed event names for itself. */
function zoneOf(event: CollectedEvent): string | null {
  const dtstart = event.properties.get('DTSTART');
  return /Z\s*$/i.test(dtstart?.value ?? '') ? 'UTC' : dtstart?.params.TZID || null;
}

/** The day of the series that a changed or cancelled occurrence stands for. */
function occurrenceOf(event: CollectedEvent): Occurrence | null {
  const line = event.properties.get('RECURRENCE-ID');
  const when = line && parseWhen(line.value, line.params, silent);
  return when && !when.bad ? { ymd: when.ymd, srcYmd: when.srcYmd } : null;
}

interface End {
  ymd: DayText;
  hm: TimeText | null;
}

function endOf({ event, unread }: Work, start: When): End {
  const none = { ymd: start.ymd, hm: null };
  const dtend = event.properties.get('DTEND');
  if (dtend) {
    const end = parseWhen(dtend.value, dtend.params, unread);
    if (end.bad) return none;
    if (!start.allDay) return { ymd: end.ymd, hm: end.hm };
    // Whole days end with the day after the last.
    const last = addDaysYmd(end.ymd, -1);
    return last > start.ymd ? { ymd: last, hm: null } : none;
  }
  const duration = event.properties.get('DURATION');
  if (!duration) return none;
  const minutes = parseDuration(duration.value);
  if (minutes === null) {
    unread('unreadable-duration', `could not read DURATION "${duration.value}"`);
    return none;
  }
  if (!start.hm) return { ymd: addDaysYmd(start.ymd, Math.max(0, Math.round(minutes / 1440) - 1)), hm: null };
  const finish = minutesOf(start.hm) + minutes;
  const days = Math.floor(finish / 1440);
  return { ymd: addDaysYmd(start.ymd, days), hm: timeOf(finish - days * 1440) };
}

/** Title and notes; the calendar has no field for a place, so that rides in the notes. */
function textsOf({ event, unread }: Work): { title: string; notes: string } {
  const summary = text(event, 'SUMMARY');
  const description = text(event, 'DESCRIPTION');
  const location = text(event, 'LOCATION');
  const title = clip(summary, MAX_TITLE) || '(untitled event)';
  if (summary.length > MAX_TITLE || description.length > MAX_NOTES || location.length > MAX_TITLE) {
    unread(
      'text-clipped',
      `"${firstPart(title, 40)}" carried unusually long text, which was shortened to fit`,
    );
  }
  const place = location && `📍 ${clip(location, MAX_TITLE)}`;
  return { title, notes: [clip(description, MAX_NOTES), place].filter(Boolean).join('\n') };
}

/** An end that the calendar can show: midnight as the end of the evening before it, and none before the start. */
function soundEnd({ unread }: Work, start: When, end: End, title: string): End {
  if (end.hm === '00:00' && end.ymd === addDaysYmd(start.ymd, 1)) return { ymd: start.ymd, hm: '23:59' };
  if (end.ymd === start.ymd && start.hm && end.hm && end.hm < start.hm) {
    unread(
      'backwards-end',
      `"${title}" finishes before it starts in this file, so its finish time was ignored`,
    );
    return { ymd: start.ymd, hm: null };
  }
  if (end.ymd < start.ymd) {
    unread(
      'backwards-end',
      `"${title}" ends on an earlier day than it starts in this file, so its end was ignored`,
    );
    return { ymd: start.ymd, hm: null };
  }
  return end;
}

/** How the event repeats. A changed occurrence never does; one that changes its series from then on says from when. */
function repeatOf(
  { reading, event, about, unread, info }: Work,
  start: When,
  title: string,
): { repeat: Repeat; changedAt: Occurrence | null } {
  const rrule = event.properties.get('RRULE');
  const rule = rrule && parseRRule(rrule.value, start, unread, info);
  const override = event.properties.get('RECURRENCE-ID');
  if (override) {
    reading.stats.overrides++;
    const fromThenOn = override.params.RANGE?.toUpperCase() === 'THISANDFUTURE';
    const changedAt = fromThenOn && about.uid ? occurrenceOf(event) : null;
    if (!changedAt) unread('moved-occurrence', movedText(title, fromThenOn));
    return { repeat: { recurring: null, byWeekday: null, recEvery: null, recUntil: null }, changedAt };
  }
  const { recurring = null, byWeekday = null, recEvery = null, recUntil = null } = rule ?? {};
  if (recurring) reading.stats.recurring++;
  return { repeat: { recurring, byWeekday, recEvery, recUntil }, changedAt: null };
}

/** The cancelled days: of an all-day event as written, else as they fall on this computer's calendar. */
function skippedDays({ event, unread }: Work, start: When): DayText[] {
  return event.exdates.flatMap(({ value, params }) => {
    if (start.allDay) {
      const digits = /^(\d{4})(\d\d)(\d\d)/.exec(value);
      return digits ? `${digits[1]}-${digits[2]}-${digits[3]}` : [];
    }
    const when = parseWhen(value, params, unread);
    return when.bad ? [] : when.ymd;
  });
}

function nameRepeatLimits(
  { reading, event, unread }: Work,
  start: When,
  { recurring }: Repeat,
  title: string,
): void {
  if (event.exrules > 0) {
    unread(
      'exrule',
      `"${title}" excludes some occurrences by a second rule (EXRULE) that Kinhaven cannot express, so those days will still show`,
    );
  }
  const zone = recurring && !start.allDay && resolveZone(zoneOf(event) ?? '');
  if (zone && driftsApart(reading, start.ymd, zone)) {
    unread(
      'dst-shift',
      `"${title}" repeats across a daylight-saving change; every occurrence is shown at ${start.hm}, which will be an hour out for part of the year`,
    );
  }
}

function driftsApart(reading: Reading, ymd: DayText, zone: string): boolean {
  const key = `${zone} ${ymd}`;
  const drifts = reading.drifts.get(key) ?? _crossesDst(ymd, zone);
  reading.drifts.set(key, drifts);
  return drifts;
}

/** How many days the event gets on the calendar. */
function countSlices({ reading, unread }: Work, start: When, end: End, title: string): number {
  const nights = daysBetween(start.ymd, end.ymd) ?? 0;
  const days = nights > 0 && end.hm === '00:00' ? nights : nights + 1;
  const slices = Math.min(days, reading.maxSpanDays);
  if (days > slices) {
    unread(
      'span-too-long',
      `"${title}" runs for ${days} days; the first ${slices} were imported and the last ${days - slices} were not`,
    );
  }
  if (end.hm && slices === 1 && nights > 0) {
    unread(
      'overnight-event',
      `"${title}" finishes on a later day; Kinhaven can only show a finish time on the same day, so its finish time was dropped`,
    );
  }
  return slices;
}

/** Extra dates of an event, each an event of its own that lasts as long. */
function addExtraDates({ reading, event, unread, info }: Work, oneDay: ImportedEvent, length: number): void {
  const { title, allDay, srcUid } = oneDay;
  let [taken, bad] = [0, 0];
  for (const { value, params } of event.rdates) {
    const when = parseWhen(value.split('/', 1)[0] ?? '', params, silent);
    if (when.bad) {
      bad++;
      continue;
    }
    if (reading.events.length >= MAX_EVENTS) {
      reading.overCap++;
      continue;
    }
    const date = allDay ? when.srcYmd : when.ymd;
    const time = allDay ? null : when.hm;
    const finish = time && length > 0 ? minutesOf(time) + length : Infinity;
    const timeEnd = finish < 1440 ? timeOf(finish) : null;
    // The id never ends in an underscore and digits, the mark of a series' dated copies.
    reading.events.push({ ...oneDay, date, time, timeEnd, srcUid: srcUid && `${srcUid}#rdate-${date}` });
    reading.stats.imported++;
    taken++;
  }
  if (taken > 0) {
    const extra = `${taken} extra date${taken === 1 ? '' : 's'}`;
    info('rdate', `"${title}" also happens on ${extra} (RDATE); each was imported as its own one-off event`);
  }
  if (bad > 0) {
    unread('rdate', `${bad} extra date${bad === 1 ? '' : 's'} (RDATE) on "${title}" could not be read`);
  }
}

function minutesOf(time: TimeText): number {
  return Number(time.slice(0, 2)) * 60 + Number(time.slice(3, 5));
}

function timeOf(minutes: number): TimeText {
  return hmOf(Math.floor(minutes / 60), minutes % 60);
}
