// Where the bytes of a memory are: in a folder or a ZIP that a parent chose, or in a file that came from the service. They
// are taken only if they are still those that the run looked through.

import { statSync } from 'node:fs';
import { join } from 'node:path';
import { type DirectoryEntry, extractEntry, listEntries, validatePart } from '../../imports/zip/snap-stream';
import type { PartReaders } from '../tools/pass-tools';
import type { ItemOverlay, SnapItem, SnapPart, SnapRun } from '../tools/records';

export type Source = { path: string } | { zip: string; entry: DirectoryEntry };
export type NoSource = 'part-unreadable' | 'source-missing' | 'source-changed';

export function findSource(
  run: SnapRun,
  readers: PartReaders,
  of: SnapItem | ItemOverlay,
): Source | NoSource {
  const part = run.parts[of.pt];
  if (part?.kind === 'stream') {
    const path = readers.spool?.(of);
    return path ? checkFile(path, of) : 'part-unreadable';
  }
  if (part?.kind === 'dir') return checkFile(join(part.path, of.name), of);
  const entries = readers.entries(of.pt);
  if (!part || !entries) return 'part-unreadable';
  const entry = entries.get(of.name);
  if (!entry) return 'source-missing';
  const isSame = entry.uncompressedSize === of.size && (of.crc === undefined || entry.crc === of.crc);
  return isSame ? { zip: part.path!, entry } : 'source-changed';
}

function checkFile(path: string, { size, mtimeMs }: ItemOverlay): Source | NoSource {
  const found = statSync(path, { throwIfNoEntry: false });
  if (!found) return 'source-missing';
  return found.size === size && (mtimeMs === undefined || found.mtimeMs === mtimeMs)
    ? { path }
    : 'source-changed';
}

/** The file that holds a source: its own, or a copy for an entry of a ZIP, which is hashed on its way. */
export async function fileOf(source: Source, copyTo: () => string): Promise<{ path: string; sha?: string }> {
  if ('path' in source) return source;
  const path = copyTo();
  const { sha256: sha } = await extractEntry(source.zip, source.entry, path);
  return { path, sha };
}

/** Each ZIP's directory is read once in a pass. */
export function zipReaders({ parts }: SnapRun): PartReaders {
  const known = new Map<number, ReadonlyMap<string, DirectoryEntry> | null>();
  const read = (path: string) => {
    try {
      return new Map(listEntries(path).map((entry) => [entry.name, entry]));
    } catch {
      return null;
    }
  };
  return {
    entries(pt) {
      const { kind, path } = parts[pt] ?? {};
      if (!known.has(pt)) known.set(pt, kind === 'zip' && path ? read(path) : null);
      return known.get(pt)!;
    },
  };
}

/** Why nothing of a part can be read; null when it can. The drive that it lies on may be away for now. */
export function whyPartFails({ kind, path }: SnapPart): string | null {
  if (kind === 'stream') return null;
  if (kind === 'missing') return 'not-found';
  try {
    if (kind !== 'zip') return statSync(path!).isDirectory() ? null : 'not-found';
    const verdict = validatePart(path!);
    return verdict.ok ? null : verdict.reason;
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    return code === 'ENOENT' ? 'not-found' : (code ?? 'unreadable');
  }
}
