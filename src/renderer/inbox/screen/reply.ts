// Replies: what relatives write back to the family. Each is a letter in the making.

import type { InboxItem } from '../../../shared/document';
import { $ } from '../../core/basics';
import { addLettersItem } from '../../letters/store';
import { keepMail } from '../change';
import { markFiled } from '../item';
import { _emitTriageDesk } from '../triage';
import { getContactName } from './contacts';
import { drawInbox, itemById } from './record';

/** In the languages that relatives' mail programs speak, and with the count that some add. */
const REPLY = /^\s*(?:re|aw|sv|antw)\s*(?:\[\d+\]\s*)?:\s*/i;
const LETTERS = 'Letters & Cards';

/** With an attachment it is an e-mail like any other, so that this can be filed. */
export function _isReplyInboxItem({ attachments, isReply, subject = '' }: InboxItem): boolean {
  return !attachments?.length && (!!isReply || REPLY.test(subject));
}

/** Keeps it among the family's letters, for the child that its card names. */
export async function saveInboxReplyAsLetter(id: string): Promise<void> {
  const item = itemById(id);
  if (!item) return;
  const { from, subject = '', text = '' } = item;
  void addLettersItem({
    from: getContactName(from),
    kidId: $<HTMLSelectElement>(`replyKid-${id}`)?.value || null,
    subject: subject.replace(REPLY, ''),
    text: text.trim(),
  });
  markFiled(item, { folderName: LETTERS });
  await keepMail({
    handled: [item],
    also: ['lettersCards'],
    tell: () => _emitTriageDesk(item.relayId, 'file', { folderName: LETTERS }),
    draw: drawInbox,
    say: '💌 Saved to Letters & Cards',
    sync: true,
  });
}
