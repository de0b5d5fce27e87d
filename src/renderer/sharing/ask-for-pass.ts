// The quiet sync pass that every local change asks for. The sync engine carries it out; nobody else knows it.

import { attempt } from '../core/basics';
import { call } from '../core/hooks';
import { activeTransport } from '../core/sync-state';

const PUSH_WAIT = 1500;

/** Whether the phones' snapshot must be written again. A page begins with a stale one. */
export let _snapDirty = true;

let _pushTimer: ReturnType<typeof setTimeout> | undefined;

export function setSnapDirty(dirty: boolean): void {
  _snapDirty = dirty;
}

/** A shared folder holds all that the family shares, and brings it at each pass: nothing has to be told again there. */
export function isAllToldAnew(): boolean {
  return activeTransport() === 'folder';
}

/** Called after each change that the family shares: one quiet pass once the changes pause. */
export function syncPushSoon(): void {
  if (!activeTransport()) return;
  _snapDirty = true;
  clearTimeout(_pushTimer);
  _pushTimer = setTimeout(() => void attempt('Sync', () => call('syncNow', false)), PUSH_WAIT);
}
