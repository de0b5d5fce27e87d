// Whether a file is a whole ZIP, and what its central directory lists. Nothing is unpacked and no name is used as a path.

import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import type { HeadSniff } from './format';
import {
  dosWallMs,
  FLAG_ENCRYPTED,
  readExtraFields,
  SATURATED,
  SIG_CENTRAL,
  SIG_EOCD,
  SIG_LOCAL,
  SIG_Z64_EOCD,
  SIG_Z64_LOC,
  u64,
  unsafeName,
  ZipError,
} from './format';

/** A path, or an open file that stays open. */
export type ZipFile = string | number;

export type PartVerdict =
  | { ok: true; size: number; eocdOffset: number }
  | { ok: false; reason: 'expired-link'; code: string | null; size: number }
  | { ok: false; reason: 'empty' | 'not-zip' | 'truncated'; size: number };

export interface DirectoryEntry {
  name: string;
  method: number;
  crc: number;
  compressedSize: number;
  uncompressedSize: number;
  localHeaderOffset: number;
  flags: number;
  /** The local time of whoever packed the file, read as if it were UTC. */
  dosWallMs: number | null;
  utMs: number | null;
  isDir: boolean;
  encrypted: boolean;
  /** The name could lead out of a folder. */
  unsafe: boolean;
}

export const HEAD_BYTES = 4096;
const EOCD_MIN = 22;
/** The longest comment stands behind the end record. */
const EOCD_SEARCH = EOCD_MIN + 0xffff;
const MAX_CD_BYTES = 512 * 1024 * 1024;
const CENTRAL_BYTES = 46;

export function validatePart(file: ZipFile): PartVerdict {
  return withFd(file, (fd) => {
    const { size } = fstatSync(fd);
    if (size === 0) return { ok: false, reason: 'empty', size };
    const head = sniffHead(readAt(fd, 0, Math.min(size, HEAD_BYTES)));
    if (head.kind === 'xml-error') return { ok: false, reason: 'expired-link', code: head.code, size };
    if (head.kind !== 'zip') return { ok: false, reason: 'not-zip', size };
    const end = findEocd(fd, size);
    return end ? { ok: true, size, eocdOffset: end.offset } : { ok: false, reason: 'truncated', size };
  });
}

/** All entries in the order of the directory; never a part of them. */
export function listEntries(file: ZipFile): DirectoryEntry[] {
  return [...eachEntry(file)];
}

/** The same one by one, for who needs none of them for long. Throws at the end when some are missing. */
export function* eachEntry(file: ZipFile): Generator<DirectoryEntry, void> {
  const { directory, count } = withFd(file, readDirectory);
  let entries = 0;
  for (let at = 0; at + CENTRAL_BYTES <= directory.length && directory.readUInt32LE(at) === SIG_CENTRAL;) {
    const extra = at + CENTRAL_BYTES + directory.readUInt16LE(at + 28);
    const comment = extra + directory.readUInt16LE(at + 30);
    yield readEntry(directory, at, extra, comment);
    entries++;
    at = comment + directory.readUInt16LE(at + 32);
  }
  if (entries !== count)
    throw new ZipError('CD_COUNT', `central directory lists ${entries} entries, end record says ${count}`);
}

export function sniffHead(bytes: Uint8Array): HeadSniff {
  const head = Buffer.from(bytes.buffer, bytes.byteOffset, Math.min(bytes.length, HEAD_BYTES));
  if (head.length >= 4 && head.readUInt32LE(0) === SIG_LOCAL) return { kind: 'zip' };
  // Trimming drops a byte-order mark too.
  const text = head.toString('utf8').trimStart();
  if (!/^(?:<\?xml[^>]*>\s*)?<error[\s>]/i.test(text)) return { kind: 'other' };
  const codes = [...text.matchAll(/<code>([^<]*)<\/code>/gi)].map((match) => match[1]!.trim());
  return { kind: 'xml-error', code: codes.find((code) => code.length >= 1 && code.length <= 80) ?? null };
}

