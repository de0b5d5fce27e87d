// What every reader of ZIPs here knows of the format: its signatures and fields, and what can be wrong with an archive.

import { crc32 as crcOf } from 'node:zlib';

export const SIG_LOCAL = 0x04034b50;
export const SIG_CENTRAL = 0x02014b50;
export const SIG_EOCD = 0x06054b50;
export const SIG_Z64_LOC = 0x07064b50;
export const SIG_Z64_EOCD = 0x06064b50;
export const SIG_DD = 0x08074b50;

/** The fixed part of a local header. */
export const LOCAL_BYTES = 30;

const STORED = 0;
export const DEFLATED = 8;

export const FLAG_ENCRYPTED = 0x1;
export const FLAG_DESCRIPTOR = 0x8;
export const FLAG_UTF8 = 0x800;

/** A 32-bit field that holds this says that its value stands in the ZIP64 extra field. */
export const SATURATED = 0xffffffff;

const EXTRA_ZIP64 = 0x0001;
const EXTRA_TIMES = 0x5455;

/** Callers branch on these, never on the message. */
export type ZipErrorCode =
  | 'NOT_ZIP'
  | 'BAD_ZIP64'
  | 'TRUNCATED'
  | 'CD_TOO_LARGE'
  | 'CD_COUNT'
  | 'ZIP_RANGE'
  | 'IS_DIR'
  | 'ENCRYPTED'
  | 'UNSUPPORTED_METHOD'
  | 'BAD_LOCAL'
  | 'SIZE_MISMATCH'
  | 'CRC_MISMATCH'
  | 'UNSKIPPABLE'
  | 'ABANDONED'
  | 'ENTRY_STATE';

/** What the first bytes of a file are. A download link that has expired leaves a small XML document. */
export type HeadSniff = { kind: 'zip' } | { kind: 'xml-error'; code: string | null } | { kind: 'other' };

export class ZipError extends Error {
  constructor(
    readonly code: ZipErrorCode,
    message: string,
    /** What a stream turned out to be that isn't a ZIP. */
    readonly sniff?: HeadSniff,
  ) {
    super(message);
  }
}

/** Continues from `previous`, the result for the bytes before. */
export function crc32(bytes: Uint8Array, previous = 0): number {
  return crcOf(bytes, previous);
}

/** A 64-bit field as a number. */
export function u64(bytes: Buffer, at: number): number {
  const value = bytes.readBigUInt64LE(at);
  if (value > BigInt(Number.MAX_SAFE_INTEGER)) throw new ZipError('ZIP_RANGE', 'zip field too large');
  return Number(value);
}

/** The date and time fields of a header as if they were UTC: a clock on the wall, of a zone that nobody wrote down. */
export function dosWallMs(time: number, date: number): number | null {
  if (date === 0) return null;
  const [year, month, day] = [1980 + (date >> 9), (date >> 5) & 15, date & 31];
  return Date.UTC(year, month - 1, day, time >> 11, (time >> 5) & 63, (time & 31) * 2);
}

export interface ExtraFields {
  /** The sizes that were asked for, the saturated ones replaced. */
  sizes: number[];
  hasZip64: boolean;
  utMs: number | null;
}

/**
 * Reads the extra fields between `start` and `end`. `sizes` are the values of the fixed header in the order of the ZIP64
 * field, which holds only the saturated ones.
 */
export function readExtraFields(bytes: Buffer, start: number, end: number, sizes: number[]): ExtraFields {
  const found: ExtraFields = { sizes, hasZip64: false, utMs: null };
  for (let at = start; at + 4 <= end;) {
    const id = bytes.readUInt16LE(at);
    let value = at + 4;
    at = value + bytes.readUInt16LE(at + 2);
    if (at > bytes.length) throw new RangeError('an extra field runs past the end of its header');
    if (id === EXTRA_ZIP64) {
      found.hasZip64 = true;
      found.sizes = found.sizes.map((size) => {
        if (size !== SATURATED || value + 8 > at) return size;
        value += 8;
        return u64(bytes, value - 8);
      });
    } else if (id === EXTRA_TIMES && at - value >= 5 && bytes.readUInt8(value) & 1)
      found.utMs = bytes.readUInt32LE(value + 1) * 1000;
  }
  return found;
}

/** Whether a name could lead out of the folder that it's unpacked into. */
export function unsafeName(name: string): boolean {
  return /^(?:\/|[a-z]:)/i.test(name) || name.includes('\0') || name.split(/[/\\]/).includes('..');
}

/** Counts and checks the bytes of an entry as they pass. The declared size is a hard cap, whatever the data claims. */
export class EntryCheck {
  bytes = 0;
  crc = 0;

  constructor(
    readonly name: string,
    readonly size: number | null,
  ) {}

  pass(chunk: Uint8Array): void {
    this.bytes += chunk.length;
    if (this.size !== null && this.bytes > this.size)
      throw new ZipError('SIZE_MISMATCH', `${this.name} inflates past its declared size`);
    this.crc = crc32(chunk, this.crc);
  }

  finish(size: number | null, crc: number): void {
    if (size !== null && this.bytes !== size)
      throw new ZipError('SIZE_MISMATCH', `${this.name}: ${this.bytes} bytes, expected ${size}`);
    if (this.crc !== crc) throw new ZipError('CRC_MISMATCH', `${this.name}: CRC mismatch`);
  }
}

export function isReadableMethod(method: number): boolean {
  return method === STORED || method === DEFLATED;
}

/** Refuses what can't be unpacked before anything is read. */
export function assertReadable(entry: { name: string; method: number; encrypted: boolean }): void {
  const { name, method } = entry;
  if (entry.encrypted) throw new ZipError('ENCRYPTED', `${name} is encrypted`);
  if (!isReadableMethod(method))
    throw new ZipError('UNSUPPORTED_METHOD', `${name}: compression method ${method} is not supported`);
}
