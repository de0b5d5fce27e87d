// Whether this computer has heard what the family did with its mail while it was away. The relay alone tells too little: that
// an e-mail was dealt with, and not that a parent has taken it back since.

import { _sync, activeTransport } from '../core/sync-state';
import { _bgWork } from '../notices/background-work';

/** Longer than the longest break between two sync passes. */
const RECENT_MS = 20 * 60_000;

const started = Date.now();

export function hasHeardFamily(now = Date.now()): boolean {
  const { folder, relay } = _sync;
  // It syncs with nobody. Until the host was asked, that isn't known.
  if (folder.lastPull !== undefined && !activeTransport()) return true;
  const heardAt = Math.max(...[folder, relay].map(({ lastPull }) => Date.parse(lastPull ?? '') || 0));
  // What a pass brought may not have been all.
  return heardAt >= started && now - heardAt < RECENT_MS && !_bgWork.pulling;
}