/** The record at an archive's end. One inside packed data or in the comment doesn't reach the end of the file. */
export function findEocd(fd: number, size: number): { offset: number; record: Buffer } | null {
  const start = Math.max(0, size - EOCD_SEARCH);
  const tail = readAt(fd, start, size - start);
  for (let at = tail.length - EOCD_MIN; at >= 0; at--)
    if (tail.readUInt32LE(at) === SIG_EOCD && at + EOCD_MIN + tail.readUInt16LE(at + 20) === tail.length)
      return { offset: start + at, record: tail.subarray(at, at + EOCD_MIN) };
  return null;
}

/** Runs a step on an open file; a path is opened for it and closed after it. */
function withFd<T>(file: ZipFile, step: (fd: number) => T): T {
  if (typeof file === 'number') return step(file);
  const fd = openSync(file, 'r');
  try {
    return step(fd);
  } finally {
    closeSync(fd);
  }
}

/** Shorter than asked for only where the file ends. */
export function readAt(fd: number, position: number, length: number): Buffer {
  const bytes = Buffer.allocUnsafe(length);
  let done = 0;
  while (done < length) {
    const read = readSync(fd, bytes, done, length - done, position + done);
    if (read === 0) break;
    done += read;
  }
  return bytes.subarray(0, done);
}

function readDirectory(fd: number): { directory: Buffer; count: number } {
  const { count, cdSize, cdOffset } = readDirectoryLocation(fd);
  const directory = readAt(fd, cdOffset, cdSize);
  if (directory.length < cdSize) throw new ZipError('TRUNCATED', 'short central directory');
  return { directory, count };
}

function readDirectoryLocation(fd: number): { count: number; cdSize: number; cdOffset: number } {
  const { size } = fstatSync(fd);
  const end = findEocd(fd, size);
  if (!end) throw new ZipError('NOT_ZIP', 'no end-of-central-directory record');
  let count = end.record.readUInt16LE(10);
  let cdSize = end.record.readUInt32LE(12);
  let cdOffset = end.record.readUInt32LE(16);

  const isSaturated = count === 0xffff || cdSize === SATURATED || cdOffset === SATURATED;
  const zip64 = isSaturated && readZip64Record(fd, end.offset);
  if (zip64) [count, cdSize, cdOffset] = [u64(zip64, 32), u64(zip64, 40), u64(zip64, 48)];

  if (cdOffset + cdSize > size)
    throw new ZipError('TRUNCATED', 'central directory runs past the end of the file');
  if (cdSize > MAX_CD_BYTES) throw new ZipError('CD_TOO_LARGE', 'central directory too large');
  return { count, cdSize, cdOffset };
}

/** None without its locator: an archive may hold exactly as many entries as fill the small field. */
function readZip64Record(fd: number, eocdOffset: number): Buffer | null {
  if (eocdOffset < 20) return null;
  const locator = readAt(fd, eocdOffset - 20, 20);
  if (locator.length < 20 || locator.readUInt32LE(0) !== SIG_Z64_LOC) return null;
  const record = readAt(fd, u64(locator, 8), 56);
  if (record.length < 56 || record.readUInt32LE(0) !== SIG_Z64_EOCD)
    throw new ZipError('BAD_ZIP64', 'ZIP64 locator points at no ZIP64 record');
  return record;
}

function readEntry(directory: Buffer, at: number, extraStart: number, extraEnd: number): DirectoryEntry {
  const name = directory.toString('utf8', at + CENTRAL_BYTES, extraStart);
  const flags = directory.readUInt16LE(at + 8);
  const sizes = [24, 20, 42].map((field) => directory.readUInt32LE(at + field));
  const extra = readExtraFields(directory, extraStart, extraEnd, sizes);
  const [uncompressedSize, compressedSize, localHeaderOffset] = extra.sizes as [number, number, number];
  return {
    name,
    method: directory.readUInt16LE(at + 10),
    crc: directory.readUInt32LE(at + 16),
    compressedSize,
    uncompressedSize,
    localHeaderOffset,
    flags,
    dosWallMs: dosWallMs(directory.readUInt16LE(at + 12), directory.readUInt16LE(at + 14)),
    utMs: extra.utMs,
    isDir: name.endsWith('/'),
    encrypted: (flags & FLAG_ENCRYPTED) !== 0,
    unsafe: unsafeName(name),
  };
}
