// What an earlier pass left on the disk. Each file may be the only copy of a memory whose link has long expired, so it is
// judged by its bytes: kept, given to a memory that waits for just these bytes, or wiped.

import { linkSync, mkdirSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { crc32 } from '../../imports/zip/snap-stream';
import type { Engine } from '../tools/engine';
import { _srMapOf, _srSpoolSig } from '../tools/live-state';
import { _srSpoolKept, isStreamPart, type SnapItem, type SnapRun, type SpoolFile } from '../tools/records';
import { _srAdoptDir, _srFilesUnder } from './adopt-folder';
import { namesIn } from '../tools/work-folders';
import { codeOf, type FoundFile, foundFile, statusOf } from './files';

export interface SpoolScan {
  /** By the number of the memory. */
  kept: Map<number, { path: string; size: number }>;
  bytes: number;
  reused: number;
  adopted: number;
  wiped: number;
  wipedBytes: number;
  /** Files that can't be read now. */
  unread: number;
  /** The memories of those. */
  held: Set<number>;
  /** Linked from the folder that somebody named. */
  fromExtra?: number;
}

const SLICE = 4 * 1024 * 1024;
const ADOPT_DEPTH = 8;
const ADOPT_MAX = 50_000;

type Scanning = Pick<Engine, '_srSpoolOk' | '_srWrite' | '_srLog' | '_srRemoveOwned' | 'now' | 'SNAP_WORK'>;

export async function _srSpoolScan(
  engine: Scanning,
  run: SnapRun,
  folder: string,
  adoptDir = _srAdoptDir(engine),
): Promise<SpoolScan> {
  const checked = _srMapOf(engine._srSpoolOk, run.runId, () => new Map<string, string>());
  const scan: SpoolScan = {
    kept: new Map(),
    bytes: 0,
    reused: 0,
    adopted: 0,
    wiped: 0,
    wipedBytes: 0,
    unread: 0,
    held: new Set(),
  };
  const named = new Map<string, SnapItem>();
  for (const item of run.items)
    if (typeof item.spool?.f === 'string' && _srSpoolKept(item) && isStreamPart(run.parts[item.pt]))
      named.set(item.spool.f, item);

  function keep({ i }: SnapItem, path: string, size: number): void {
    scan.kept.set(i, { path, size });
    scan.bytes += size;
  }

  function wipe(name: string, size: number, reason: string): void {
    if (!engine._srRemoveOwned(join(folder, name))) return;
    scan.wiped++;
    scan.wipedBytes += size;
    checked.delete(name);
    engine._srLog(`spool: ${name} wiped (${reason})`);
  }

  /** Null when the file can't be read now, which says nothing against it. */
  async function crcOf(path: string, shown: string): Promise<number | null> {
    try {
      return await _srCrcFile(path);
    } catch (error) {
      scan.unread++;
      engine._srLog(
        `spool: ${shown} could not be read (${codeOf(error)}) — left as it is, looked at again next pass`,
      );
      return null;
    }
  }

  async function judge(item: SnapItem, file: FoundFile): Promise<void> {
    const { size, crc } = item.spool!;
    const fits = !scan.kept.has(item.i) && file.size === size && size === item.size && Number.isFinite(crc);
    const signature = _srSpoolSig(file, crc);
    if (fits && checked.get(file.name) !== signature) {
      const found = await crcOf(file.path, file.name);
      if (found === null) return void scan.held.add(item.i);
      if (found === crc >>> 0) checked.set(file.name, signature);
    }
    if (fits && checked.get(file.name) === signature) {
      scan.reused++;
      return keep(item, file.path, size);
    }
    wipe(file.name, file.size, `memory ${item.i}: size or CRC no longer match — read again from its part`);
  }

  /** Those that wait for a file of this size and kind. */
  const waiting = waitingBySize(run);
  const candidates = ({ name, size }: FoundFile) =>
    (waiting.get(size) ?? []).filter(
      (item) => !scan.kept.has(item.i) && item.ext.toLowerCase() === extname(name).slice(1).toLowerCase(),
    );

  function adopt(item: SnapItem, file: FoundFile, from?: 'adopt-dir'): void {
    const { i, key, off = null } = item;
    const crc = item.crc! >>> 0;
    const spool: SpoolFile = {
      f: file.name,
      size: file.size,
      crc,
      key,
      off,
      end: null,
      adopted: engine.now(),
    };
    engine._srWrite(run, { i, p: { spool: from ? { ...spool, from } : spool } });
    checked.set(file.name, _srSpoolSig(file, crc));
    scan.adopted++;
    keep(item, file.path, file.size);
  }

  const loose: FoundFile[] = [];
  for (const name of namesIn(folder)) {
    const path = join(folder, name);
    const status = statusOf(path);
    if (!status) continue;
    const file = foundFile(path, name, status);
    const item = named.get(name);
    if (!status.isFile()) wipe(name, 0, 'not a file');
    else if (item) await judge(item, file);
    else loose.push(file);
  }

  for (const file of loose) {
    const fitting = candidates(file);
    const crc = fitting.length > 0 ? await crcOf(file.path, file.name) : undefined;
    if (crc === null) continue;
    const item = fitting.find((each) => each.crc! >>> 0 === crc);
    if (item) adopt(item, file);
    else
      wipe(
        file.name,
        file.size,
        fitting.length > 0 ? 'no queued memory has its CRC' : 'no queued memory claims it',
      );
  }

  if (adoptDir) {
    scan.fromExtra = 0;
    for (const file of _srFilesUnder(adoptDir, ADOPT_DEPTH, ADOPT_MAX)) {
      const fitting = candidates(file).filter(({ i }) => !scan.held.has(i));
      const crc = fitting.length > 0 ? await crcOf(file.path, file.path) : null;
      const item = crc === null ? undefined : fitting.find((each) => each.crc! >>> 0 === crc);
      const linked = item && linkIn(engine, item, file, folder);
      if (!linked) continue;
      adopt(item, linked, 'adopt-dir');
      scan.fromExtra++;
    }
    if (scan.fromExtra > 0)
      engine._srLog(
        `spool: ${scan.fromExtra} memories adopted from the adopt dir (hard links; nothing there is ever deleted)`,
      );
  }

  for (const { i, spool } of run.items)
    if (spool && !scan.kept.has(i) && !scan.held.has(i)) engine._srWrite(run, { i, p: { spool: null } });
  return scan;
}

function waitingBySize({ items, parts }: SnapRun): Map<number, SnapItem[]> {
  const bySize = new Map<number, SnapItem[]>();
  for (const item of items)
    if (item.st === 'queued' && Number.isFinite(item.crc) && isStreamPart(parts[item.pt]))
      _srMapOf(bySize, item.size, () => []).push(item);
  return bySize;
}

/** The same file under a name in the spool; null when it can't be had there. */
function linkIn(
  { now, _srLog, _srRemoveOwned }: Scanning,
  { i, ext }: SnapItem,
  { path, size }: FoundFile,
  folder: string,
): FoundFile | null {
  const name = `adopt-${i}-${now().toString(36)}.${ext}`;
  const link = join(folder, name);
  try {
    mkdirSync(folder, { recursive: true });
    linkSync(path, link);
  } catch (error) {
    _srLog(
      `spool: memory ${i} found in the adopt dir but could not be linked in (${codeOf(error)}) — left where it is`,
    );
    return null;
  }
  const linked = statusOf(link);
  if (linked?.size === size) return foundFile(link, name, linked);
  if (linked) _srRemoveOwned(link);
  return null;
}

/** In slices, so that gigabytes hold nobody up. */
export async function _srCrcFile(path: string): Promise<number> {
  const file = await open(path);
  try {
    const slice = Buffer.allocUnsafe(SLICE);
    let crc = 0;
    for (;;) {
      const { bytesRead } = await file.read(slice, 0, SLICE);
      if (bytesRead === 0) return crc;
      crc = crc32(slice.subarray(0, bytesRead), crc);
    }
  } finally {
    await file.close();
  }
}
