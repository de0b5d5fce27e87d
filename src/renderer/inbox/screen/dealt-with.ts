// An e-mail is done, comes back, or is deleted. The family's other devices learn it; whatever the relay says, it holds here.

import { toast } from '../../core/basics';
import { state } from '../../core/state';
import { NOT_SAVED } from '../../sharing/change';
import { keepMail } from '../change';
import { dismissEmail, markDone, markReopened, waitingSince } from '../item';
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

/**
 * Answers whether it is gone for good. `skipConfirm`: the parent has said so already. `quiet`: it is only tidied away, and the
 * caller draws the inbox.
 */
export async function deleteInboxItem(id: string, skipConfirm = false, quiet = false): Promise<boolean> {
  if (!skipConfirm && !confirm('Delete this email?')) return false;
  const item = itemById(id);
  if (item) dismissEmail(item);
  state.inbox = state.inbox.filter((each) => each.id !== id);
  const saved = await keepMail({
    handled: item ? [item] : [],
    // Old age alone counts for less than whatever a parent has done with it since, on any device.
    tell: () =>
      _emitTriageDesk(item?.relayId, 'delete', { at: quiet && item ? waitingSince(item) + 1 : undefined }),
    draw: quiet ? undefined : drawInbox,
  });
  if (!quiet) toast(saved ? 'Email deleted' : NOT_SAVED);
  return saved;
}
