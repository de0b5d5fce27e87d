// Looks through the parts of an export that a parent chose: ZIPs through their directories, unpacked folders as they lie
// there. Nothing in them is written, moved or deleted.

import { mkdirSync } from 'node:fs';
import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { snapDateMs, snapMediaType } from '../../imports/export-index';
import { type DirectoryEntry, extractEntry, listEntries } from '../../imports/zip/snap-stream';
import type { MemoryRow, Stamps } from './match';
import { baseName, isAppleDouble, type MemoryName, snapName } from './names';
import type { FilePart, IndexedFile } from '../tools/records';
import { SR_JSON_MAX } from '../tools/tuning';
import { realPath, type WorkFolders } from '../tools/work-folders';

const HISTORY = 'memories_history.json';
export const IN_JSON_FOLDER = /(?:^|\/)json\/memories_history\.json$/;

/** The parts that paths lead to: a file is one, and so are a folder and each ZIP that lies right in it. */
export async function _srExpandPaths(paths: readonly string[]): Promise<FilePart[]> {
  const parts = new Map<string, FilePart>();
  const add = (path: string, kind: FilePart['kind']) => {
    const real = kind === 'missing' ? path : realPath(path);
    if (!parts.has(real)) parts.set(real, { path: real, kind, st: 'queued' });
  };
  for (const path of paths.filter(Boolean)) {
    const found = await stat(path).catch(() => null);
    add(path, !found ? 'missing' : found.isDirectory() ? 'dir' : 'zip');
    if (!found?.isDirectory()) continue;
    for (const name of (await readdir(path).catch(() => [])).toSorted(byCode)) {
      if (!/\.zip$/i.test(name) || name.startsWith('._')) continue;
      const zip = join(path, name);
      if ((await stat(zip).catch(() => null))?.isFile()) add(zip, 'zip');
    }
  }
  return [...parts.values()];
}

export interface WalkedFile {
  /** Its path below the part, with slashes. */
  name: string;
  path: string;
  size: number;
  mtimeMs: number;
  sn: MemoryName;
}

const MAX_DEPTH = 6;
const MAX_FILES = 200_000;

/** The memories in an unpacked folder, and where the export's list lies in it. */
export async function _srWalkDir(root: string): Promise<{ files: WalkedFile[]; json: string | null }> {
  const files: WalkedFile[] = [];
  let json: string | null = null;

  async function walk(folder: string, above: string, depth: number): Promise<void> {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    const memories: Omit<WalkedFile, 'size' | 'mtimeMs'>[] = [];
    const folders: string[] = [];
    for (const entry of entries.toSorted((a, b) => byCode(a.name, b.name))) {
      if (entry.name.startsWith('.') || entry.name === '__MACOSX') continue;
      const [name, path] = [above + entry.name, join(folder, entry.name)];
      if (entry.isDirectory()) folders.push(entry.name);
      if (!entry.isFile()) continue;
      const sn = snapName(entry.name);
      if (sn) memories.push({ name, path, sn });
      else if (IN_JSON_FOLDER.test(path.replaceAll('\\', '/'))) json ??= path;
    }
    for (const found of await Promise.all(memories.map(measured))) if (found) files.push(found);
    if (depth === MAX_DEPTH) return;
    for (const name of folders) {
      if (files.length > MAX_FILES) return;
      await walk(join(folder, name), `${above}${name}/`, depth + 1);
    }
  }

  await walk(root, '', 0);
  return { files, json };
}

/** The order of plain text, whatever the computer's language. */
export function byCode(a: string, b: string): number {
  return a < b ? -1 : Number(a > b);
}

async function measured(file: Omit<WalkedFile, 'size' | 'mtimeMs'>): Promise<WalkedFile | null> {
  const found = await stat(file.path).catch(() => null);
  return found && { ...file, size: found.size, mtimeMs: found.mtimeMs };
}

/** A file that an unpacker has written has the time of its entry: on the wall of wherever that was, or as an instant. */
export function folderStamps(mtimeMs: number): Stamps {
  const time = new Date(mtimeMs);
  const wall = Date.UTC(
    time.getFullYear(),
    time.getMonth(),
    time.getDate(),
    time.getHours(),
    time.getMinutes(),
    time.getSeconds(),
  );
  return { wall, abs: Math.floor(mtimeMs / 1000) * 1000 };
}

/** The rows of the export's list. Where a memory was made stands beside each, and is never read. */
export function _srReadRows(text: string): MemoryRow[] | null {
  let list: unknown;
  try {
    const record = JSON.parse(text.replace(/^\ufeff/, '')) as { 'Saved Media'?: unknown } | null;
    list = record?.['Saved Media'];
  } catch {
    return null;
  }
  if (!Array.isArray(list)) return [];
  return list.map((row: Record<string, unknown> | null) => ({
    t: snapDateMs(row?.Date),
    type: snapMediaType(row?.['Media Type']),
  }));
}

/** Null also for a file that can't be read. */
export async function readRowsOf(file: string): Promise<MemoryRow[] | null> {
  try {
    const { size } = await stat(file);
    return size > SR_JSON_MAX ? null : _srReadRows(await readFile(file, 'utf8'));
  } catch {
    return null;
  }
}

export interface IndexedZip {
  mains: IndexedFile[];
  overlays: IndexedFile[];
  /** Null unless they were wanted and could be read. */
  rows: MemoryRow[] | null;
  jsonFrom: string | null;
  /** How many entries the ZIP lists. */
  count: number;
}

/** Throws when the ZIP's directory can't be read. */
export async function _srIndexZip(
  { _srRemoveOwned }: Pick<WorkFolders, '_srRemoveOwned'>,
  zip: string,
  pt: number,
  workFolder: string,
  wantsRows: boolean,
): Promise<IndexedZip> {
  const entries = listEntries(zip);
  const found: IndexedZip = { mains: [], overlays: [], rows: null, jsonFrom: null, count: entries.length };
  for (const entry of entries) {
    const { name, isDir, unsafe, encrypted } = entry;
    if (isDir || unsafe || encrypted || isAppleDouble(name)) continue;
    if (IN_JSON_FOLDER.test(name)) {
      if (!wantsRows || found.rows) continue;
      found.rows = await rowsInZip(zip, entry, workFolder, _srRemoveOwned);
      if (found.rows) found.jsonFrom = `${zip}!${name}`;
      continue;
    }
    const sn = snapName(baseName(name));
    if (!sn) continue;
    const { uncompressedSize: size, crc } = entry;
    found[sn.role === 'main' ? 'mains' : 'overlays'].push({
      pt,
      name,
      size,
      crc,
      sn,
      stamps: zipStamps(entry),
    });
  }
  return found;
}

async function rowsInZip(
  zip: string,
  entry: DirectoryEntry,
  workFolder: string,
  remove: (path: string) => boolean,
): Promise<MemoryRow[] | null> {
  if (entry.uncompressedSize > SR_JSON_MAX) return null;
  const file = join(workFolder, HISTORY);
  try {
    mkdirSync(workFolder, { recursive: true });
    await extractEntry(zip, entry, file);
    return await readRowsOf(file);
  } catch {
    return null;
  } finally {
    remove(file);
  }
}

function zipStamps({ dosWallMs, utMs }: DirectoryEntry): Stamps {
  return { ...(dosWallMs !== null && { dos: dosWallMs }), ...(utMs !== null && { ut: utMs }) };
}
