import { openDialog, type Dialog, type DialogOptions } from './dialogs';
import type { Html } from './markup';

/**
 * Opens a dialog in which a parent does more than type. `read` answers with all that would be lost: of a record, what the form
 * says of it now; of a new one, only what was written and attached, for a choice alone is made again in a moment.
 */
export function openWriting(content: Html, options: DialogOptions & { read: () => unknown }): Dialog {
  return openDialog(content, options);
}
