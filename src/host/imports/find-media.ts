// All photos and videos below a folder.

import type { Dirent } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { walkedMedia, type WalkedMedia } from './import-pairing';

export interface FoundMedia extends WalkedMedia {
  /** 0 when the file can't be read. */
  size: number;
  /** It lies in the folder that the export was unpacked to, and is needed nowhere else. */
  isUnpacked: boolean;
}

const LEVELS = 12;
/** Files are looked at together, because a sleeping or distant drive answers each of them slowly. */
const AT_ONCE = 64;

/** `except` are folders that aren't looked into. Adds to `found` until that holds `cap` files; false when there are more. */
export async function findMedia(
  root: string,
  { isUnpacked, except, cap }: { isUnpacked: boolean; except: readonly string[]; cap: number },
  found: FoundMedia[],
): Promise<boolean> {
  const closed = new Set(except.map((folder) => resolve(folder)));

  /** A link in an export could name any file of this computer. In a parent's own folder it names a photo of theirs. */
  const mayBeMedia = (entry: Dirent) => entry.isFile() || (!isUnpacked && entry.isSymbolicLink());

  async function look(full: string, entry: Dirent): Promise<FoundMedia | null> {
    if (!mayBeMedia(entry)) return null;
    // A link may lead to something that never ends, and without an extension the file itself would be read.
    const size = await stat(full).then(
      (file) => (file.isFile() ? file.size : null),
      () => (entry.isFile() ? 0 : null),
    );
    const media = size === null ? null : walkedMedia(full);
    return media && { ...media, size: size!, isUnpacked };
  }

  async function walk(folder: string, level: number): Promise<boolean> {
    if (closed.has(resolve(folder))) return true;
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    const seen = entries.filter(({ name }) => !name.startsWith('.'));
    for (let at = 0; at < seen.length; at += AT_ONCE) {
      const group = seen.slice(at, at + AT_ONCE);
      const files = await Promise.all(group.map((entry) => look(join(folder, entry.name), entry)));
      for (const [index, file] of files.entries()) {
        const entry = group[index]!;
        if (file && found.length >= cap) return false;
        if (file) found.push(file);
        else if (entry.isDirectory() && level < LEVELS && !(await walk(join(folder, entry.name), level + 1)))
          return false;
      }
    }
    return true;
  }

  return walk(root, 0);
}
