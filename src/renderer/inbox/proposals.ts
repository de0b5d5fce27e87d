// The dates that an e-mail names, as the inbox offers them for the calendar.

import type { InboxItem, Proposal } from '../../shared/document';
import { proposalsFromText, type DateProposal } from '../../shared/date-engine';
import { emailParseText } from '../../shared/mail-text';
import { emailRefDay } from './item';

/** Reads the e-mail's dates again. One that is on the calendar already stays marked so. */
export function readProposals(item: InboxItem): Proposal[] {
  const added = new Set((item.proposals ?? []).filter((one) => one.added).map(slotOf));
  return datesIn(item).map((found) => {
    const proposal = proposalOf(found);
    if (added.has(slotOf(proposal))) proposal.added = true;
    return proposal;
  });
}

/**
 * All that the date engine makes of the e-mail with its attachments. A reply is correspondence, and no dates are looked for in
 * it.
 */
export function datesIn(item: InboxItem): DateProposal[] {
  if (item.isReply) return [];
  return proposalsFromText(emailParseText(item), emailRefDay(item), item.subject || 'Event');
}

/** What is the same day and time is the same date. */
export function slotOf({ date, time }: Pick<Proposal, 'date' | 'time'>): string {
  return `${date} ${time ?? ''}`;
}

/** Only a series without an end has them. */
export function seriesOf({
  recurring,
  byWeekday,
  recEvery,
}: DateProposal): Pick<Proposal, 'recurring' | 'byWeekday' | 'recEvery'> {
  return recurring ? { recurring, byWeekday: byWeekday ?? null, recEvery: recEvery ?? 1 } : {};
}

function proposalOf(found: DateProposal): Proposal {
  const { date, dateEnd, time, timeEnd, title, context, weekdayMismatch } = found;
  return { date, dateEnd, time, timeEnd, title, ctx: context, weekdayMismatch, ...seriesOf(found) };
}
