// What the calendar has of an e-mail. An event that was made of one of its dates has the same id on all of the family's
// computers, so it is known again whatever a parent has written over it, and there is one of each.

import type { CalendarEvent, InboxItem, Proposal } from '../../shared/document';
import type { CalendarMatch } from '../../shared/mail-text';
import { asId } from '../../shared/ops-reducer/foreign';
import { occurrencesInRange } from '../../shared/recur';
import { _calMatchDesk } from '../calendar/match';
import { wholeStays } from '../calendar/stays';
import { addCalendarEvent } from '../calendar/store';
import { uid } from '../core/basics';
import { writeDate } from '../core/dates';
import { markOf } from '../core/text-mark';
import { state } from '../core/state';
import { whoseDate } from './children';
import { _rangeNoteDesk } from './date-words';

/** An event without a time would hide at the top of its day. */
export const DAY_BEGINS = '08:00';
/** Events that were made while an e-mail was filed are known by so much of their title. */
const TITLE_LENGTH = 60;

/** What is the same day and time is the same date. */
export function slotOf({ date, time }: Pick<CalendarEvent | Proposal, 'date' | 'time'>): string {
  return `${date} ${time ?? ''}`;
}

export function entryOf(item: InboxItem, found: Proposal): CalendarEvent | undefined {
  const ids = idsOf(item, found);
  return state.calendar.events.find(({ id }) => ids.includes(id)) ?? formerSeries(item, found);
}

/**
 * Of the days of a term a parent may have made one series on the calendar, and an earlier version may have read one. Beside a
 * series that is read today a concert at its hour is something else.
 */
function formerSeries(item: InboxItem, found: Proposal): CalendarEvent | undefined {
  const { relayId, proposals = [] } = item;
  if (!relayId) return undefined;
  const mark = `cal-${emailEventId(relayId, '')}`;
  const isRead = (id: string) =>
    proposals.some((date) => date.recurring && idsOf(item, date).includes(id.replace(/-rest$/, '')));
  // An entry of a damaged calendar may have lost its id.
  return state.calendar.events.find(
    (event) => asId(event.id).startsWith(mark) && isDayOf(event, found) && !isRead(event.id),
  );
}

function isDayOf(series: CalendarEvent, { date, time }: Proposal): boolean {
  return !!series.recurring && series.time === time && occurrencesInRange(series, date, date).length > 0;
}

/** Whether the calendar has it just as an earlier version read it, with other hours than the e-mail says. */
export function isMisread({ date, time, title }: CalendarEvent, found: Proposal): boolean {
  const { formerly } = found;
  if (!formerly || !found.time || !title || date !== found.date) return false;
  const was = formerly.time || DAY_BEGINS;
  return was !== found.time && was === time && formerly.title.startsWith(title);
}

/** Whether a parent has deleted the event that was made of the date. */
export function isEntryDeleted(item: InboxItem, found: Proposal): boolean {
  const ids = idsOf(item, found);
  return state.calendar.deleted.some(({ id }) => ids.includes(id));
}

/**
 * Where the date stands on the calendar already: as the event that was made of it, whatever it says by now, or as one that
 * somebody else has added.
 */
export function onCalendar(
  item: InboxItem,
  found: Proposal,
  { title, date, time } = found,
): CalendarMatch | null {
  const held = entryOf(item, found);
  if (held) return { event: held, confidence: isMisread(held, found) ? 'similar' : 'same' };
  const kidId = whoseDate(item, found);
  const known = found.knownAs && _calMatchDesk({ date: found.date, ...found.knownAs }, kidId);
  return known?.confidence === 'same' ? known : _calMatchDesk({ title, date, time: time || null }, kidId);
}

/** Nothing for a date whose event was deleted: the deletion would take the new one along. */
export function newEntryId(item: InboxItem, found: Proposal): { id?: string } {
  const [id] = idsOf(item, found);
  return id && !isEntryDeleted(item, found) ? { id } : {};
}

interface Entry extends Pick<Partial<CalendarEvent>, 'id' | 'kidId'> {
  /** What the e-mail says of it. */
  notes: string;
}

/** Puts a date on the family's calendar. `again`: a parent wants it a second time. */
export async function addEntry(
  whole: Proposal,
  { notes, ...more }: Entry,
  { again = false } = {},
): Promise<void> {
  const [date, apart] = wholeStays(whole);
  // There is one of it too where both parents add it.
  const { id } = more;
  if (apart) await addEntry(apart, { ...more, notes, ...(id && { id: `${id}-rest` }) }, { again });
  const { title, date: day, time } = date;
  const said = [notes, _rangeNoteDesk(date)].filter(Boolean).join(' · ');
  const event: Partial<CalendarEvent> = {
    title,
    date: day,
    time: time || DAY_BEGINS,
    type: time ? 'appointment' : 'school',
    source: 'email',
    scope: 'shared',
    ...(said && { notes: said }),
    ..._recurFieldsDesk(date),
    ...more,
  };
  await addCalendarEvent(event, { again });
}

/** What turns an event into a series, for a date that returns without an end. */
export function _recurFieldsDesk({ recurring, byWeekday, recEvery, date }: Proposal): Partial<CalendarEvent> {
  if (!recurring || !byWeekday?.length) return {};
  return {
    recurring,
    byWeekday: [...byWeekday],
    recEvery: recEvery ?? 1,
    dayOfWeek: writeDate(date, { weekday: 'long' }),
    startDate: date,
  };
}

/** The id of what is made of an e-mail, the same on all of the family's computers. */
export function emailEventId(relayId: string, slot: string): string {
  const known = relayId.replace(/[^\w-]/g, '');
  return known ? `fe-${known}-${slot}` : uid();
}

/**
 * By the day, time and title as they were read: that is what every computer of the family makes of the e-mail. An earlier version
 * may have read others.
 */
function idsOf({ relayId }: InboxItem, found: Proposal): string[] {
  if (!relayId) return [];
  const marks = [{ ...found, ...found.knownAs }, ...(found.formerly ? [{ ...found, ...found.formerly }] : [])]
    .flatMap((known) =>
      [known.title.trim().slice(0, TITLE_LENGTH), known.title].map((title) => [known, title] as const),
    )
    .map(([known, title]) => markOf(`${slotOf(known)} ${title.trim().toLowerCase()}`).replace(':', '-'));
  return [...new Set(marks)].map((mark) => `cal-${emailEventId(relayId, mark)}`);
}
