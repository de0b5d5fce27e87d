// Unpacks an export into a folder of its own, for as long as the import lasts.

import { spawn } from 'node:child_process';
import { mkdir, mkdtemp, readdir, rm, statfs, unlink } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { fmtBytes } from '../../shared/bytes';
import { codeOf } from '../backup/preflight';
import type { Host } from '../core/host';
import { isRunning } from '../core/private-file';
import { freeBytes } from '../core/room';
import { whyNotUnpacked } from './disk-failure';
import { statOf } from './sources';
import { validatePart } from './zip/directory';
import { extractZip, outOfRoom, unpackedBytes } from './zip/zip-extract';

/** Runs a program to its end. Rejects when it fails, takes longer than `timeout` ms or is told to stop. */
export type RunTool = (program: string, args: string[], timeout: number, stop: AbortSignal) => Promise<void>;

/** What tests replace. */
export interface UnpackOptions {
  run?: RunTool;
  /** Where exports are unpacked. */
  tempDir?: string;
  free?: (folder: string) => Promise<number | null>;
}

export interface Unpacked {
  folder: string;
  /** The folder below it of each ZIP. */
  parts: string[];
  /** Files that are locked or packed in a way that nobody here can read. */
  unreadable: number;
  /** How many bytes more may be unpacked. */
  room: number;
}

export interface Unpacker {
  /** Rejects, in words for a parent, when there is no room or a ZIP is damaged. Nothing stays then. */
  unpack(zips: readonly string[], onPart: (part: number) => void): Promise<Unpacked>;
  remove(unpacked: Unpacked): Promise<void>;
  /** Removes what runs left that were cut off: it may be as large as the family's photos. */
  readonly removeStale: () => Promise<void>;
}

const PREFIX = 'kh-import-';
const TOOL_MS = 1_800_000;
const LOOK_MS = 500;
/** Work never takes the last of a disk. */
export const ROOM = 0.95;
/** How many files are removed together. */
const AT_ONCE = 16;
/** Linux's file system in memory, which is no place for gigabytes. */
const TMPFS = 0x01021994;

export function createUnpacker(
  { platform, dataDir }: Pick<Host, 'platform' | 'dataDir'>,
  { run = runTool, tempDir, free = freeBytes }: UnpackOptions = {},
): Unpacker {
  const place = async (): Promise<string> => tempDir ?? (await tempFolder(platform));

  async function removeStale(): Promise<void> {
    const folder = await place();
    for (const name of await readdir(folder).catch(() => [])) {
      const pid = name.startsWith(PREFIX) ? parseInt(name.slice(PREFIX.length), 10) : 0;
      // Another user's can't be removed, nor need it be.
      if (pid && !isRunning(pid)) await removeFolder(join(folder, name));
    }
  }

  /** How much may be unpacked. Throws, in words for a parent, when the export lists more. */
  async function _roomToUnpack(zips: readonly string[], temp: string): Promise<number> {
    let total = 0;
    for (const zip of zips) total += await _unpackedBytes(zip);
    const [tempDisk, dataDisk] = [await diskOf(temp), await diskOf(dataDir)];
    const isSameDisk = tempDisk !== null && tempDisk === dataDisk;
    const peak = isSameDisk ? total * 2 : total;
    const tempFree = await free(temp);
    if (tempFree !== null && peak > tempFree * ROOM)
      throw new Error(
        `This export unpacks to about ${fmtBytes(total)}, and bringing it in needs about ${fmtBytes(peak)} free on this computer while it works (it is unpacked first, then filed into your archive). There is only ${fmtBytes(tempFree)} free. Nothing has been copied. Free up some space — or import a smaller part of it — and try again.`,
      );
    const dataFree = isSameDisk ? null : await free(dataDir);
    if (dataFree !== null && total > dataFree * ROOM)
      throw new Error(
        `This would need about ${fmtBytes(total)} and there is only ${fmtBytes(dataFree)} free where your archive lives. Nothing has been copied. Free up some space — or import a smaller part of it — and try again.`,
      );
    const room = Math.min((tempFree ?? Infinity) / (isSameDisk ? 2 : 1), dataFree ?? Infinity);
    return room * ROOM;
  }

  async function _unzipOne(zip: string, folder: string, unpacked: Unpacked): Promise<void> {
    const ownWay = async () => {
      const options = { win: platform === 'win32', room: unpacked.room };
      const { bytes, skipped } = await extractZip(zip, folder, options);
      unpacked.room -= bytes;
      unpacked.unreadable += skipped.encrypted + skipped.unsupported;
    };
    const withTool = (program: string, ...args: string[]) => runWithin(unpacked, program, args);
    const unlessFull = (next: () => Promise<void>) => (error: unknown) => {
      if (codeOf(error) === 'ENOSPC') throw error;
      return next();
    };
    if (platform === 'darwin')
      return withTool('ditto', '-x', '-k', zip, folder).catch(
        unlessFull(() => withTool('unzip', '-qq', '-o', zip, '-d', folder)),
      );
    if (platform !== 'win32') return ownWay();
    return ownWay().catch(unlessFull(() => withTool('tar', '-xf', zip, '-C', folder)));
  }

  /** A system's own program can't be told how much it may write: it's stopped when the disk has lost that much. */
  async function runWithin(unpacked: Unpacked, program: string, args: string[]): Promise<void> {
    const before = await free(unpacked.folder);
    const taken = async () => {
      const now = await free(unpacked.folder);
      return before === null || now === null ? 0 : before - now;
    };
    const stop = new AbortController();
    const watch = setInterval(
      () => void taken().then((bytes) => bytes > unpacked.room && stop.abort(outOfRoom())),
      LOOK_MS,
    );
    try {
      await run(program, args, TOOL_MS, stop.signal);
      unpacked.room -= Math.max(0, await taken());
    } catch (error) {
      throw stop.signal.aborted ? stop.signal.reason : error;
    } finally {
      clearInterval(watch);
    }
  }

  return {
    removeStale,
    remove: ({ folder }) => removeFolder(folder),
    async unpack(zips, onPart) {
      for (const zip of zips) refuseUnfinished(zip);
      await removeStale();
      const temp = await place();
      const room = await _roomToUnpack(zips, temp);
      const folder = await mkdtemp(join(temp, `${PREFIX}${process.pid}-`));
      const parts = zips.map((_, at) => join(folder, `part-${at + 1}`));
      const unpacked = { folder, parts, unreadable: 0, room };
      try {
        for (const [at, zip] of zips.entries()) {
          onPart(at + 1);
          // The parts of one export hold the same names.
          const part = parts[at]!;
          await mkdir(part);
          await _unzipOne(zip, part, unpacked).catch((error: unknown) => {
            throw new Error(whyNotUnpacked(zip, error), { cause: error });
          });
        }
        return unpacked;
      } catch (error) {
        await removeFolder(unpacked.folder);
        throw error;
      }
    },
  };
}

