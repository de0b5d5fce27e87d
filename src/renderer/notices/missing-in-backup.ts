// What stands beside every button that makes a backup: while photos are still on their way here, it would go without them.

import { counted } from '../../shared/counts';
import { call } from '../core/hooks';
import { html, type Html } from '../core/markup';
import { _photoSrc } from '../core/outbox';
import { state } from '../core/state';
import { keepsArchive } from '../sharing/stays-here';
import { toCome } from './background-work';

export function missingInBackup(): Html {
  const words = wordsNow();
  return html`<p class="small quiet missing-in-backup" role="status" ${!words && 'hidden'}>${words}</p>`;
}

/** To call whenever something arrived. */
export function updateMissingInBackup(): void {
  const words = wordsNow();
  for (const line of document.querySelectorAll<HTMLElement>('.missing-in-backup')) {
    if (line.textContent !== words) line.textContent = words;
    line.hidden = !words;
  }
}

function wordsNow(): string {
  const count = toCome();
  if (count)
    return `⏳ Still on their way to this computer: ${counted(count, 'photo or video', 'photos and videos')}. A backup made now goes without them.`;
  return isBeginning()
    ? '⏳ Your family’s photos are only beginning to arrive on this computer. A backup made now goes without them.'
    : '';
}

/** Just after it joined nobody knows yet how many there are. */
function isBeginning(): boolean {
  const { config, events } = state;
  const hasJoined = !!config.isCoParent || keepsArchive();
  const isKnown = call('hasAskedForAll') !== false && events.length > 0;
  return hasJoined && !isKnown && !events.some(({ photo, video }) => _photoSrc(photo) || _photoSrc(video));
}
