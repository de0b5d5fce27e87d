// An e-mail that is filed more than once: taken back and filed elsewhere, or by both parents in the same minute. There is one of
// all that it leaves among the family's moments, and it lies where the e-mail was filed last, with the words that it has by now.

import type { MailFiling, Moment } from '../../../shared/document';
import { state } from '../../core/state';
import { fileMomentToFolder, tellFiling } from '../../folders/filing';
import { changeLettersItem } from '../../letters/store';
import { mayLeave } from '../../sharing/push-set';
import { placeIn } from './into-folder';

/** Answers under whom it was filed until now: null for everybody, nothing for an e-mail that is filed for the first time. */
export async function moveAlong({
  relayId,
  folderId,
  kidId,
}: MailFiling): Promise<string | null | undefined> {
  const left = momentsOf(relayId);
  const before = left[0] && (left[0].kidId ?? null);
  for (const moment of left) {
    const place = placeIn(folderId, moment);
    const isThere = (moment.folderId ?? null) === place.folderId;
    if (isThere && (moment.kidId ?? null) === kidId) continue;
    Object.assign(moment, { kidId, folderOnly: place.folderOnly });
    const card = isThere && state.lettersCards.items[moment.lcItemId ?? ''];
    if (card) await changeLettersItem(card, { kidId });
    if (!isThere) await fileMomentToFolder(moment, place.folderId, { received: false });
    tellFiling(moment, place.folderId, { kidId });
  }
  return before;
}

/** By this the later one of two filings stands on every computer. What was moved is told already. */
export function tellWhere({ relayId }: MailFiling): void {
  for (const moment of momentsOf(relayId)) {
    const { kidId = null, folderId = null } = moment;
    if (!moment._at?.['folderId'] && mayLeave(moment, 'both parents'))
      tellFiling(moment, folderId, { kidId });
  }
}

function momentsOf(relayId: string): Moment[] {
  return relayId ? state.events.filter(({ emailId }) => emailId === relayId) : [];
}
