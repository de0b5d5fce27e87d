// The dates of a filed e-mail go onto the family's calendar.

import type { CalendarEvent, InboxItem, Proposal } from '../../../shared/document';
import { refDayFor } from '../../../shared/mail-text';
import { childOf } from '../../calendar/owners';
import { _sameCalEvent, reviseCalEvent } from '../../calendar/store';
import { state } from '../../core/state';
import { whoseDate } from '../children';
import { addEntry, DAY_BEGINS, entryOf, isEntryDeleted, isMisread, newEntryId } from '../entries';
import { asWritten } from '../proposals';
import { eventNotesFrom } from '../screen/event-notes';

/**
 * What a parent neither added before nor set aside nor deleted. What is there goes over to the child under whom the e-mail is
 * filed now, unless a parent has given it to another since. `before`: under whom it was filed until now.
 */
export async function addDates(item: InboxItem, kidId: string | null, before?: string | null): Promise<void> {
  const notes = eventNotesFrom(item);
  for (const date of item.proposals ?? []) {
    if (date.dismissed) continue;
    const wanted = asWritten(date);
    const whose = whoseDate(item, date, kidId);
    try {
      const held = entryOf(item, date) ?? (before === undefined ? undefined : foundAs(wanted, before));
      if (held && isMisread(held, date)) await reviseCalEvent(held.id, () => ({ time: wanted.time }));
      if (held && [before ?? null, whoseDate(item, date, before)].includes(childOf(held)))
        await giveTo(held, whose);
      else if (!held && !date.added && !wasOver(item, date) && !isEntryDeleted(item, date))
        await addEntry(wanted, { kidId: whose, notes, ...newEntryId(item, date) });
    } catch (error) {
      console.warn('A date of an e-mail stays off the calendar:', error);
    }
  }
}

/** `Invoice for 1 to 28 February`, `born on 4 February 2022`: unless a parent has written another day over it. */
function wasOver(item: InboxItem, { date, dateEnd, written }: Proposal): boolean {
  return !written?.date && (dateEnd ?? date) < refDayFor(item.date);
}

/** One that a phone has made of the e-mail has another id. */
function foundAs({ date, time, title }: Proposal, kidId: string | null): CalendarEvent | undefined {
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
