// An e-mail of the inbox: what it is known by, and what becomes of it. Changes here are to the record in memory;
// `keepMail` (change.ts) then tells, draws and saves them.

import type { DayText, InboxItem, Milliseconds } from '../../shared/document';
import {
  _senderEmail,
  dayWritten,
  extractOriginalSender,
  refDayFor,
  wordsOfMail,
} from '../../shared/mail-text';
import { asTime } from '../../shared/ops-reducer/foreign';
import { triageTs } from '../../shared/ops-reducer/triage';
import { isLost } from '../core/records/mail-pages';
import { state } from '../core/state';
import { isHiding } from '../sharing/folders';
import { keepsArchive } from '../sharing/stays-here';
import { triageOf } from './triage';

/**
 * What an e-mail is known by, in the inbox and in the relay's listing alike. Not every sender gives it a Message-ID. Blank
 * matches nothing.
 */
export function _emailKey({
  messageId,
  relayId,
  id,
}: Pick<InboxItem, 'messageId' | 'relayId' | 'id'>): string {
  return messageId || relayId || id || '';
}

/** Filed, or marked as done: this computer's record of the e-mail, which nothing done elsewhere removes. */
export function _inboxHandled({ filed, status }: InboxItem): boolean {
  return filed === true || status === 'filed' || status === 'actioned';
}

/** How long the inbox keeps mail that nobody deals with. */
const KEPT_MS = 30 * 24 * 60 * 60 * 1000;

/** Whether the e-mail still asks something of the family. What it names may be over: the bill of a past day may still be open. */
export function isWaiting(item: InboxItem, now: Milliseconds = Date.now()): boolean {
  return !_inboxHandled(item) && !(now - waitingSince(item) > KEPT_MS);
}

/** In the languages that relatives' mail programs speak, and with the count that some add. */
export const REPLY = /^\s*(?:re|aw|sv|antw)\s*(?:\[\d+\]\s*)?:\s*/i;

/**
 * What somebody wrote back to the family: a letter in the making. With an attachment it is an e-mail like any other, so that
 * this can be filed.
 */
export function _isReplyInboxItem({ attachments, isReply, subject = '' }: InboxItem): boolean {
  return !attachments?.length && (!!isReply || REPLY.test(subject));
}

/** The words of a forwarded e-mail, which some programs quote; blank for any other. */
function forwardedWords(item: InboxItem): string {
  return /^\s*fwd?\s*:/i.test(item.subject ?? '') ? wordsOfMail(item).replace(/^> ?/gm, '') : '';
}

/** Whom an e-mail names as the one who wrote it; null when it names nobody. */
export function writerNamed(item: InboxItem): { name: string; email: string } | null {
  return extractOriginalSender(forwardedWords(item) || wordsOfMail(item));
}

/**
 * Whose mail it is, to know where more of it goes. A parent forwards that of the school and the dentist alike; blank for a writer
 * whom such an e-mail names without an address.
 */
export function writerEmail(item: InboxItem): string {
  const writer = extractOriginalSender(forwardedWords(item));
  return writer ? writer.email : _senderEmail(item.from);
}

/** What an e-mail without a subject is called in the inbox. */
export const NO_SUBJECT = '(no subject)';

/** Blank where the sender gave none: a photo from Nana's phone is captioned for the newsletter with what stands here. */
export function subjectOf({ subject = '' }: InboxItem): string {
  return subject === NO_SUBJECT ? '' : subject.trim();
}

/** The day from which the e-mail's "tomorrow" is counted. What a parent forwards may be some days old by then. */
export function emailRefDay(item: InboxItem): DayText {
  const came = refDayFor(item.date);
  const written = dayWritten(forwardedWords(item));
  return written && written < came ? written : came;
}

/** No later check brings the e-mail in again. */
export function dismissEmail(item: InboxItem): void {
  const key = _emailKey(item);
  if (key && !state.dismissedEmails.includes(key)) state.dismissedEmails.push(key);
}

/**
 * Whether the relay may let go of an e-mail that is dealt with, and everybody else with it. Where this computer's disk has lost
 * what it says, the relay's copy is the last one. Filed where the other parent sees nothing, it is the only one that he can get.
 */
export function mayLetGo(item: Partial<InboxItem>): boolean {
  const { keepOnRelay, filedElsewhere, status, folderId } = item;
  if (keepOnRelay || (status === 'filed' && folderId && isHiding(folderId))) return false;
  return (!!filedElsewhere || !keepsArchive()) && !isLost(item);
}

/** When it came, or came back into the inbox. No number for an e-mail without a date. */
export function waitingSince({ date, reopenedAt }: InboxItem): Milliseconds {
  return Math.max(Date.parse(date ?? ''), asTime(reopenedAt));
}

export function markFiled(
  item: InboxItem,
  { folderName, folderId, at = Date.now() }: { folderName: string; folderId?: string; at?: Milliseconds },
): void {
  Object.assign(item, { filed: true, status: 'filed', read: true, folderName, folderId, filedAt: at });
  delete item.untold;
  delete item.filedElsewhere;
  dismissEmail(item);
}

export function markDone(item: InboxItem): void {
  delete item.filedElsewhere;
  // Done once more, it is told with the change itself (change.ts).
  Object.assign(item, { status: 'actioned', read: true, untold: item.reopenedAt ? undefined : Date.now() });
  dismissEmail(item);
}

/** Back into the inbox. It stays there although the relay goes on telling that it was dealt with. */
export function markReopened(item: InboxItem, at?: Milliseconds): void {
  Object.assign(item, { filed: false, status: null });
  delete item.untold;
  // Later than all that the family did with it before, also by a clock that is ahead of this one.
  item.reopenedAt = at ?? Math.max(Date.now(), triageTs(triageOf(item)) + 1);
}
