// What the family did with its mail, the same on every device: filed and deleted hold for everybody, read for each parent.

import type { EmailTriageOp, InboxItem, Milliseconds, TriageEntry } from '../../shared/document';
import { applyOp } from '../../shared/ops-reducer';
import { myRole, uid } from '../core/basics';
import { onceABurst } from '../core/burst';
import { emitSyncOp } from '../core/outbox';
import { saveConfig, state } from '../core/state';
import { syncPushSoon } from '../sharing/ask-for-pass';

export function _fsTriageDesk(): { readonly [relayId: string]: TriageEntry } {
  return state.config.emailTriage ?? {};
}

/** Whether this parent has read the e-mail, here or on another device. */
export function _emailReadDesk(item: InboxItem | null | undefined): boolean {
  if (!item) return false;
  return item.read === true || !!triageOf(item)?.r?.[myRole()];
}

/** Nothing was heard of an e-mail that no device has dealt with. */
export function triageOf({ relayId }: Pick<InboxItem, 'relayId'>): TriageEntry | undefined {
  const triage = _fsTriageDesk();
  return relayId && Object.hasOwn(triage, relayId) ? triage[relayId] : undefined;
}

/**
 * Tells the family's devices what this parent did with an e-mail. Never for what another device did: each would tell it
 * the next, without end. `at`: what it is to be measured by, when that wasn't now.
 */
export function _emitTriageDesk(
  relayId: string | undefined,
  act: EmailTriageOp['act'],
  { folderName, at }: { folderName?: string; at?: Milliseconds } = {},
): void {
  if (!relayId) return;
  const op: EmailTriageOp = { kind: 'email-triage-op', relayId, act, who: myRole(), ts: Date.now() };
  if (folderName) op.folderName = folderName;
  try {
    // The outbox gives it the time by which it holds here too.
    emitSyncOp(op, at);
  } catch (error) {
    console.error('The other devices don’t hear of an e-mail:', error);
  }
  applyOp(state, op, { now: Date.now, uid, myRole: myRole() });
  saveSoon();
  syncPushSoon();
}

/** Both parents see that it is dealt with. `isSeen`: whether they both see the folder, too. */
export function tellFiled(item: InboxItem, isSeen = true): void {
  _emitTriageDesk(item.relayId, 'file', { folderName: (isSeen && item.folderName) || 'a folder' });
  item.filedAt = triageOf(item)?.f?.t ?? item.filedAt;
}

/** One write for all that a parent does at once. */
const saveSoon = onceABurst(saveConfig);
