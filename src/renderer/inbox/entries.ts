// What the calendar has of an e-mail. An event that was made of one of its dates has the same id on all of the family's
// computers, so it is known again whatever a parent has written over it, and there is one of each.

import type { CalendarEvent, InboxItem, Proposal, SuggestionDate } from '../../shared/document';
import { markOf } from '../core/text-mark';
import { state } from '../core/state';
import { emailEventId } from './mail/filed-moments';
import { slotOf } from './proposals';

type Found = Pick<Proposal | SuggestionDate, 'date' | 'time' | 'title'>;

export function entryOf(item: InboxItem, found: Found): CalendarEvent | undefined {
  const id = idOf(item, found);
  return id ? state.calendar.events.find((event) => event.id === id) : undefined;
}

/** Whether a parent has deleted the event that was made of the date. */
export function isEntryDeleted(item: InboxItem, found: Found): boolean {
  const id = idOf(item, found);
  return !!id && state.calendar.deleted.some((gone) => gone.id === id);
}

/** Nothing for a date whose event was deleted: the deletion would take the new one along. */
export function newEntryId(item: InboxItem, found: Found): { id?: string } {
  const id = idOf(item, found);
  return id && !isEntryDeleted(item, found) ? { id } : {};
}

function idOf({ relayId }: InboxItem, found: Found): string {
  if (!relayId) return '';
  const mark = markOf(`${slotOf(found)} ${found.title.trim().toLowerCase()}`).replace(':', '-');
  return `cal-${emailEventId(relayId, mark)}`;
}
