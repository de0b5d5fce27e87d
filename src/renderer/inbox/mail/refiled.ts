// An e-mail that was taken back into the inbox and is filed once more. What it has left among the family's moments goes along,
// with the words that it has by now.

import { state } from '../../core/state';
import { fileMomentToFolder, tellFiling } from '../../folders/filing';
import { changeLettersItem } from '../../letters/store';
import type { Filing } from './filed-moments';
import { placeIn } from './into-folder';

/** Answers under whom it was filed until now: null for everybody, nothing for an e-mail that is filed for the first time. */
export async function moveAlong({ relayId, folderId, kidId }: Filing): Promise<string | null | undefined> {
  const left = relayId ? state.events.filter(({ emailId }) => emailId === relayId) : [];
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
