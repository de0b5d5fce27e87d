// An e-mail is done, comes back, or is deleted. The family's other devices learn it; whatever the relay says, it holds here.

import type { InboxItem } from '../../../shared/document';
import { toast } from '../../core/basics';
import { ask } from '../../core/forms/dialogs';
import { state } from '../../core/state';
import { NOT_SAVED } from '../../sharing/change';
import { saidHere } from '../../sharing/stays-here';
import { keepMail } from '../change';
import { dismissEmail, markDone, markReopened, waitingSince } from '../item';
import { settlePages } from '../pages';
import { _emitTriageDesk } from '../triage';
import { drawInbox, itemById, keepSilently } from './record';

export async function dismissInbox(id: string): Promise<void> {
  const item = itemById(id);
  if (!item) return;
  markDone(item);
  await keepSilently({ handled: [item] });
}

export async function reopenInbox(id: string): Promise<void> {
  const item = itemById(id);
  if (!item) return;
  const wasFiled = item.filed === true || item.status === 'filed';
  markReopened(item);
  await keepMail({
    tell: () => {
      if (wasFiled) _emitTriageDesk(item.relayId, 'reopen');
    },
    draw: drawInbox,
    say: 'Back in your inbox',
  });
}

/** Answers whether it is gone for good. */
export async function deleteInboxItem(id: string): Promise<boolean> {
  if (!(await ask('Delete this email?', 'Delete'))) return false;
  const item = itemById(id);
  const saved = await removeMail(item ? [item] : [], { draw: drawInbox });
  toast(saved ? saidHere('Email deleted') : NOT_SAVED);
  return saved;
}

/** `isOld`: nobody wanted it gone. Its age alone counts for less than whatever a parent did with it since, on any device. */
export async function removeMail(
  items: readonly InboxItem[],
  { isOld = false, draw }: { isOld?: boolean; draw: () => void },
): Promise<boolean> {
  const gone = new Set(items);
  for (const item of items) dismissEmail(item);
  state.inbox = state.inbox.filter((item) => !gone.has(item));
  const saved = await keepMail({
    handled: items,
    tell() {
      for (const item of items)
        _emitTriageDesk(item.relayId, 'delete', { at: isOld ? waitingSince(item) + 1 : undefined });
    },
    draw,
  });
  if (saved) void settlePages();
  return saved;
}
