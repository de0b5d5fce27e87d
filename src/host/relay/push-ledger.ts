// What this computer has sent to the family's mailbox or got from there. None of it is sent a second time.

import { _pushKey } from '../../shared/push-key';
import type { SyncItem } from '../sync/packing';
import type { SyncMetaFile } from '../sync/sync-meta';

/** How many keys are kept; what the page still offers is kept beyond it. */
export const PUSH_LEDGER_CAP = 20_000;

export interface PushLedger {
  keys(account: string): Set<string | null>;
  /** Adds what was sent or received, and when that was. */
  add(account: string, items: readonly SyncItem[], time?: 'relayLastPush' | 'relayLastPull'): void;
  /** Forgets what the page, which offers these, no longer needs. */
  trim(account: string, offered: readonly string[]): void;
}

export function createPushLedger(
  meta: Pick<SyncMetaFile, '_syncMeta' | 'updateSyncMeta' | 'noteTime'>,
): PushLedger {
  // Without these the same photos would travel on every pass for as long as the disk is full.
  let unwritten: { account: string; keys: string[] } = { account: '', keys: [] };
  const heldBack = (account: string) => (unwritten.account === account ? unwritten.keys : []);

  return {
    keys: (account) => new Set([...(meta._syncMeta().relayPushed ?? []), ...heldBack(account)]),
    add(account, items, time) {
      const keys = [...heldBack(account), ...items.map(_pushKey).filter((key) => key !== null)];
      // A parent may have left the account while the call was under way.
      if (time && (meta._syncMeta().relayAccount ?? '') === account) meta.noteTime(time);
      if (!keys.length) return;
      const isWritten = meta.updateSyncMeta((record) => {
        if ((record.relayAccount ?? '') !== account) return;
        record.relayPushed = [...new Set([...(record.relayPushed ?? []), ...keys])];
      });
      unwritten = { account, keys: isWritten ? [] : keys };
    },
    trim(account, offered) {
      const { relayAccount = '', relayPushed = [] } = meta._syncMeta();
      if (relayAccount !== account || relayPushed.length <= PUSH_LEDGER_CAP) return;
      const kept = _trimPushLedger(relayPushed, offered);
      if (kept.length < relayPushed.length) meta.updateSyncMeta((record) => void (record.relayPushed = kept));
    },
  };
}

/** Drops what the page no longer offers, oldest first, until the rest fits. */
export function _trimPushLedger(ledger: readonly string[], offered: readonly string[]): string[] {
  const live = new Set(offered);
  const dead = ledger.filter((key) => !live.has(key));
  const room = Math.max(0, PUSH_LEDGER_CAP - (ledger.length - dead.length));
  const dropped = new Set(dead.slice(0, Math.max(0, dead.length - room)));
  return ledger.filter((key) => !dropped.has(key));
}
