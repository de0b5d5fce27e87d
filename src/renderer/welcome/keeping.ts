// What a family of one's own begins with: which records stay, row by row of the list that the parent ticked.

import type { Folder, Moment } from '../../shared/document';
import { isCustomFolder } from '../folders/rules';

export interface Keeping {
  /** `timeline` and folder ids. */
  rows: ReadonlySet<string>;
  calendar: boolean;
  lists: boolean;
  people: boolean;
}

export const NOTHING: Keeping = { rows: new Set(), calendar: false, lists: false, people: false };

/** The one row that decides whether a moment stays. */
export function _startOwnBucket({ type = '', folderId }: Pick<Moment, 'type' | 'folderId'>): string {
  if (['medicine', 'health-note', 'health-record'].includes(type) || folderId === 'health') return 'health';
  if (type === 'drawing' || folderId === 'gallery') return 'gallery';
  return folderId || 'timeline';
}

/** What lies in no row's folder, such as a letter or a moment of a deleted folder, goes with the timeline. */
export function keptMoments(
  moments: readonly Moment[],
  folders: readonly Folder[],
  { rows }: Pick<Keeping, 'rows'>,
): Moment[] {
  const offered = new Set(['timeline', ...rowFolders(folders).map(({ id }) => id)]);
  return moments.filter((moment) => {
    const bucket = _startOwnBucket(moment);
    return rows.has(offered.has(bucket) ? bucket : 'timeline');
  });
}

/** The built-in folders stay, empty or not. */
export function keptFolders(folders: readonly Folder[], { rows }: Pick<Keeping, 'rows'>): Folder[] {
  return folders.filter((folder) => !isCustomFolder(folder) || rows.has(folder.id));
}

/** The folders that have a row of their own: letters go with the lists. */
export function rowFolders(folders: readonly Folder[]): Folder[] {
  return folders.filter(({ id }) => id !== 'timeline' && id !== 'letters');
}
