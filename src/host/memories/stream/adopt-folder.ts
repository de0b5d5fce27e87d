// A folder in which somebody has kept memories of an export, such as those of an earlier attempt. What a run still needs is
// linked from there and not downloaded again; the folder itself is only ever read.

import { realpathSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { isAbsolute, join } from 'node:path';
import type { Engine } from '../tools/engine';
import { namesIn, pathBelow } from '../tools/work-folders';
import { type FoundFile, foundFile, statusOf } from './files';

/** Null unless one is named that exists and lies outside of what runs write. */
export function _srAdoptDir(
  { SNAP_WORK }: Pick<Engine, 'SNAP_WORK'>,
  named: string | undefined = process.env.KINHAVEN_SNAP_ADOPT_DIR,
): string | null {
  const path = named?.trim().replace(/^~(?=$|[/\\])/, () => homedir());
  if (!path || !isAbsolute(path)) return null;
  try {
    const folder = realpathSync(path);
    return statSync(folder).isDirectory() && pathBelow(SNAP_WORK, folder) === null ? folder : null;
  } catch {
    return null;
  }
}

/** The regular files below a folder, down to a depth and at most `max`. Links aren't followed. */
export function _srFilesUnder(root: string, depth: number, max: number): FoundFile[] {
  const found: FoundFile[] = [];

  function walk(folder: string, left: number): void {
    for (const name of namesIn(folder)) {
      if (found.length >= max) return;
      if (name.startsWith('.')) continue;
      const path = join(folder, name);
      const entry = statusOf(path);
      if (entry?.isFile()) found.push(foundFile(path, name, entry));
      else if (entry?.isDirectory() && left > 0) walk(path, left - 1);
    }
  }

  walk(root, depth);
  return found;
}
