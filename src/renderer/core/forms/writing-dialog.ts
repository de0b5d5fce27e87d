import { openDialog, type Dialog, type DialogOptions } from './dialogs';
import { keepShown, type Field } from '../records/loose-files';
import type { Html } from '../markup';

interface WritingOptions extends DialogOptions {
  read: () => unknown;
  /**
   * The files that the form shows, and those that its record had before. They stay while it is open, and whichever no record
   * names afterwards leaves the archive.
   */
  files?: () => readonly Field[];
}

/**
 * Opens a dialog in which a parent does more than type. `read` answers with all that would be lost: of a record, what the form
 * says of it now; of a new one, only what was written and attached, for a choice alone is made again in a moment.
 */
export function openWriting(content: Html, { files, ...options }: WritingOptions): Dialog {
  const release = files && keepShown(files);
  return openDialog(content, {
    ...options,
    onClose() {
      release?.();
      options.onClose?.();
    },
  });
}
