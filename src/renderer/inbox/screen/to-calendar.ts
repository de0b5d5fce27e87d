// Dates that an e-mail names, on their way onto the family's calendar: from its card, and from what is suggested for it.

import type { CalendarEvent, InboxItem, Proposal, SuggestionDate } from '../../../shared/document';
import { $ } from '../../core/basics';
import { writeDate } from '../../core/dates';
import { bringPages } from '../../core/mail-pages';
import { refreshCurrentView } from '../../core/views';
import { _calDupConfirmDesk, _calMatchDesk } from '../../calendar/match';
import { addCalendarEvent } from '../../calendar/store';
import type { Change } from '../../sharing/change';
import { keepMail } from '../change';
import { whoseDate } from '../children';
import { entryOf, newEntryId } from '../entries';
import { once } from '../once';
import { _rangeNoteDesk } from './date-words';
import { typedDate } from './date-row';
import { eventNotesFrom } from './event-notes';
import { drawInbox, drawSuggestion, itemById, keepSilently } from './record';

const TITLE_LENGTH = 120;
/** An event without a time would hide at the top of its day. */
const DAY_BEGINS = '08:00';

type Wanted = Pick<Proposal, 'date' | 'title' | 'time' | 'recurring' | 'byWeekday' | 'recEvery'>;

/** `corrected`: what the parent wrote over it. The e-mail's own reading stays as it was. */
export async function approveProposal(
  id: string,
  i: number,
  corrected?: Pick<Wanted, 'title' | 'date' | 'time'>,
): Promise<void> {
  const item = itemById(id);
  const proposal = item?.proposals?.[i];
  if (!item || !proposal) return;
  const wanted = { ...proposal };
  if (corrected) {
    wanted.title = corrected.title || proposal.title;
    wanted.date = corrected.date || proposal.date;
    wanted.time = corrected.time;
  }
  await bringPages(item);
  const notes = [eventNotesFrom(item), _rangeNoteDesk(wanted)].filter(Boolean).join(' · ');
  const told = await once(proposal, () => add(wanted, { item, found: proposal, notes }));
  if (!told) return;
  proposal.added = true;
  item.calendarAdded = true;
  await keepMail({ draw: drawInbox, ...told });
}

/** With what stands in the row's fields. */
export async function approveProposalEdited(id: string, i: number): Promise<void> {
  const typed = typedDate(`dedit-${id}-${i}`);
  if (typed) await approveProposal(id, i, { ...typed, time: typed.time || null });
}

export async function addSuggestionDateToCalendar(id: string, i: number, fromEditor: boolean): Promise<void> {
  const item = itemById(id);
  const date = item?.suggestion?.dates?.[i];
  if (!item || !date) return;
  const typed = fromEditor ? typedDate(`sugEdit-${id}-${i}`) : { title: '', date: '', time: '' };
  if (!typed) return;
  const found = { ...date };
  if (fromEditor) takeOver(date, typed);
  const wanted = { ...date, title: date.title || item.subject || 'Event' };
  await bringPages(item);
  const told = await once(date, () => add(wanted, { item, found, notes: eventNotesFrom(item) }));
  if (!told) return;
  date.added = true;
  await keepMail({ draw: () => drawBoth(item), ...told });
}

/** Shows or hides the fields in which a suggested date can be corrected. */
export function toggleSugDateEdit(id: string, i: number): void {
  $(`sugEdit-${id}-${i}`)?.toggleAttribute('hidden');
}

export async function dismissSuggestionDate(id: string, i: number): Promise<void> {
  const item = itemById(id);
  const date = item?.suggestion?.dates?.[i];
  if (!item || !date) return;
  date.dismissed = true;
  await keepSilently({ draw: () => drawSuggestion(item) });
}

export async function restoreSuggestionDates(id: string): Promise<void> {
  const item = itemById(id);
  if (!item?.suggestion) return;
  for (const date of item.suggestion.dates ?? []) delete date.dismissed;
  await keepSilently({ draw: () => drawSuggestion(item) });
}

/** What turns an event into a series, for a date that returns without an end. */
export function _recurFieldsDesk({ recurring, byWeekday, recEvery, date }: Wanted): Partial<CalendarEvent> {
  if (!recurring || !byWeekday?.length) return {};
  return {
    recurring,
    byWeekday: [...byWeekday],
    recEvery: recEvery ?? 1,
    dayOfWeek: writeDate(date, { weekday: 'long' }),
    startDate: date,
  };
}

/**
 * Answers what the parent hears of it, null when they left the question. One that is there already isn't added unless they say
 * so. `found`: the date as the e-mail has it.
 */
async function add(
  wanted: Wanted,
  { item, found, notes }: { item: InboxItem; found: Proposal | SuggestionDate; notes: string },
): Promise<Pick<Change, 'say' | 'sync'> | null> {
  const { title, date, time } = wanted;
  const kidId = whoseDate(item, found);
  const held = entryOf(item, found);
  const match = held
    ? ({ event: held, confidence: 'same' } as const)
    : _calMatchDesk({ title, date, time: time || null }, kidId);
  const isWanted = !match || (await _calDupConfirmDesk(match));
  if (isWanted === null) return null;
  if (!isWanted) return { say: '✓ Already on your calendar' };
  const event: Partial<CalendarEvent> = {
    title,
    date,
    time: time || DAY_BEGINS,
    type: time ? 'appointment' : 'school',
    kidId,
    source: 'email',
    scope: 'shared',
    ..._recurFieldsDesk(wanted),
    ...(!match && newEntryId(item, found)),
  };
  if (notes) event.notes = notes;
  await addCalendarEvent(event, { again: !!match });
  return { say: '✓ Saved to your calendar', sync: true };
}

function takeOver(
  date: SuggestionDate,
  { title, date: day, time }: NonNullable<ReturnType<typeof typedDate>>,
): void {
  if (title) date.title = title.slice(0, TITLE_LENGTH);
  if (day) date.date = day;
  if (time) date.time = time;
}

/** The e-mail's card, or another view, lies below its suggestions. */
function drawBoth(item: InboxItem): void {
  drawSuggestion(item);
  refreshCurrentView();
}
