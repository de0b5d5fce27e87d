// Replies: what relatives write back to the family. Each is a letter in the making.

import type { InboxItem } from '../../../shared/document';
import { wordsOfMail } from '../../../shared/mail-text';
import { $ } from '../../core/basics';
import { bringPages } from '../../core/mail-pages';
import { addLettersItem, keepLetters, type LetterFields } from '../../letters/store';
import { keepMail } from '../change';
import { markFiled, REPLY } from '../item';
import { once } from '../once';
import { _emitTriageDesk } from '../triage';
import { getContactName } from './contacts';
import { drawInbox, itemById } from './record';

const LETTERS = 'Letters & Cards';

/** Whose letters the disk refused. Saved once more, none is made a second time. */
const unsaved = new WeakSet<InboxItem>();

/** Keeps it among the family's letters, for the child that its card names. */
export async function saveInboxReplyAsLetter(id: string): Promise<void> {
  const item = itemById(id);
  if (item) await once(item, () => save(item));
}

async function save(item: InboxItem): Promise<void> {
  await bringPages(item);
  // On disk first: nothing else has the letter once the relay has let go of the e-mail.
  if (!(await (unsaved.has(item) ? keepLetters({}) : addLettersItem(letterOf(item))))) {
    unsaved.add(item);
    return;
  }
  markFiled(item, { folderName: LETTERS });
  await keepMail({
    handled: [item],
    tell: () => _emitTriageDesk(item.relayId, 'file', { folderName: LETTERS }),
    draw: drawInbox,
    say: '💌 Saved to Letters & Cards',
    sync: true,
  });
}

function letterOf(item: InboxItem): LetterFields {
  const { id, from, subject = '' } = item;
  return {
    from: getContactName(from),
    kidId: $<HTMLSelectElement>(`replyKid-${id}`)?.value || null,
    subject: subject.replace(REPLY, ''),
    text: wordsOfMail(item),
  };
}
