// What is learnt before a backup begins (what there is to copy, whether the drive takes it), and the words for what a
// drive does wrong.

import {
  existsSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  rmSync,
  statSync,
  writeFileSync,
  type Dirent,
} from 'node:fs';
import { basename, dirname, join, resolve, sep } from 'node:path';
import { setImmediate as breathe } from 'node:timers/promises';
import type { ReadableMode } from '../../shared/bridge/backup';
import { fmtBytes } from '../../shared/bytes';
import { BUNDLE_PREFIX, MANIFEST } from './bundle-parts';

export interface FileRow {
  abs: string;
  /** Below the folder that was walked, with "/" between the names. */
  rel: string;
  size: number;
  mtimeMs: number;
  /** Where it really lies, when a link led to it. */
  linkedTo?: string;
}

export interface UnreadableRow {
  rel: string;
  why: string;
  /** A folder that can't be listed: nobody knows what it holds. */
  isFolder?: true;
  /** What a broken link points to. */
  linkedTo?: string;
}

export interface PriorBackup {
  name: string;
  path: string;
  bytes: number;
  /** It was read back from the drive, and nothing was missing. */
  isWhole: boolean;
}

/** Above this the app would seem to hang. */
const BREATH_MS = 20;

/** Why a file can't be read that was there a moment before. */
export const GONE_SINCE = 'the original file is gone';

/** Every file below a folder, links followed. What can't be read costs a row in `bad`, never the walk. */
export async function walkDir(
  dir: string,
  out: FileRow[] = [],
  base: string = dir,
  bad: UnreadableRow[] = [],
): Promise<FileRow[]> {
  const cut = join(resolve(base), sep).length;
  // The system's own separator alone: where that is "/", `..\\..\\film.mp4` is the name of one file, and mustn't lead out of here.
  const relOf = (path: string) => path.slice(cut).replaceAll(sep, '/');
  let lastBreath = Date.now();

  /** `above` are the real folders on the way here: a link may lead back to one of them. */
  async function walk(folder: string, above: readonly string[], linkedTo?: string): Promise<void> {
    let entries: Dirent[];
    try {
      entries = readdirSync(folder, { withFileTypes: true });
    } catch (error) {
      bad.push({ rel: relOf(folder), why: codeOf(error) || 'unreadable', isFolder: true });
      return;
    }
    for (const entry of entries) {
      const abs = join(folder, entry.name);
      try {
        const found = statSync(abs);
        const real = entry.isSymbolicLink() ? realpathSync(abs) : linkedTo && join(linkedTo, entry.name);
        if (found.isFile()) {
          const { size, mtimeMs } = found;
          const row: FileRow = { abs, rel: relOf(abs), size, mtimeMs: Math.trunc(mtimeMs) };
          out.push(real ? { ...row, linkedTo: real } : row);
        } else if (found.isDirectory()) {
          const here = realpathSync(abs);
          if (!above.includes(here)) await walk(abs, [...above, here], real);
        }
      } catch (error) {
        const code = codeOf(error);
        const target = entry.isSymbolicLink() && targetOf(abs);
        bad.push({
          rel: relOf(abs),
          why: code === 'ENOENT' ? GONE_SINCE : code || 'unreadable',
          ...(target && { linkedTo: target }),
        });
      }
      if (Date.now() - lastBreath > BREATH_MS) {
        await breathe();
        lastBreath = Date.now();
      }
    }
  }

  const real = realOf(dir);
  await walk(resolve(dir), [real], real === resolve(dir) ? undefined : real);
  return out;
}

function targetOf(link: string): string {
  try {
    return resolve(dirname(link), readlinkSync(link));
  } catch {
    return '';
  }
}

export function bytesOf(files: readonly { size: number }[]): number {
  return files.reduce((total, { size }) => total + size, 0);
}

export function readJson<Fallback>(file: string, fallback: Fallback): unknown {
  try {
    return JSON.parse(readFileSync(file, 'utf8')) as unknown;
  } catch {
    return fallback;
  }
}

export function probeWritable(
  dir: string,
): { ok: true } | { ok: false; code: string; why: string; fix: string } {
  const probe = join(dir, '.kinhaven-write-test');
  try {
    writeFileSync(probe, 'x');
    rmSync(probe);
    return { ok: true };
  } catch (error) {
    const code = codeOf(error);
    return { ok: false, code, ...explainFailure(code, 'to that drive') };
  }
}

