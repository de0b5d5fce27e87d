// Where the family files mail: one rule for each sender, learned when a parent files an e-mail, stronger each time the
// same sender goes into the same folder, and forgotten with one tap.

import type { Folder, InboxItem, SenderRule } from '../../../shared/document';
import { _senderEmail } from '../../../shared/mail-text';
import { toast } from '../basics';
import { call } from '../hooks';
import { _lid, emitListOp } from '../outbox';
import { saveMemory, state } from '../state';
import { refresh } from '../views';

declare module '../hooks' {
  interface Hooks {
    /** The e-mail that the reading dialog shows; nothing when it is closed. */
    openInboxItem(): InboxItem | undefined;
    /** Draws the suggestions of the open e-mail again. */
    renderSuggestion(item: InboxItem): void;
  }
}

/** Mail from this sender goes into this folder and, unless it was for everybody, is about this child. */
export function learnSenderFolder(
  from: string,
  folderId: string,
  folderName: string,
  child?: string | null,
): void {
  const email = _senderEmail(from);
  if (!email || !folderId || !folderName) return;
  const known = state.memory.senderRules[email];
  const now = Date.now();
  const named = child && !/^(everyone|family|all)$/i.test(child) ? child : null;
  const childId = named ? state.family.find(({ name }) => name === named)?.id : undefined;
  const rule: SenderRule = {
    id: known?.id || _lid('rule'),
    email,
    folderId,
    folderName,
    child: named,
    ...(childId && { childId }),
    hitCount: known?.folderId === folderId ? (known.hitCount || 1) + 1 : 1,
    source: 'learned',
    createdAt: known?.createdAt || now,
    updatedAt: now,
    lastUsed: now,
  };
  emitListOp({ domain: 'memory', op: 'memrule', rule });
  state.memory.senderRules[email] = rule;
  // The sender's other mail offers that folder, or no longer another one.
  refresh('inbox');
  void saveMemory();
}

/** As the child is called now; blank for everybody, and for one that has left the family. */
export function childOfRule({ child, childId }: SenderRule): string {
  const { family } = state;
  const held = family.find(({ id }) => id === childId) ?? family.find(({ name }) => !!name && name === child);
  return held?.name ?? '';
}

/** Answers whether the disk took it. */
export async function forgetSenderRule(email: string): Promise<boolean> {
  if (!Object.hasOwn(state.memory.senderRules, email)) return true;
  emitListOp({ domain: 'memory', op: 'memdel', email });
  delete state.memory.senderRules[email];
  refresh('inbox');
  const saving = saveMemory();
  toast('Forgotten — I won’t assume that folder for this sender again');
  const open = call('openInboxItem');
  if (open?.suggestion) {
    open.suggestion.folderReason = '';
    call('renderSuggestion', open);
  }
  return saving;
}

/**
 * The sender's rule with its folder as that is now, while it exists. A rule outlives its folder and matches again when that
 * comes back.
 */
export function matchSenderRule(from: string): { rule: SenderRule; folder: Folder } | null {
  const rule = state.memory.senderRules[_senderEmail(from)];
  const folder = rule && state.config.folders?.find(({ id }) => id === rule.folderId);
  return folder ? { rule, folder } : null;
}
