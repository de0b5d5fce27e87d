// Keeps what a message brings along: its pictures, and the documents together with what they say.

import { extname } from 'node:path';
import type { Attachment } from 'mailparser';
import type { MailboxMessage } from '../../shared/bridge/email';
import { freePath, type Places } from '../archive/places';
import { _atomicWriteSync } from '../core/atomic-write';
import { _isDocAttachment, type Documents } from '../documents/documents';

const DOCUMENT_MAX = 20 * 1024 * 1024;
const DOCUMENT_TEXT_MAX = 20_000;
const NAME_MAX = 60;

/**
 * Adds to the message what it keeps, and answers what the documents say. It throws when the disk refuses: the message must
 * then be read again later, with all that belongs to it.
 */
export type KeepAttachments = (
  message: Pick<MailboxMessage, 'uid' | 'attachments'>,
  attachments: readonly Attachment[],
) => Promise<string>;

export function keepingAttachments(
  { makeFolder }: Pick<Places, 'makeFolder'>,
  { _extractDocText }: Pick<Documents, '_extractDocText'>,
): KeepAttachments {
  return async (message, attachments) => {
    let text = '';
    for (const { content, contentType, filename = '' } of attachments) {
      const isImage = contentType.startsWith('image/');
      if (!isImage && !(_isDocAttachment(contentType, filename) && content.length <= DOCUMENT_MAX)) continue;
      const name = safeName(filename || (isImage ? 'photo' : 'file'));
      const extension = extname(name);
      const stem = `${message.uid}-${name.slice(0, name.length - extension.length)}`;
      const path = freePath(makeFolder('photos', 'pending'), stem, extension);
      _atomicWriteSync(path, content);
      const title = filename || name;
      message.attachments.push({ path, filename: title, contentType, kind: isImage ? 'image' : 'doc' });
      const words = isImage ? '' : await _extractDocText(content, contentType, filename);
      if (words) text += `\n\n[Attachment: ${title}]\n${words.slice(0, DOCUMENT_TEXT_MAX)}`;
    }
    return text;
  };
}

/** A long name loses letters in its middle: without its extension nothing could open the file. */
function safeName(filename: string): string {
  const name = filename.replace(/[^A-Za-z0-9._-]/g, '_');
  const end = extname(name).slice(0, 10);
  return name.length > NAME_MAX ? name.slice(0, NAME_MAX - end.length) + end : name;
}
