// The words in an e-mail's pictures and documents, where schools like to put their dates. Only the parents send mail to
// this address, and everything is read on this computer.

import type { EmailAttachment, InboxItem } from '../../shared/document';
import { bringPages } from '../core/records/mail-pages';
import { saveInbox, state } from '../core/state';
import { refresh } from '../core/views';
import { AttachmentError, fetchAttachmentBytes } from './attachment-bytes';
import { readDates } from './proposals';

/** Of one attachment, in characters. */
const MOST_TEXT = 20_000;
const ITEMS_A_PASS = 5;

const READABLE_TYPE = /^image\/|pdf|msword|officedocument|text\/plain|text\/csv|rtf/;
const READABLE_NAME = /\.(?:jpe?g|png|hei[cf]|gif|webp|bmp|tiff?|pdf|docx?|txt|csv|rtf)$/i;

/** Reads what it can of a new e-mail. What couldn't be fetched now is tried again later, with all the others. */
export async function readAttachments(item: InboxItem): Promise<void> {
  for (const attachment of readableOf(item)) {
    try {
      item.attText += await textOf(item, attachment);
    } catch {
      item._attTried = 0;
    }
  }
}

let _attBackfilling = false;
/** What failed before waits for the others, or a few e-mails could keep all of them from being read. */
const failures = new WeakMap<InboxItem, number>();

/** Reads the attachments of a few e-mails that couldn't be read when they came. Each drawing of the inbox starts it. */
export async function _backfillAttText(): Promise<void> {
  if (_attBackfilling) return;
  const failed = (item: InboxItem): number => failures.get(item) ?? 0;
  const candidates = state.inbox.filter(isUnread).toSorted((a, b) => failed(a) - failed(b));
  if (!candidates.length) return;
  _attBackfilling = true;
  let changed = false;
  try {
    for (const item of candidates.slice(0, ITEMS_A_PASS)) {
      if (await readLate(item)) changed = true;
      else failures.set(item, failed(item) + 1);
    }
  } finally {
    _attBackfilling = false;
  }
  if (!changed) return;
  void saveInbox();
  // The drawing starts the next pass.
  refresh('inbox');
}

function isUnread(item: InboxItem): boolean {
  const { kind, isReply, apart, _attTried, relayId } = item;
  const attText = item.attText || apart?.includes('attText');
  if (kind !== 'email' || isReply || _attTried || !relayId) return false;
  return (!attText || _attTried === 0) && readableOf(item).length > 0;
}

/** Answers whether there is nothing left to try. */
async function readLate(item: InboxItem): Promise<boolean> {
  let text = '';
  try {
    for (const attachment of readableOf(item)) text += await textOf(item, attachment);
  } catch {
    return false;
  }
  if (text) {
    await bringPages(item);
    item.attText = text;
    readDates(item);
  }
  item._attTried = 1;
  return true;
}

function readableOf({ attachments }: InboxItem): EmailAttachment[] {
  return (attachments ?? []).filter(
    ({ id, name = '', type = '' }) => !!id && (READABLE_TYPE.test(type) || READABLE_NAME.test(name)),
  );
}

/** Blank for one without words and for one that the relay no longer has. Fails when it may still work later. */
async function textOf(
  { relayId = '' }: InboxItem,
  { id = '', name = '', type }: EmailAttachment,
): Promise<string> {
  let buffer: Uint8Array;
  try {
    buffer = await fetchAttachmentBytes(relayId, id);
  } catch (error) {
    if (error instanceof AttachmentError && error.isGone) return '';
    throw error;
  }
  const answer = await kinhaven.photos.extractDocText({ buffer, name, mimeType: type });
  if (!answer.ok || !answer.text) return '';
  return `\n\n[Attachment: ${name}]\n${answer.text.slice(0, MOST_TEXT)}`;
}
