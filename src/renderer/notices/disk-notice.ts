// A disk that takes nothing more, told above the views before a parent writes something that would be lost.

import { $ } from '../core/basics';
import { _sync } from '../core/sync-state';
import { syncPushSoon } from '../sharing/ask-for-pass';
import { keepRoom } from './room';

const AGAIN = 900_000;
/** Whoever makes room wants to see that it helped. */
const SOON = 15_000;

let next: ReturnType<typeof setTimeout> | undefined;

export function watchDisk(): void {
  window.addEventListener('focus', () => void look());
  void look();
}

async function look(): Promise<void> {
  clearTimeout(next);
  const trouble = await kinhaven.storage.trouble().catch(() => null);
  const banner = $('diskNotice');
  if (banner && banner.textContent !== (trouble ?? '')) {
    if (!trouble) keepRoom();
    banner.textContent = trouble;
    banner.hidden = !trouble;
    // There may be room now for what has arrived.
    if (_sync.isUnsaved) syncPushSoon();
  }
  clearTimeout(next);
  next = setTimeout(() => void look(), trouble ? SOON : AGAIN);
}
