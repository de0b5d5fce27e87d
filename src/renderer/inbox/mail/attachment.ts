// One attachment of an e-mail: what it is called, what it is, and the way to its bytes. Most lie on the relay; those of mail
// that this computer fetched from a mailbox itself are files here already.

import type { EmailAttachment, InboxItem } from '../../../shared/document';
import { fetchAttachmentBytes } from '../attachment-bytes';

export interface Attached {
  /** The relay's id, or `local-` and its place in the e-mail. */
  key: string;
  name: string;
  /** MIME type, as the sender gave it. */
  type: string;
  /** Bytes; 0 when nobody said. */
  size: number;
  /** Blank for one on the relay. */
  path: string;
}

const DOCUMENT_TYPE = /pdf|msword|officedocument|text\/plain|text\/csv|rtf/i;
const DOCUMENT_NAME = /\.(?:pdf|docx?|txt|csv|rtf)$/i;

export function attachedTo({ attachments }: Pick<InboxItem, 'attachments'>): Attached[] {
  return (attachments ?? []).map(attached);
}

export function attached(attachment: EmailAttachment, at: number): Attached {
  const { id, name, filename, type, contentType, size, path } = attachment;
  return {
    key: id || `local-${at}`,
    name: name || filename || 'attachment',
    type: type || contentType || '',
    size: size || 0,
    path: id ? '' : (path ?? ''),
  };
}

export function isPicture({ type }: Attached): boolean {
  return type.startsWith('image/');
}

/** Whether it has words that this computer can read. */
export function isDocument(each: Attached): boolean {
  return !isPicture(each) && (DOCUMENT_TYPE.test(each.type) || DOCUMENT_NAME.test(each.name));
}

/** What the relay knows the e-mail by. */
export function relayIdOf({ relayId, id }: Pick<InboxItem, 'relayId' | 'id'>): string {
  return relayId || id;
}

/** Nothing is lost with it. */
export class EmptyFileError extends Error {
  constructor() {
    super('this file is empty');
  }
}

/**
 * The file's bytes; nothing for one that lies here. Rejects with an `AttachmentError` when the relay doesn't give them, and
 * with an `EmptyFileError`.
 */
export async function bytesOf(relayId: string, { key, path }: Attached): Promise<Bytes | null> {
  if (path) return null;
  const bytes = await fetchAttachmentBytes(relayId, key);
  if (!bytes.length) throw new EmptyFileError();
  return bytes;
}

type Bytes = Awaited<ReturnType<typeof fetchAttachmentBytes>>;

/** Puts the file into the archive and answers its path. Rejects with what the disk says. */
export async function archive(
  { name, type, path }: Attached,
  bytes: Bytes | null,
  category?: string,
): Promise<string> {
  const { photos } = kinhaven;
  const answer = await (bytes
    ? photos.saveAttachment(bytes, name, type, category)
    : photos.saveAttachmentPath(path, name, type, category));
  if (!answer.ok) throw new Error(answer.error || 'save failed');
  return answer.path;
}

const UNITS = ['B', 'KB', 'MB', 'GB'];

/** "182.4 KB" */
export function formatSize(bytes: number | undefined): string {
  if (!bytes) return '0 B';
  const unit = Math.min(UNITS.length - 1, Math.max(0, Math.floor(Math.log2(bytes) / 10)));
  return `${Number((bytes / 1024 ** unit).toFixed(2))} ${UNITS[unit]}`;
}
