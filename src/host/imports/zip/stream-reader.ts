// Reads a ZIP from a stream of bytes, entry by entry by the local headers, while it arrives or from a file. The directory
// at its end is never waited for.

import { ByteSource, STEP_BYTES } from './byte-source';
import { HEAD_BYTES, sniffHead } from './directory';
import {
  assertReadable,
  crc32,
  DEFLATED,
  dosWallMs,
  EntryCheck,
  FLAG_DESCRIPTOR,
  FLAG_ENCRYPTED,
  isReadableMethod,
  LOCAL_BYTES,
  readExtraFields,
  SIG_CENTRAL,
  SIG_DD,
  SIG_EOCD,
  SIG_LOCAL,
  SIG_Z64_EOCD,
  u64,
  unsafeName,
  ZipError,
} from './format';
import { inflate } from './inflate';

/**
 * Read `chunks` to its end, or call `skip`, or do neither: an untouched entry is skipped when the next one is asked for.
 * An entry left half-read ends the reading.
 */
export interface StreamEntry extends EntryHeader {
  /** Behind the entry, where the next header begins; null until the entry has been read or skipped. */
  endOffset: number | null;
  /** Set when `chunks` has ended and every check has passed. */
  result: { bytes: number; crc: number } | null;
  /** Passes over the bytes unchecked. Also leads past an entry of known size whose bytes turned out to be damaged. */
  skip(): Promise<void>;
  /** The unpacked bytes. Their size and checksum are judged at the end; after a mismatch the next entry can be read. */
  chunks(): AsyncGenerator<Buffer, void>;
}

interface EntryHeader {
  name: string;
  /** As stored: without the UTF-8 flag in the code page of whoever packed it. */
  nameRaw: Buffer;
  method: number;
  flags: number;
  zip64: boolean;
  dataDescriptor: boolean;
  sizeKnown: boolean;
  /** Of the local header in the whole part. */
  offset: number;
  crc: number | null;
  compressedSize: number | null;
  uncompressedSize: number | null;
  dosWallMs: number | null;
  utMs: number | null;
  isDir: boolean;
  encrypted: boolean;
  unsafe: boolean;
  /** A twin that macOS packs beside a file for its own attributes. */
  appleDouble: boolean;
}

interface Descriptor {
  crc: number;
  uncompressedSize: number;
}

const HEADERS = [SIG_LOCAL, SIG_CENTRAL, SIG_EOCD, SIG_Z64_EOCD];

/** `base` is the offset in the part of the stream's first byte, when reading goes on from a later header. */
export async function* readZipStream(
  stream: AsyncIterable<Uint8Array>,
  options: { base?: number } = {},
): AsyncGenerator<StreamEntry, void> {
  const base = Number.isFinite(options.base) ? Math.max(0, options.base!) : 0;
  const source = new ByteSource(stream);
  let isFirst = true;
  for (;;) {
    const start = await source.peek(4);
    if (start.length < 4)
      throw isFirst
        ? new ZipError('NOT_ZIP', 'the part is empty', { kind: 'other' })
        : new ZipError('TRUNCATED', 'the part ended before its central directory');
    const signature = start.readUInt32LE(0);
    if (isFirst && signature === SIG_DD) {
      // Archives that could have been split begin with this mark.
      source.consume(4);
      continue;
    }
    if (signature !== SIG_LOCAL) {
      if (isFirst) throw new ZipError('NOT_ZIP', 'not a zip', sniffHead(await source.peek(HEAD_BYTES)));
      if (HEADERS.includes(signature)) return;
      throw new ZipError('BAD_LOCAL', 'no local header where the next entry should start');
    }
    isFirst = false;
    const { entry, leave } = openEntry(await readHeader(source, base), source, base);
    yield entry;
    await leave();
  }
}

async function readHeader(source: ByteSource, base: number): Promise<EntryHeader> {
  const offset = base + source.pos;
  const fixed = await source.read(LOCAL_BYTES);
  const nameLength = fixed.readUInt16LE(26);
  const rest = await source.read(nameLength + fixed.readUInt16LE(28));
  // A copy: a view would keep the whole chunk in memory for as long as somebody remembers the entry.
  const nameRaw = Buffer.from(rest.subarray(0, nameLength));
  const name = nameRaw.toString('utf8');
  const flags = fixed.readUInt16LE(6);
  const extra = readExtraFields(rest, nameLength, rest.length, [
    fixed.readUInt32LE(22),
    fixed.readUInt32LE(18),
  ]);
  const [uncompressedSize, compressedSize] = extra.sizes as [number, number];
  const dataDescriptor = (flags & FLAG_DESCRIPTOR) !== 0;
  const sizeKnown = !dataDescriptor || compressedSize > 0;
  return {
    name,
    nameRaw,
    method: fixed.readUInt16LE(8),
    flags,
    zip64: extra.hasZip64,
    dataDescriptor,
    sizeKnown,
    offset,
    crc: dataDescriptor ? null : fixed.readUInt32LE(14),
    compressedSize: sizeKnown ? compressedSize : null,
    uncompressedSize: sizeKnown && !(dataDescriptor && uncompressedSize === 0) ? uncompressedSize : null,
    dosWallMs: dosWallMs(fixed.readUInt16LE(10), fixed.readUInt16LE(12)),
    utMs: extra.utMs,
    isDir: name.endsWith('/'),
    encrypted: (flags & FLAG_ENCRYPTED) !== 0,
    unsafe: unsafeName(name),
    appleDouble: name.startsWith('__MACOSX/') || name.slice(name.lastIndexOf('/') + 1).startsWith('._'),
  };
}

