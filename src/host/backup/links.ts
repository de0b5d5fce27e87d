// A restore brings back what lies in the folder that a parent chose, and nothing that a link in it leads to. Whoever had the
// drive can have laid such a link to any file of this computer, and what comes into the archive goes to the family's devices.

import { dirname, sep } from 'node:path';
import { grouped } from '../../shared/counts';
import { isInside } from '../archive/places';
import { realOf, type FileRow, type UnreadableRow } from './preflight';

type Found = FileRow | UnreadableRow;

/** Those that lie elsewhere. */
export function leadingOut(picked: string, found: readonly Found[]): Found[] {
  const home = realOf(picked);
  return found.filter(({ linkedTo }) => linkedTo && !isInside(home, linkedTo));
}

/**
 * What a parent must know before the data here is replaced. A copy of a data folder, made by hand, can hold links to the
 * family's own photos: earlier versions linked a photo folder instead of copying it.
 */
export function whyLeftOut(rows: readonly Found[]): string | null {
  if (!rows.length) return null;
  const [count, where] = [rows.length, commonFolder(rows.map(({ linkedTo }) => linkedTo!))];
  const [files, they] =
    count === 1
      ? ['One file there is only a link to a file', 'it']
      : [`${grouped(count)} files there are only links to files`, 'them'];
  return `${files} in ${where}. Restoring brings back what lies in the folder itself, so it leaves ${they} out. If the computer that it comes from still works, press “Back up everything” there: that copies the photos themselves.`;
}

/** The folder that all of them lie in. */
function commonFolder(paths: readonly string[]): string {
  let folder = dirname(paths[0]!);
  while (!paths.every((path) => path.startsWith(folder.endsWith(sep) ? folder : folder + sep))) {
    // On Windows each drive has a top of its own.
    if (dirname(folder) === folder) return `${folder} and elsewhere`;
    folder = dirname(folder);
  }
  return folder;
}
