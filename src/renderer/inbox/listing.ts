// What the relay says is in the family's mailbox. Most of it was written by strangers.

import type { EmailAttachment } from '../../shared/document';
import { asId, asText, asTime, isRecord, listIn, type Fields } from '../../shared/ops-reducer/foreign';
import { wellFormedList } from '../../shared/well-formed';
import { askMailbox, type MailboxAccess } from './relay-mailbox';

export interface ListedEmail {
  id: string;
  from: string;
  subject: string;
  /** ISO; blank when the relay gives none that can be read. */
  receivedAt: string;
  text: string;
  html: string;
  attachments: EmailAttachment[];
  messageId: string;
  isReply: boolean;
}

export interface Listing {
  /** The newest ones. That an e-mail isn't among them says nothing about it. */
  emails: ListedEmail[];
  /** The relay ids of all e-mails that were dealt with on some device. */
  deleted: string[];
  /** How many e-mails are there in all. */
  total: number;
}

/** Fails with a sentence that says what went wrong. */
export async function listMailbox(access: MailboxAccess, limit: number): Promise<Listing> {
  const answer = await askMailbox(access, ['inbox'], { query: `?limit=${limit}` }).catch((error: Error) => {
    throw new ListingError(`Network error: ${error.message}`);
  });
  if (!answer.ok) throw new ListingError(`Email check failed (${answer.status})`);
  const listing = (await answer.json().catch(() => null)) as unknown;
  if (!isRecord(listing)) throw new ListingError('Email format error');
  const emails = wellFormedList(listIn(listing, 'emails') as Fields[]).map(readEntry);
  const deleted = listIn(listing, 'deleted').map(asId).filter(Boolean);
  return { emails, deleted, total: typeof listing.total === 'number' ? listing.total : emails.length };
}

export class ListingError extends Error {}

/** Changes whenever mail arrives or leaves, and is the same for a listing of one e-mail and of all. */
export function _inboxSigOfDesk({ emails, deleted, total }: Listing): string {
  return [total, emails[0]?.id ?? '', deleted.length].join('|');
}

function readEntry(entry: Fields): ListedEmail {
  const received = Date.parse(asText(entry.receivedAt));
  return {
    id: asId(entry.id),
    from: asText(entry.from),
    subject: asText(entry.subject),
    receivedAt: Number.isFinite(received) ? new Date(received).toISOString() : '',
    text: asText(entry.text),
    html: asText(entry.html),
    attachments: (listIn(entry, 'attachments') as Fields[]).map(readAttachment),
    messageId: asText(entry.messageId),
    isReply: entry.isReply === true,
  };
}

export function readAttachment({ id, name, type, size }: Fields): EmailAttachment {
  return { id: asId(id), name: asText(name), type: asText(type), size: asTime(size) };
}