export function checkRoom(
  free: number | null,
  totalBytes: number,
  readable: ReadableMode,
): { ok: true; need?: number } | { ok: false; need: number; error: string } {
  if (free === null) return { ok: true };
  const need = readable === 'copy' ? totalBytes * 2 : totalBytes;
  if (free >= need * 1.02) return { ok: true, need };
  const instead = readable === 'copy' ? ', or use linked copies instead of duplicates' : '';
  return {
    ok: false,
    need,
    error: `That drive has ${fmtBytes(free)} free and this backup needs about ${fmtBytes(need)}. Choose somewhere with more room${instead}.`,
  };
}

/**
 * Whoever chooses an earlier backup for the next one means the place where it lies. Inside of it the new one would be deleted
 * with the old, and a restore would bring back the old one.
 */
export function besideBackups(dir: string): string {
  const up = dirname(dir);
  if (up === dir) return dir;
  const place = besideBackups(up);
  if (place !== up) return place;
  return basename(dir).startsWith(BUNDLE_PREFIX) && existsSync(join(dir, MANIFEST)) ? up : dir;
}

/** The backups that a drive holds already, finished or not, oldest first. */
export function existingBackups(destRoot: string): PriorBackup[] {
  let names: string[];
  try {
    names = readdirSync(destRoot);
  } catch {
    return [];
  }
  return names
    .filter((name) => {
      if (!name.startsWith(BUNDLE_PREFIX)) return false;
      try {
        return statSync(join(destRoot, name)).isDirectory();
      } catch {
        return false;
      }
    })
    .sort(new Intl.Collator().compare)
    .map((name) => {
      const path = join(destRoot, name);
      const { bytes, complete } = (readJson(join(path, MANIFEST), null) ?? {}) as {
        bytes?: unknown;
        complete?: unknown;
      };
      return { name, path, bytes: typeof bytes === 'number' ? bytes : 0, isWhole: complete === true };
    });
}

/** What a parent may delete from a full drive: first what didn't finish, and never the only whole backup there. */
export function whatMakesRoom(prior: readonly PriorBackup[]): string {
  const whole = prior.filter(({ isWhole }) => isWhole);
  const cutOff = prior.find(({ isWhole }) => !isWhole);
  if (!whole.length || (!cutOff && whole.length > 1)) return 'deleting the oldest would make room';
  return cutOff
    ? `“${cutOff.name}” didn’t finish, so deleting that one would make room`
    : 'keep it until there is a newer one on another drive';
}

const GONE = {
  why: 'The drive disappeared part-way through — usually unplugged, occasionally a drive that is failing.',
  fix: 'Plug it back in and run the backup again.',
};
const onMac = process.platform === 'darwin';
const FORBIDDEN = {
  why: `${onMac ? 'macOS' : 'This computer'} would not let Kinhaven write there.`,
  fix: 'Try a different folder or drive. If it is an external drive, unplug it and plug it back in.',
};
const WORDS: Readonly<Record<string, { why: string; fix: string }>> = {
  EROFS: {
    why: `This drive is read-only, so nothing can be written to it.${onMac ? ' Windows-formatted (NTFS) drives usually mount this way on a Mac.' : ''}`,
    fix: `Use a different drive, or ask whoever set it up to format it for ${onMac ? 'Mac (APFS)' : 'this computer'} — that erases it, so copy anything already on it first.`,
  },
  EACCES: FORBIDDEN,
  EPERM: FORBIDDEN,
  ENOSPC: {
    why: 'The drive ran out of space part-way through.',
    fix: 'Free some room or use a bigger drive, then run the backup again. Nothing already on the drive was touched.',
  },
  ENOENT: GONE,
  EIO: GONE,
  ENXIO: GONE,
  ENODEV: GONE,
  EDQUOT: {
    why: 'The cloud folder is out of space on your plan.',
    fix: 'Free some room in that service, or back up to a drive instead.',
  },
};

/** What happened and what to do about it. `where` is a place, such as "to that drive". */
export function explainFailure(code: string | undefined, where = ''): { why: string; fix: string } {
  if (code && Object.hasOwn(WORDS, code)) return WORDS[code]!;
  const place = where && ` ${where}`;
  return {
    why: `Something went wrong while writing${place} (${code || 'no reason given'}).`,
    fix: 'Try again, or choose a different drive. Nothing on this computer was changed.',
  };
}

/** Whether `dir` is `outer` itself or lies in it, with links followed. */
export function isWithin(outer: string, dir: string): boolean {
  // What names a whole drive ends in a separator already.
  return join(realOf(dir), sep).startsWith(join(realOf(outer), sep));
}

export function codeOf(error: unknown): string {
  return (error as NodeJS.ErrnoException | undefined)?.code ?? '';
}

/** With every link on its way followed, where that can be told. */
export function realOf(dir: string): string {
  try {
    return realpathSync(dir);
  } catch {
    return resolve(dir);
  }
}
