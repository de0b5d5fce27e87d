// What a parent does with the dates of an e-mail, on its card and beside the open one.

import type { InboxItem, Proposal } from '../../../shared/document';
import { _calDupConfirmDesk } from '../../calendar/match';
import { bringPages } from '../../core/records/mail-pages';
import { state } from '../../core/state';
import { refreshCurrentView } from '../../core/views';
import type { Change } from '../../sharing/change';
import { keepMail } from '../change';
import { whoseDate } from '../children';
import { addEntry, newEntryId, onCalendar, slotOf } from '../entries';
import { once } from '../once';
import { asWritten } from '../proposals';
import type { Written } from './date-row';
import { eventNotesFrom } from './event-notes';
import { drawInbox, drawSuggestion, itemById, keepSilently } from './record';

/** `typed`: what the parent wrote over it. The e-mail's own reading stays as it was. */
export async function approveProposal(id: string, i: number, typed: Written = {}): Promise<void> {
  const item = itemById(id);
  const proposal = item?.proposals?.[i];
  if (!item || !proposal) return;
  const written = { ...proposal.written, ...typed };
  await bringPages(item);
  const told = await once(proposal, () => add(item, proposal, written));
  if (!told) return;
  // Its attachments may have been read meanwhile, and the dates with them.
  const { proposals = [] } = item;
  const isSame = (each: Proposal): boolean =>
    slotOf(each) === slotOf(proposal) && each.title === proposal.title;
  const date = (proposals.includes(proposal) ? null : proposals.find(isSame)) ?? proposal;
  date.added = true;
  if (told.sync && Object.keys(written).length) date.written = written;
  item.calendarAdded = true;
  await keepMail({ draw: () => drawBoth(item), ...told });
}

export async function dismissSuggestionDate(id: string, i: number): Promise<void> {
  const item = itemById(id);
  const date = item?.proposals?.[i];
  if (!item || !date) return;
  date.dismissed = true;
  await keepSilently({ draw: () => drawBoth(item) });
}

export async function restoreSuggestionDates(id: string): Promise<void> {
  const item = itemById(id);
  if (!item) return;
  for (const date of item.proposals ?? []) delete date.dismissed;
  await keepSilently({ draw: () => drawBoth(item) });
}

/**
 * Answers what the parent hears of it, null when they left the question. One that is there already isn't added unless they say
 * so.
 */
async function add(
  item: InboxItem,
  proposal: Proposal,
  written: Written,
): Promise<Pick<Change, 'say' | 'sync'> | null> {
  const wanted = asWritten({ ...proposal, written });
  const match = onCalendar(item, proposal, wanted);
  const isWanted = !match || (await _calDupConfirmDesk(match));
  if (isWanted === null) return null;
  if (!isWanted) return { say: '✓ Already on your calendar' };
  const kidId = whoseDate(item, proposal);
  const notes = eventNotesFrom(item);
  await addEntry(wanted, { kidId, notes, ...(!match && newEntryId(item, proposal)) }, { again: !!match });
  return { say: '✓ Saved to your calendar', sync: true };
}

/** The e-mail's card, or another view, lies below its suggestions. */
function drawBoth(item: InboxItem): void {
  drawSuggestion(item);
  if (state.view === 'inbox') drawInbox();
  else refreshCurrentView();
}
