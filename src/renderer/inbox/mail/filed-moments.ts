// What of an e-mail goes into a folder: its files, or else its words. All computers that file it make the same moments under
// the same ids, so there is one of each, however often and wherever it is filed.

import type { EmailAttachment, MailFiling, Moment } from '../../../shared/document';
import { asTime } from '../../../shared/ops-reducer/foreign';
import { state } from '../../core/state';
import { momentById } from '../../moments/store';
import { AttachmentError } from '../attachment-bytes';
import { emailEventId } from '../entries';
import { archive, attached, bytesOf, EmptyFileError, isPicture } from './attachment';
import { categoryOf, putInto } from './into-folder';

export interface Landed {
  /** How many of the files are in the archive. */
  count: number;
  /** Couldn't be fetched or written this time. */
  late: EmailAttachment[];
  /** The names of those that nobody has any more. */
  lost: string[];
}

export async function fileAttachments(
  filing: MailFiling,
  files: readonly EmailAttachment[],
): Promise<Landed> {
  const landed: Landed = { count: 0, late: [], lost: [] };
  for (const [i, file] of files.entries()) {
    const each = attached(file, i);
    const id = idFor(filing, `a${file.id ?? i}`);
    if (id && !_haveEvent(id)) {
      let photo;
      try {
        photo = await archive(each, await bytesOf(filing.relayId, each), categoryOf(filing.folderId));
      } catch (error) {
        if (each.path) throw error;
        if (error instanceof EmptyFileError) continue;
        if (isGone(error) || !file.id) landed.lost.push(each.name);
        else landed.late.push(file);
        continue;
      }
      const text = `${filing.summary} (${each.name})`;
      await add(filing, id, { type: isPicture(each) ? 'photo' : 'document', text, photo });
    }
    landed.count++;
  }
  return landed;
}

export async function fileNote(filing: MailFiling, text: string): Promise<void> {
  const id = idFor(filing, 'note');
  if (id) await add(filing, id, { type: 'note', text });
}

async function add(filing: MailFiling, id: string, fields: Partial<Moment>): Promise<void> {
  // Another computer's may have arrived while the file came.
  if (_haveEvent(id)) return;
  const { relayId, folderId, kidId, ts, from, received } = filing;
  const moment = { ...fields, id, emailId: relayId || null, kidId, ts, from, scope: 'shared' as const };
  await putInto(folderId, moment, { received });
}

export function _haveEvent(id: string): boolean {
  return !!momentById(id);
}

/**
 * The id of a deleted moment is dead on all of the family's devices: filed once more, it gets another. Blank for one that was
 * deleted since this filing.
 */
function idFor({ relayId, at }: MailFiling, slot: string): string {
  const first = emailEventId(relayId, slot);
  const deleted = state.config.deletedMoments ?? {};
  let id = first;
  for (let again = 2; Object.hasOwn(deleted, id); again++) {
    if (asTime(deleted[id]) >= at) return '';
    id = `${first}-${again}`;
  }
  return id;
}

function isGone(error: unknown): boolean {
  return error instanceof AttachmentError && error.isGone;
}
