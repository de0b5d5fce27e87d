import { toast } from '../core/basics';
import { openConfirm } from '../core/forms/dialogs';
import { call } from '../core/hooks';

/** For an answer with `authLost`: nothing was sent, because the family's account no longer lets this computer in. */
export function _sendBlockedByLockout({ error }: { error?: string }): void {
  const words = error || 'This computer has lost access to your family account.';
  call('_setLockUi', true);
  toast(words);
  openConfirm(`${words}\n\nReconnect now?`, () => call('showReconnect'), 'Reconnect');
}
