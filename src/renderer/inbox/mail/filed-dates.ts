// The dates of a filed e-mail go onto the family's calendar.

import type { CalendarEvent, InboxItem, SuggestionDate } from '../../../shared/document';
import { childOf } from '../../calendar/owners';
import { _sameCalEvent, addCalendarEvent, reviseCalEvent } from '../../calendar/store';
import { state } from '../../core/state';
import { whoseDate } from '../children';
import { entryOf, isEntryDeleted, newEntryId } from '../entries';
import { eventNotesFrom } from '../screen/event-notes';
import { _recurFieldsDesk } from '../screen/to-calendar';

/** An event without a time would hide at the top of its day. */
const DAY_BEGINS = '08:00';

/**
 * What a parent neither added before nor set aside nor deleted. What is there goes over to the child under whom the e-mail is
 * filed now, unless a parent has given it to another since. `before`: under whom it was filed until now.
 */
export async function addDates(item: InboxItem, kidId: string | null, before?: string | null): Promise<void> {
  const { suggestion, subject } = item;
  const notes = eventNotesFrom(item);
  for (const date of suggestion?.dates ?? []) {
    if (!date.date || date.dismissed) continue;
    const title = date.title || subject || 'Event';
    const whose = whoseDate(item, date, kidId);
    try {
      const held =
        entryOf(item, date) ?? (before === undefined ? undefined : foundAs({ ...date, title }, before));
      if (held && [before ?? null, whoseDate(item, date, before)].includes(childOf(held)))
        await giveTo(held, whose);
      else if (!held && !date.added && !isEntryDeleted(item, date))
        await addDate({ ...date, title }, { kidId: whose, notes, ...newEntryId(item, date) });
    } catch (error) {
      console.warn('A date of an e-mail stays off the calendar:', error);
    }
  }
}

/** One that a phone has made of the e-mail has another id. */
function foundAs({ date, time, title }: SuggestionDate, kidId: string | null): CalendarEvent | undefined {
  const wanted = { date, time: time || DAY_BEGINS, title };
  return state.calendar.events.find(
    (event) => event.source === 'email' && childOf(event) === kidId && _sameCalEvent(event, wanted),
  );
}

async function giveTo({ id, who, kidId: owner }: CalendarEvent, kidId: string | null): Promise<void> {
  if (kidId === (owner ?? null)) return;
  const isNamed = who?.startsWith('kid:');
  await reviseCalEvent(id, () => ({ kidId, ...(isNamed && { who: kidId ? `kid:${kidId}` : 'both' }) }));
}

/** `id`: for a date that other computers add too. */
export async function addDate(
  date: SuggestionDate,
  { kidId, notes, id }: { kidId: string | null; notes: string; id?: string },
): Promise<void> {
  const { title, date: day, time } = date;
  await addCalendarEvent({
    ...(id && { id }),
    title,
    date: day,
    time: time || DAY_BEGINS,
    type: time ? 'appointment' : 'school',
    kidId,
    source: 'email',
    scope: 'shared',
    ...(notes && { notes }),
    ..._recurFieldsDesk(date),
  });
}
