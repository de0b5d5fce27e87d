// The part of a backup that a restore reads: the data folder as it is, and the proof that the drive holds every copy.

import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { batches, CopyFailure, hashFile, SURELY_WRITTEN_MS } from '../core/copying';
import { isCredentialFile } from './credentials';
import { folderMaker, nowAndThen, setTime, type Drive, type Tell } from './drive';
import { bytesOf, codeOf, walkDir, type FileRow, type UnreadableRow } from './preflight';
import { isSystems } from './sidecars';

export interface Mirrored {
  /** What there was to copy. */
  rows: readonly FileRow[];
  totalBytes: number;
  copied: CopiedFile[];
  skipped: UnreadableRow[];
  /** Gone through, skipped ones included. */
  files: number;
  bytes: number;
  /** The drive didn't take a file that this computer could read. */
  isRefused: boolean;
  /** Set when the drive failed. */
  stoppedBecause: string;
}

interface CopiedFile {
  rel: string;
  size: number;
  digest: string;
  at: number;
}

interface Copying {
  dataDir: string;
  mirror: string;
  /** When each photo was taken. */
  dates: ReadonlyMap<string, number>;
  drive: Drive;
  tell: Tell;
}

/** A drive that answers with one of these takes no further file. */
const DRIVE_FAILED = new Set(['ENOSPC', 'EROFS', 'EIO', 'ENXIO', 'ENODEV', 'EDQUOT']);

/** What a backup holds: all but the keys, what the system put there and files that are just being written. */
export async function filesOf(dataDir: string, unreadable?: UnreadableRow[]): Promise<FileRow[]> {
  const all = await walkDir(dataDir, [], dataDir, unreadable);
  const names = new Set(all.map(({ rel }) => rel));
  return all.filter(({ rel }) => !isCredentialFile(rel) && !isSystems(rel, names) && !/\.tmp-\d+$/.test(rel));
}

export async function copyAll(found: readonly FileRow[], job: Copying): Promise<Mirrored> {
  const { dataDir, mirror, dates, drive } = job;
  const end: Mirrored = {
    rows: found,
    totalBytes: bytesOf(found),
    copied: [],
    skipped: [],
    files: 0,
    bytes: 0,
    isRefused: false,
    stoppedBecause: '',
  };
  const makeFolder = folderMaker(mirror);
  const tell = nowAndThen(job.tell);

  async function copyOne({ abs, rel, size }: FileRow): Promise<void> {
    const target = join(mirror, rel);
    try {
      await makeFolder(dirname(rel)).catch((error: unknown) => {
        throw new CopyFailure('to', error);
      });
      const { bytes, digest } = await drive.copy(abs, target);
      end.copied.push({ rel, size: bytes, digest, at: Date.now() });
      const takenMs = dates.get(rel);
      if (takenMs) await setTime(target, takenMs);
    } catch (error) {
      const code = codeOf(error);
      if (!(error instanceof CopyFailure) || error.end === 'to') {
        // A drive that was pulled out takes its folders along, whatever the system calls that.
        const failed = !existsSync(mirror) ? 'ENOENT' : DRIVE_FAILED.has(code) ? code : '';
        end.stoppedBecause ||= failed;
        if (failed) return;
        end.isRefused = true;
      }
      end.skipped.push({ rel, why: code || 'could not copy' });
    }
    end.files++;
    end.bytes += size;
    const { files: done, bytes, totalBytes, rows } = end;
    tell({ phase: 'copy', done, total: rows.length, bytes, totalBytes });
  }

  async function copy(rows: readonly FileRow[]): Promise<void> {
    for (const batch of batches(rows)) {
      if (end.stoppedBecause) return;
      await Promise.all(batch.map(copyOne));
    }
  }

  await copy(found);
  if (end.stoppedBecause) return end;
  // A clip that came home meanwhile is named in the records that were copied after it.
  const known = new Set(found.map(({ rel }) => rel));
  const late = (await filesOf(dataDir)).filter(({ rel }) => !known.has(rel));
  end.rows = [...found, ...late];
  end.totalBytes += bytesOf(late);
  await copy(late);
  return end;
}

/** Reads every copy back from the drive. */
export async function isAllThere(
  mirror: string,
  { copied, bytes, totalBytes }: Mirrored,
  tell: Tell,
): Promise<boolean> {
  const tellNow = nowAndThen(tell);
  let done = 0;
  for (const batch of batches(copied)) {
    tellNow({ phase: 'verify', done, total: copied.length, bytes, totalBytes });
    const found = await Promise.all(
      batch.map(({ rel, at }) => {
        const isFresh = Date.now() - at < SURELY_WRITTEN_MS;
        return hashFile(join(mirror, rel), isFresh).catch(() => null);
      }),
    );
    if (batch.some(({ digest }, i) => digest !== found[i])) return false;
    done += batch.length;
  }
  return true;
}