/** Said before hours of unpacking, not after them. */
function refuseUnfinished(zip: string): void {
  const verdict = validatePart(zip);
  if (verdict.ok || verdict.reason === 'not-zip') return;
  const name = basename(zip);
  throw new Error(
    verdict.reason === 'expired-link'
      ? `“${name}” holds no photos: its link had expired when it was downloaded. Ask for the export again, then try once more.`
      : `“${name}” isn’t complete: its download broke off. Download it again, then try once more.`,
  );
}

async function _unpackedBytes(zip: string): Promise<number> {
  const size = (await statOf(zip))?.size ?? 0;
  try {
    return Math.max(size, unpackedBytes(zip));
  } catch {
    return size;
  }
}

async function tempFolder(platform: NodeJS.Platform): Promise<string> {
  const usual = tmpdir();
  if (platform !== 'linux') return usual;
  const isInMemory = await statfs(usual).then(
    ({ type }) => type === TMPFS,
    () => false,
  );
  return isInMemory && (await statOf('/var/tmp')) ? '/var/tmp' : usual;
}

/** The disk on which a folder lies, or will lie once it's made. */
async function diskOf(folder: string): Promise<number | null> {
  const found = await statOf(folder);
  if (found) return found.dev;
  return dirname(folder) === folder ? null : diskOf(dirname(folder));
}

/** What some other program holds open goes at the next start. */
async function removeFolder(folder: string): Promise<void> {
  await emptyFolder(folder).catch(() => undefined);
  await rm(folder, { recursive: true, force: true, maxRetries: 3 }).catch(() => undefined);
}

/** A few files at a time: asked for a whole folder, Node begins with all of them at once and needs room for each. */
async function emptyFolder(folder: string): Promise<void> {
  const entries = await readdir(folder, { withFileTypes: true });
  for (const entry of entries) if (entry.isDirectory()) await emptyFolder(join(folder, entry.name));
  const files = entries.filter((entry) => !entry.isDirectory()).values();

  async function removeNext(): Promise<void> {
    for (const { name } of files) await unlink(join(folder, name));
  }

  await Promise.all(Array.from({ length: AT_ONCE }, removeNext));
}

function runTool(program: string, args: string[], timeout: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, {
      stdio: 'ignore',
      timeout,
      signal,
      killSignal: 'SIGKILL',
      windowsHide: true,
    });
    child.once('error', reject);
    child.once('exit', (code) => {
      if (code === 0) resolve();
      else reject(new Error(code === null ? `${program} timed out` : `${program} exited ${code}`));
    });
  });
}
