// All photos and videos below a folder.

import { existsSync, type Dirent } from 'node:fs';
import { readdir, realpath, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { _isMediaFile, extensionOf } from '../archive/media-types';
import { goneWords } from './disk-failure';
import { walkedMedia, type WalkedMedia } from './import-pairing';

export interface FoundMedia extends WalkedMedia {
  /** 0 when the file can't be read. */
  size: number;
  /** It lies in the folder that the export was unpacked to, and is needed nowhere else. */
  isUnpacked: boolean;
}

const LEVELS = 12;
/** What cameras, scanners and phones make besides, and the archive doesn't take. `.mp` is the clip of a moving photo. */
const OTHER_KINDS = new Set(
  '.tif .jfif .dng .cr2 .cr3 .nef .arw .orf .raf .rw2 .mp .3gp .3g2 .mpg .mpeg .wmv .mts .m2ts .flv .vob .dv'.split(
    ' ',
  ),
);
/** Files are looked at together, because a sleeping or distant drive answers each of them slowly. */
const AT_ONCE = 64;

/**
 * `except` are folders that aren't looked into. The extension of each photo or video of another kind goes into `others`.
 * Rejects, in words for a parent, when the drive goes away.
 */
export async function findMedia(
  root: string,
  { isUnpacked, except = [] }: { isUnpacked: boolean; except?: readonly string[] },
  others: string[] = [],
): Promise<FoundMedia[]> {
  const found: FoundMedia[] = [];
  const closed = new Set(except.map((folder) => resolve(folder)));

  /** A link in an export could name any file of this computer. In a parent's own folder it may name a photo of theirs. */
  async function isOwnFile(full: string, entry: Dirent): Promise<boolean> {
    if (isUnpacked || !entry.isSymbolicLink()) return entry.isFile();
    return _isMediaFile(await realpath(full).catch(() => ''));
  }

  async function look(full: string, entry: Dirent): Promise<FoundMedia | null> {
    if (!(await isOwnFile(full, entry))) return null;
    const size = await stat(full).then(
      (file) => file.size,
      () => 0,
    );
    const media = walkedMedia(full);
    // Spread into a new one, each of tens of thousands would carry a shape of its own.
    return media && { full, ext: media.ext, isVideo: media.isVideo, size, isUnpacked };
  }

  async function walk(folder: string, level: number): Promise<void> {
    if (closed.has(resolve(folder))) return;
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    const seen = entries.filter(({ name }) => !name.startsWith('.'));
    for (let at = 0; at < seen.length; at += AT_ONCE) {
      const group = seen.slice(at, at + AT_ONCE);
      const files = await Promise.all(group.map((entry) => look(join(folder, entry.name), entry)));
      for (const [index, file] of files.entries()) {
        const entry = group[index]!;
        if (file) found.push(file);
        else if (entry.isDirectory() && level < LEVELS) await walk(join(folder, entry.name), level + 1);
        else if (OTHER_KINDS.has(extensionOf(entry.name))) others.push(extensionOf(entry.name));
      }
    }
  }

  await walk(root, 0);
  // A parent who thinks that all has come in may delete the rest.
  if (!existsSync(root)) throw new Error(goneWords(root));
  return found;
}
