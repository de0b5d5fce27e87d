import { openConfirm, openDialog, type Dialog, type DialogOptions } from './dialogs';
import type { Html } from './markup';

/**
 * Opens a dialog that asks before it drops a parent's work. `read` answers with all that would be lost: of a record, what the
 * form says of it now; of a new one, only what was written and attached, for a choice alone is made again in a moment.
 */
export function openWriting(
  content: Html,
  { read, ...options }: DialogOptions & { read: () => unknown },
): Dialog {
  let untouched = '';
  const dialog = openDialog(content, {
    ...options,
    mayClose: () => JSON.stringify(read()) === untouched || askBeforeLoss(dialog.close),
  });
  untouched = JSON.stringify(read());
  return dialog;
}

/** For `mayClose`: the dialog stays until the parent has answered. */
export function askBeforeLoss(leave: () => void): false {
  openConfirm('Close without saving? What you changed here would be lost.', leave, 'Don’t save');
  return false;
}
