// The dates of a filed e-mail go onto the family's calendar.

import type { InboxItem, SuggestionDate } from '../../../shared/document';
import { addCalendarEvent } from '../../calendar/store';
import { eventNotesFrom } from '../screen/event-notes';
import { _recurFieldsDesk } from '../screen/to-calendar';
import { childNamed } from './children';

/** An event without a time would hide at the top of its day. */
const DAY_BEGINS = '08:00';

/** What a parent neither added before nor set aside. */
export async function addDates(item: InboxItem, kidId: string | null): Promise<void> {
  const { suggestion, subject } = item;
  const notes = eventNotesFrom(item);
  for (const date of suggestion?.dates ?? []) {
    if (!date.date || date.dismissed || date.added) continue;
    const title = date.title || subject || 'Event';
    try {
      await addDate({ ...date, title }, { kidId: childNamed(date.relatedChild)?.id ?? kidId, notes });
    } catch (error) {
      console.warn('A date of an e-mail stays off the calendar:', error);
    }
  }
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
