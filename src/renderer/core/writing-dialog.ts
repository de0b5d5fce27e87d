import { openConfirm, openDialog, type Dialog, type DialogOptions } from './dialogs';
import type { Html } from './markup';

/** Opens a dialog that asks before it drops what was changed in it; `read` answers with all that it says now. */
export function openWriting(
  content: Html,
  { read, ...options }: DialogOptions & { read: () => unknown },
): Dialog {
  let untouched = '';
  const dialog = openDialog(content, {
    ...options,
    mayClose() {
      if (JSON.stringify(read()) === untouched) return true;
      openConfirm('Close without saving? What you changed here would be lost.', dialog.close, 'Don’t save');
      return false;
    },
  });
  untouched = JSON.stringify(read());
  return dialog;
}
