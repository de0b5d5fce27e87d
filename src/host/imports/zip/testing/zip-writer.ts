// Writes ZIPs for tests: small ones whole or damaged just where a test wants it, large ones piece by piece.

import { crc32, deflateRawSync } from 'node:zlib';

export interface ZipItem {
  /** Bytes for a name that isn't UTF-8. */
  name: string | Buffer;
  data?: Buffer | string;
  /** 0 stores, 8 (the default) packs; under any other number the data stands as it is. */
  method?: number;
  /** General-purpose bits beyond those that the other fields set. */
  flags?: number;
  /** The packer's clock as `2024-05-01 09:05:30`; without it the header has no date. */
  time?: string;
  /** Seconds since 1970 in an extended timestamp. */
  unixTime?: number;
  /** Sizes and checksum stand behind the data: in 4 or in 8 bytes each, or in 4 without the signature. */
  descriptor?: 'short' | 'long' | 'bare';
  /** The local header has its sizes in a ZIP64 field. */
  zip64?: boolean;
  /** What the headers claim in place of the truth. */
  claims?: { crc?: number; size?: number; packedSize?: number; offset?: number };
  /** Data that was packed before: once for many files of a large archive. */
  packed?: Packed;
}

export interface Packed {
  bytes: Buffer;
  size: number;
  crc: number;
}

export interface ZipOptions {
  comment?: Buffer | string;
  /** What the end record claims in place of the truth. */
  count?: number;
  /** The directory has its ZIP64 record even when the archive is small. */
  zip64?: boolean;
  /** What a whole archive held already, behind whose directory the items are added in place. */
  earlier?: ZipItem[];
}

const SATURATED = 0xffffffff;

export function zipBytes(items: ZipItem[], options?: ZipOptions): Buffer {
  return Buffer.concat([...zipPieces(items, options)]);
}

export function* zipPieces(items: Iterable<ZipItem>, options: ZipOptions = {}): Generator<Buffer, void> {
  const directory: Buffer[] = [];
  let offset = 0;

  function* write(pieces: Iterable<Buffer>): Generator<Buffer, void> {
    for (const piece of pieces) {
      yield piece;
      offset += piece.length;
    }
  }

  function* writeItems(group: Iterable<ZipItem>): Generator<Buffer, void> {
    for (const item of group) {
      const body = item.packed ?? pack(item.data, item.method);
      const said = { crc: body.crc, size: body.size, packedSize: body.bytes.length, offset, ...item.claims };
      yield* write([localHeader(item, said), body.bytes, descriptor(item, said)]);
      directory.push(centralHeader(item, said));
    }
  }

  if (options.earlier) {
    yield* writeItems(options.earlier);
    yield* write([...directory, endRecords(directory, offset, {})]);
  }
  yield* writeItems(items);
  yield* directory;
  yield endRecords(directory, offset, options);
}

export function pack(data: Buffer | string = '', method = 8): Packed {
  const plain = Buffer.from(data as string);
  return { bytes: method === 8 ? deflateRawSync(plain) : plain, size: plain.length, crc: crc32(plain) };
}

type Said = Required<NonNullable<ZipItem['claims']>>;

function localHeader(item: ZipItem, said: Said): Buffer {
  const { crc, size, packedSize } = item.descriptor ? { crc: 0, size: 0, packedSize: 0 } : said;
  const sizes = item.zip64 ? [SATURATED, SATURATED] : [packedSize, size];
  const extra = [...(item.zip64 ? zip64Field([size, packedSize]) : []), ...timeField(item)];
  return Buffer.concat([Buffer.from('PK\x03\x04'), ...commonFields(item, [crc, ...sizes], extra), ...extra]);
}

function centralHeader(item: ZipItem, { crc, size, packedSize, offset }: Said): Buffer {
  const long = [size, packedSize, offset].filter((value) => value >= SATURATED);
  const extra = [...(long.length ? zip64Field(long) : []), ...timeField(item)];
  const [fixed, name] = commonFields(item, [crc, packedSize, size], extra) as [Buffer, Buffer];
  return Buffer.concat([
    Buffer.from('PK\x01\x02'),
    uint(45, 2),
    fixed,
    Buffer.alloc(10),
    uint(Math.min(offset, SATURATED), 4),
    name,
    ...extra,
  ]);
}

/** What both headers of an entry have in common, and its name. */
function commonFields(item: ZipItem, sizes: number[], extra: Buffer[]): Buffer[] {
  const name = Buffer.from(item.name as string);
  const fixed = [
    uint(45, 2),
    uint((item.flags ?? 0) | (item.descriptor ? 8 : 0), 2),
    uint(item.method ?? 8, 2),
    dosTime(item.time),
    ...sizes.map((value) => uint(Math.min(value, SATURATED), 4)),
    uint(name.length, 2),
    uint(Buffer.concat(extra).length, 2),
  ];
  return [Buffer.concat(fixed), name];
}

function descriptor(item: ZipItem, { crc, size, packedSize }: Said): Buffer {
  if (!item.descriptor) return Buffer.alloc(0);
  const width = item.descriptor === 'long' ? 8 : 4;
  const signature = Buffer.from(item.descriptor === 'bare' ? '' : 'PK\x07\x08');
  return Buffer.concat([signature, uint(crc, 4), uint(packedSize, width), uint(size, width)]);
}

function endRecords(directory: Buffer[], offset: number, options: ZipOptions): Buffer {
  const size = directory.reduce((sum, { length }) => sum + length, 0);
  const count = options.count ?? directory.length;
  const comment = Buffer.from((options.comment ?? '') as string);
  const isLong = options.zip64 || count >= 0xffff || offset >= SATURATED;
  const [shortCount, shortSize, shortOffset] = isLong
    ? [0xffff, SATURATED, SATURATED]
    : [count, size, offset];
  const record = [
    uint(44, 8),
    uint(45, 2),
    uint(45, 2),
    uint(0, 8),
    ...[count, count, size, offset].map(long),
  ];
  const locator = [uint(0, 4), long(offset + size), uint(1, 4)];
  return Buffer.concat([
    ...(isLong ? [Buffer.from('PK\x06\x06'), ...record, Buffer.from('PK\x06\x07'), ...locator] : []),
    Buffer.from('PK\x05\x06'),
    uint(0, 4),
    uint(shortCount, 2),
    uint(shortCount, 2),
    uint(shortSize, 4),
    uint(shortOffset, 4),
    uint(comment.length, 2),
    comment,
  ]);
}

function zip64Field(values: number[]): Buffer[] {
  return [uint(1, 2), uint(values.length * 8, 2), ...values.map(long)];
}

function timeField({ unixTime }: ZipItem): Buffer[] {
  return unixTime === undefined ? [] : [uint(0x5455, 2), uint(5, 2), uint(1, 1), uint(unixTime, 4)];
}

function dosTime(time = ''): Buffer {
  const [year = 1980, month = 0, day = 0, hour = 0, minute = 0, second = 0] =
    time.match(/\d+/g)?.map(Number) ?? [];
  const clock = (hour << 11) | (minute << 5) | (second >> 1);
  return Buffer.concat([uint(clock, 2), uint(((year - 1980) << 9) | (month << 5) | day, 2)]);
}

function long(value: number): Buffer {
  return uint(value, 8);
}

/** Little-endian. */
function uint(value: number, width: number): Buffer {
  const bytes = Buffer.alloc(8);
  bytes.writeBigUInt64LE(BigInt(value));
  return bytes.subarray(0, width);
}
