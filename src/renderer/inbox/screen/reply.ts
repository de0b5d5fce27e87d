// Replies: what relatives write back to the family. Each is a letter in the making.

import type { InboxItem, LettersItem } from '../../../shared/document';
import { wordsOfMail } from '../../../shared/mail-text';
import { $ } from '../../core/basics';
import { addLettersItem, changeLettersItem, type LetterFields } from '../../letters/store';
import { lettersItem } from '../../letters/tree';
import { keepMail } from '../change';
import { emailEventId } from '../entries';
import { markFiled, REPLY } from '../item';
import { once } from '../once';
import { bringWords } from '../pages';
import { tellFiled } from '../triage';
import { getContactName } from './contacts';
import { drawInbox, itemById } from './record';

const LETTERS = 'Letters & Cards';

/** The letter that was made of it on any of the family's computers, with the words that it has by now. */
export function letterOf({ relayId, id }: InboxItem): LettersItem | undefined {
  return lettersItem(letterIdOf({ relayId, id }));
}

/** Keeps it among the family's letters, for the child that its card names. */
export async function saveInboxReplyAsLetter(id: string): Promise<void> {
  const item = itemById(id);
  if (item) await once(item, () => save(item));
}

async function save(item: InboxItem): Promise<void> {
  if (!(await bringWords(item))) return;
  // On disk first: nothing else has the letter once the relay has let go of the e-mail.
  const kidId = $<HTMLSelectElement>(`replyKid-${item.id}`)?.value || null;
  const held = letterOf(item);
  const saved = held
    ? changeLettersItem(held, { kidId })
    : addLettersItem({ ...wordsOf(item), kidId }, undefined, letterIdOf(item));
  if (!(await saved)) return;
  markFiled(item, { folderName: LETTERS });
  await keepMail({
    handled: [item],
    tell: () => tellFiled(item),
    draw: drawInbox,
    say: '💌 Saved to Letters & Cards',
    sync: true,
  });
}

function letterIdOf({ relayId, id }: Pick<InboxItem, 'relayId' | 'id'>): string {
  return `lc-${emailEventId(relayId || id, 'letter')}`;
}

function wordsOf(item: InboxItem): LetterFields {
  const { from, subject = '', date = '' } = item;
  const createdAt = Date.parse(date);
  return {
    from: getContactName(from),
    subject: subject.replace(REPLY, ''),
    text: wordsOfMail(item),
    // It is a letter of its day, whenever a parent saves it.
    ...(createdAt && { createdAt }),
  };
}
