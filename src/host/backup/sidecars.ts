// What systems put beside a family's files by themselves. On some drives macOS adds a "._name" to each file; without that file
// beside it, it is somebody's own.

import { readdirSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';

/** How a folder looks in the file manager that wrote it. */
const FOLDER_NOTES = /^(?:\.DS_Store|\.localized|\.directory|(?:eh)?thumbs\.db|desktop\.ini)$/i;

/** Whether neither the app nor the family wrote that file. */
export function isSystems(rel: string, names: ReadonlySet<string>): boolean {
  return FOLDER_NOTES.test(basename(rel)) || isSidecar(rel, names);
}

export function isSidecar(rel: string, names: ReadonlySet<string>): boolean {
  const name = basename(rel);
  return name.startsWith('._') && names.has(rel.slice(0, -name.length) + name.slice(2));
}

/** Answers how many of them went. */
export async function sweepAppleDouble(dir: string): Promise<number> {
  let removed = 0;
  const folders = [dir];
  for (let folder; (folder = folders.pop());) {
    try {
      const entries = readdirSync(folder, { withFileTypes: true });
      const names = new Set(entries.map(({ name }) => name));
      for (const entry of entries) {
        if (entry.isDirectory()) folders.push(join(folder, entry.name));
        else if (isSidecar(entry.name, names)) removed += removeSidecar(folder, entry.name);
      }
    } catch {
      // A folder that can't be listed keeps what it holds.
    }
    await new Promise(setImmediate);
  }
  return removed;
}

export function removeSidecar(folder: string, name: string): number {
  try {
    rmSync(join(folder, name));
    return 1;
  } catch {
    return 0;
  }
}