function openEntry(header: EntryHeader, source: ByteSource, base: number) {
  const { name, method, encrypted, dataDescriptor, zip64, compressedSize } = header;
  const entry: StreamEntry = { ...header, endOffset: null, result: null, skip, chunks };
  let state: 'fresh' | 'reading' | 'broken' | 'done' = 'fresh';
  const dataStart = source.pos;

  async function* chunks(): AsyncGenerator<Buffer, void> {
    if (state !== 'fresh') throw alreadyRead();
    assertReadable(entry);
    state = 'reading';
    const check = new EntryCheck(name, header.uncompressedSize);
    let end: Descriptor | null = null;
    try {
      for await (const chunk of data((found) => (end = found))) {
        check.pass(chunk);
        yield chunk;
      }
    } catch (error) {
      state = 'broken';
      throw error;
    }
    if (dataDescriptor) end ??= await readDescriptor(source, zip64);
    finish();
    const { crc, uncompressedSize } = end ?? header;
    check.finish(uncompressedSize, crc!);
    entry.result = { bytes: check.bytes, crc: check.crc };
  }

  async function skip(): Promise<void> {
    const canLeave = state === 'fresh' || (state === 'broken' && compressedSize !== null);
    if (!canLeave) throw alreadyRead();
    state = 'reading';
    let end: Descriptor | null = null;
    if (compressedSize !== null) {
      await source.feeding;
      await source.skip(dataStart + compressedSize - source.pos);
    } else if (!encrypted && isReadableMethod(method)) {
      for await (const _ of data((found) => (end = found)));
    } else throw new ZipError('UNSKIPPABLE', `${name}: cannot find the end of this entry`);
    if (dataDescriptor && !end) await readDescriptor(source, zip64);
    finish();
  }

  function data(onDescriptor: (found: Descriptor) => void): AsyncGenerator<Buffer, void> {
    if (method === DEFLATED) return inflate(source, compressedSize, header.uncompressedSize);
    return compressedSize === null ? scanStored(source, zip64, onDescriptor) : source.take(compressedSize);
  }

  function finish(): void {
    state = 'done';
    entry.endOffset = base + source.pos;
  }

  async function leave(): Promise<void> {
    if (state === 'fresh') await skip();
    if (state !== 'done') throw new ZipError('ABANDONED', `${name}: left half-read`);
  }

  return { entry, leave };
}

const DESCRIPTOR_START = Buffer.from('PK\x07\x08', 'latin1');

/**
 * Stored bytes that nobody counted end at the first descriptor whose sizes and checksum are those of the bytes before it;
 * photos and archives may hold its signature by themselves.
 */
async function* scanStored(
  source: ByteSource,
  isLong: boolean,
  onDescriptor: (found: Descriptor) => void,
): AsyncGenerator<Buffer, void> {
  const width = isLong ? 8 : 4;
  const need = 8 + 2 * width;
  const sizeAt = (bytes: Buffer, at: number) =>
    isLong ? Number(bytes.readBigUInt64LE(at)) : bytes.readUInt32LE(at);
  const start = source.pos;
  let crc = 0;
  for (;;) {
    const window = await source.some(STEP_BYTES, need);
    const before = source.pos - start;
    let checked = 0;
    for (let at = 0; (at = window.indexOf(DESCRIPTOR_START, at)) >= 0 && at + need <= window.length; at++) {
      const [packedSize, size] = [sizeAt(window, at + 8), sizeAt(window, at + 8 + width)];
      if (packedSize !== before + at || size !== before + at) continue;
      crc = crc32(window.subarray(checked, at), crc);
      checked = at;
      if (window.readUInt32LE(at + 4) !== crc) continue;
      source.consume(at + need);
      onDescriptor({ crc, uncompressedSize: before + at });
      if (at > 0) yield window.subarray(0, at);
      return;
    }
    // A descriptor may have begun in what stays.
    const sure = window.length - need + 1;
    crc = crc32(window.subarray(checked, sure), crc);
    source.consume(sure);
    yield window.subarray(0, sure);
  }
}

async function readDescriptor(source: ByteSource, isZip64: boolean): Promise<Descriptor> {
  if ((await source.peek(4)).equals(DESCRIPTOR_START)) source.consume(4);
  // Some writers use the long form without saying so in the header: then the next record stands 8 bytes further on.
  const ahead = await source.peek(24);
  const isHeader = (at: number) => HEADERS.includes(ahead.readUInt32LE(at));
  const isLong = isZip64 || (ahead.length === 24 && !isHeader(12) && isHeader(20));
  const bytes = await source.read(isLong ? 20 : 12);
  return { crc: bytes.readUInt32LE(0), uncompressedSize: isLong ? u64(bytes, 12) : bytes.readUInt32LE(8) };
}

function alreadyRead(): ZipError {
  return new ZipError('ENTRY_STATE', 'entry already read');
}
