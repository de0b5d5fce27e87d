// What a parent can bring in: chosen in a dialog, or found among the downloads and on the desktop. The page can have only
// those files and folders read that it learnt of here.

import type { Dirent, Stats } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import type { dialogs } from '../../shared/bridge/dialogs';
import type { FoundImport, importData, ImportSource } from '../../shared/bridge/import-data';
import type { Handlers } from '../../shared/bridge/table';
import { _guessImportSource } from '../../shared/export-name';
import { _isMediaFile, extensionOf, IMAGE_EXTS, VIDEO_EXTS } from '../archive/media-types';
import type { Library } from '../archive/library';
import { attempt } from '../core/failures';
import type { Host } from '../core/host';

type SourceChannels = Handlers<typeof dialogs> &
  Pick<Handlers<typeof importData>, 'import:pick-source' | 'import:scan-downloads' | 'import:inspect'>;

const FOUND_MAX = 12;
/** Fewer photos directly in a folder are no album. */
const ALBUM = 3;
const PHOTO_FOLDER = { cap: 100_000, levels: 6 };
const SOURCE = { cap: 200_000, levels: 8 };

export const NOT_OFFERED = 'Choose this file or folder again, so that Kinhaven may read it.';

export function sourceChannels(
  { shell, dataDir }: Pick<Host, 'shell' | 'dataDir'>,
  { rememberPhotoFolder }: Pick<Library, 'rememberPhotoFolder'>,
  /** The paths that the page may have brought in. */
  offered: Set<string>,
): SourceChannels {
  const count = (folder: string, isCounted: (path: string) => boolean, { cap, levels }: typeof SOURCE) =>
    countFiles(folder, isCounted, cap, levels, resolve(dataDir));

  async function describeFolder(path: string): Promise<ImportSource> {
    const imageCount = await count(path, _isMediaFile, SOURCE);
    const zips = await zipsIn(path);
    const sizes = await Promise.all(zips.map(async (zip) => (await statOf(zip))?.size ?? 0));
    const zipBytes = sizes.reduce((sum, size) => sum + size, 0);
    return { kind: 'folder', path, name: basename(path), imageCount, zipCount: zips.length, zipBytes };
  }

  return {
    async 'dialog:pick-folder'() {
      const picked = await attempt(async () => ({
        folder: await shell.pickFolder('Choose the folder where your photos live'),
      }));
      if (!picked.ok) return picked;
      const { folder } = picked;
      if (!folder) return { ok: false, canceled: true };
      return attempt(async () => {
        rememberPhotoFolder(folder);
        const isPhoto = (path: string) => IMAGE_EXTS.has(extensionOf(path));
        return { folder, imageCount: await count(folder, isPhoto, PHOTO_FOLDER) };
      });
    },

    async 'import:pick-source'() {
      const picked = await attempt(async () => ({
        path: await shell.pickFileOrFolder({
          message: 'Choose the ZIP an app gave you, a folder of photos, or a single photo or video',
          files: 'A ZIP, photo or video',
          accept: ['.zip', ...IMAGE_EXTS, ...VIDEO_EXTS],
        }),
      }));
      if (!picked.ok) return picked;
      const { path } = picked;
      if (!path) return { ok: false, canceled: true };
      return attempt(async () => {
        const found = await stat(path);
        if (!found.isDirectory() && extensionOf(path) !== '.zip' && !_isMediaFile(path))
          throw new Error('Please choose a .zip file, a folder, or a photo or video.');
        const source = found.isDirectory() ? await describeFolder(path) : describeFile(path, found);
        offered.add(path);
        return source;
      });
    },

    'import:scan-downloads': () =>
      attempt(async () => {
        const { downloads, desktop } = await shell.userFolders();
        const items = await scan([downloads, desktop]);
        for (const { path } of items) offered.add(path);
        return { items };
      }),

    async 'import:inspect'({ srcPath }) {
      if (!offered.has(srcPath)) return { ok: false, error: NOT_OFFERED };
      return attempt(async () => {
        const found = await stat(srcPath);
        return found.isDirectory() ? describeFolder(srcPath) : describeFile(srcPath, found);
      });
    },
  };
}

/** The ZIPs directly in a folder, in the order of their names; none when it can't be listed. */
export async function zipsIn(folder: string): Promise<string[]> {
  const zips = (await entriesOf(folder)).filter(
    (entry) => !entry.isDirectory() && extensionOf(entry.name) === '.zip',
  );
  return zips.map(({ name }) => join(folder, name)).toSorted((a, b) => (a < b ? -1 : 1));
}

async function countFiles(
  root: string,
  isCounted: (path: string) => boolean,
  cap: number,
  levels: number,
  /** The archive itself isn't what a parent wants to bring in. */
  except: string,
): Promise<number> {
  let count = 0;
  const folders: [path: string, level: number][] = [[root, 0]];
  for (let at = folders.pop(); at && count < cap; at = folders.pop()) {
    const [folder, level] = at;
    if (resolve(folder) === except) continue;
    for (const entry of await entriesOf(folder)) {
      if (entry.isDirectory()) {
        if (level < levels) folders.push([join(folder, entry.name), level + 1]);
      } else if (isCounted(entry.name) && ++count >= cap) break;
    }
  }
  return count;
}

/** Exports and albums in these folders, the newest first. */
async function scan(folders: readonly (string | null)[]): Promise<FoundImport[]> {
  const found = new Map<string, FoundImport>();
  for (const folder of folders)
    for (const { name } of folder ? await entriesOf(folder) : []) {
      const path = join(folder!, name);
      const file = found.has(path) ? null : await statOf(path);
      if (!file) continue;
      const guess = _guessImportSource(name);
      const isFolder = file.isDirectory();
      if (isFolder ? !guess && !(await isAlbum(path)) : extensionOf(name) !== '.zip') continue;
      found.set(path, {
        kind: isFolder ? 'folder' : 'zip',
        path,
        name,
        guess,
        mtimeMs: file.mtimeMs,
        sizeBytes: isFolder ? 0 : file.size,
      });
    }
  return [...found.values()].toSorted((a, b) => b.mtimeMs - a.mtimeMs).slice(0, FOUND_MAX);
}

async function isAlbum(folder: string): Promise<boolean> {
  const photos = (await entriesOf(folder)).filter(
    (entry) => !entry.isDirectory() && _isMediaFile(entry.name),
  );
  return photos.length >= ALBUM;
}

function describeFile(path: string, { size: sizeBytes }: Stats): ImportSource {
  const name = basename(path);
  return _isMediaFile(path)
    ? { kind: 'file', path, name, sizeBytes, isVideo: VIDEO_EXTS.has(extensionOf(path)) }
    : { kind: 'zip', path, name, sizeBytes };
}

/** Without hidden ones; none when the folder can't be listed. */
async function entriesOf(folder: string): Promise<Dirent[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries.filter(({ name }) => !name.startsWith('.'));
}

export function statOf(path: string): Promise<Stats | null> {
  return stat(path).catch(() => null);
}
