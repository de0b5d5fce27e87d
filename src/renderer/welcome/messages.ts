// What joining and starting a family ask, and the two steps that both must get right: a save that really is on
// disk, and a backup that really is whole.

import { reasonOf, toast } from '../core/basics';
import { ask } from '../core/forms/dialogs';
import { askText } from '../core/forms/small-forms';

/** Asks for one word in capitals before something that can't be taken back. */
export async function typedWord(question: string, word: string): Promise<boolean> {
  const answer = await askText(question, word);
  if (answer === null) return false;
  if (answer.trim().toUpperCase() === word) return true;
  toast(`Nothing changed — you need to type ${word} exactly.`);
  return false;
}

/** Saves, and asks a parent to help for as long as the disk refuses. False when they gave up. */
export async function surelySave(save: () => Promise<boolean>): Promise<boolean> {
  while (!(await save().catch(() => false))) {
    const question =
      'This computer couldn’t save that. Check that its disk isn’t full.\n\nUntil it is saved, it is forgotten when Kinhaven closes.';
    if (!(await ask(question, 'Try again', { no: 'Not now', isMild: true }))) return false;
  }
  return true;
}

/** Backs everything up to a place that the parent chooses. Only what was found whole afterwards counts as made. */
export async function backUp(): Promise<'made' | 'canceled' | { failed: string }> {
  try {
    const answer = await kinhaven.backup.run();
    if (!answer.ok) return answer.canceled ? 'canceled' : { failed: answer.error || 'unknown' };
    if (answer.verified) return 'made';
    return {
      failed: 'what was written doesn’t match what is here. Try again, ideally onto a different drive.',
    };
  } catch (error) {
    return { failed: reasonOf(error) };
  }
}
