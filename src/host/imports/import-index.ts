// Every photo and video that imports have brought in, by the digest of its content, so that no export adds one twice. What
// an import adds is first noted in a log beside the index: killed at any moment, the next one knows each file that has its
// place already.

import { appendFileSync, existsSync, renameSync, rmSync } from 'node:fs';
import { basename, join, relative } from 'node:path';
import { isInside, writePieces } from '../archive/places';
import { _atomicWriteSync } from '../core/atomic-write';
import type { Host } from '../core/host';
import { readText } from '../core/private-file';

const PART = 256 * 1024;

export interface ImportEntry {
  /** The copy in the archive. */
  dest: string;
  origName: string;
  caption: string | null;
  /** The id of its moment; earlier versions kept none. */
  eventId?: string;
  /** Its overlay was read exactly and holds no words. */
  wordless?: true;
  /** The date that its moment got while nothing told when it was taken. A later export may know better. */
  guessedMs?: number;
  /**
   * The export that it came with, and where it lay there: another part may tell its day and its words. What is in an album
   * lies there twice, and perhaps under two names.
   */
  export?: string;
  places?: readonly string[];
}

/** By SHA-256 in lower-case hex. Of the files of the first versions only the digest is known. */
export type ImportIndex = Map<string, ImportEntry | null>;

export interface ImportIndexFile {
  /** `lost`: there was an index that can't be read. */
  readonly _loadImportIndex: () => { index: ImportIndex; lost?: true };
  /** When the disk refuses, the old index stays. */
  readonly _saveImportIndex: (index: ImportIndex) => void;
  /** Notes a file in the moment before it takes its place. Throws when the disk refuses. */
  readonly note: (hash: string, entry: ImportEntry) => void;
  /** What imports noted that never came to their end, as far as its files are there. */
  readonly noted: () => Map<string, ImportEntry>;
  /** Saves the index at the end of an import. What was noted is in it, and forgotten once it's on disk. */
  readonly settle: (index: ImportIndex) => Promise<void>;
}

export function createImportIndex({
  dataDir,
  now,
  log,
}: Pick<Host, 'dataDir' | 'now' | 'log'>): ImportIndexFile {
  const file = join(dataDir, 'import-index.json');
  const logFile = join(dataDir, 'import-index.log');
  /** An index that can't be read and couldn't be moved away. Nothing is written over it. */
  let isInTheWay = false;

  function setAside(why: unknown): void {
    const aside = `${file}.bad-${now()}`;
    isInTheWay = true;
    try {
      renameSync(file, aside);
      isInTheWay = false;
      log('import', `The list of earlier imports can't be read. It is kept as ${basename(aside)}.`);
    } catch {
      log('import', why);
    }
  }

  /** False while an index stands in the way that can't be read. */
  function mayWrite(): boolean {
    if (isInTheWay && existsSync(file))
      setAside('The list of earlier imports can’t be moved away, so none can be saved.');
    else isInTheWay = false;
    return !isInTheWay;
  }

  return {
    _loadImportIndex() {
      try {
        const text = readText(file);
        return { index: text === null ? new Map() : entriesOf(JSON.parse(text)) };
      } catch (error) {
        setAside(error);
        return { index: new Map(), lost: true };
      }
    },
    _saveImportIndex(index) {
      try {
        if (mayWrite()) _atomicWriteSync(file, textOf(index));
      } catch (error) {
        log('import', error);
      }
    },
    note(hash, entry) {
      const line = JSON.stringify([hash, { ...entry, dest: relative(dataDir, entry.dest) }]);
      // The line before may have been cut off.
      appendFileSync(logFile, `\n${line}`);
    },
    noted() {
      const entries = new Map<string, ImportEntry>();
      for (const line of (readText(logFile) ?? '').split('\n')) {
        const [hash, entry] = parsed(line) ?? [];
        if (!hash || !entry) continue;
        const dest = join(dataDir, entry.dest);
        if (isInside(dataDir, dest) && existsSync(dest)) entries.set(hash, { ...entry, dest });
      }
      return entries;
    },
    async settle(index) {
      const twin = `${file}.new.tmp-${process.pid}`;
      try {
        if (!mayWrite()) return;
        // After gigabytes of photos the disk takes its time, and the app goes on meanwhile.
        await writePieces(twin, bytesOf(index));
        renameSync(twin, file);
        rmSync(logFile, { force: true });
      } catch (error) {
        log('import', error);
        rmSync(twin, { force: true });
      }
    },
  };
}

/** An index of any version; what is no index holds nothing. */
function entriesOf(record: unknown): ImportIndex {
  const hashes = Array.isArray(record) ? record : (record as { hashes?: unknown } | null)?.hashes;
  if (Array.isArray(hashes)) return new Map(hashes.map((hash) => [String(hash), null]));
  return new Map(Object.entries(hashes ?? {}).map(([hash, entry]) => [hash, (entry as ImportEntry) || null]));
}

function parsed(line: string): [hash: string, entry: ImportEntry] | null {
  try {
    return JSON.parse(line) as [string, ImportEntry];
  } catch {
    return null;
  }
}

/** In parts: the index of a whole childhood is long. */
function* textOf(index: ImportIndex): Iterable<string> {
  let text = '{"v":2,"hashes":{';
  let before = '';
  for (const [hash, entry] of index) {
    text += `${before}${JSON.stringify(hash)}:${JSON.stringify(entry)}`;
    before = ',';
    if (text.length < PART) continue;
    yield text;
    text = '';
  }
  yield `${text}}}`;
}

function* bytesOf(index: ImportIndex): Iterable<Uint8Array> {
  for (const text of textOf(index)) yield Buffer.from(text);
}
