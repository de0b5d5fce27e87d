// The one folder in which a family finds its memories, whichever run sent them.

import type { Engine } from '../tools/engine';
import { isOfAccount } from '../tools/journal';
import type { SnapRun } from '../tools/records';

export const SR_FOLDER_NAME = 'Snapchat';
export const SR_FOLDER_ICON = '👻';

/** The folder of the earlier runs, or a new one that is named for this run. */
export function _srFolder({ _srLoadAll }: Pick<Engine, '_srLoadAll'>, runId: string): SnapRun['folder'] {
  const earlier = _srLoadAll().find(({ folder }) => folder?.id)?.folder;
  return earlier
    ? { id: earlier.id, name: earlier.name || SR_FOLDER_NAME }
    : { id: `snapchat-${runId.slice('sr-'.length)}`, name: SR_FOLDER_NAME };
}

/** Whether a run has told the family of a folder. */
export function _srFolderProposed(
  { _srLoadAll }: Pick<Engine, '_srLoadAll'>,
  folderId: string,
  account?: string,
): boolean {
  return _srLoadAll().some(
    (run) => run.folder.id === folderId && run.folderSent > 0 && isOfAccount(run, account),
  );
}
