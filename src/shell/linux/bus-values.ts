// How values stand in a message of the desktop bus: little-endian, each aligned to its own size.

/** Carries its own type: `['s', 'Kinhaven']`. What is read comes without it. */
export type Variant = readonly [type: string, value: unknown];

export function writeValues(signature: string, values: readonly unknown[]): Buffer {
  const out: number[] = [];
  typesIn(signature).forEach((type, at) => write(out, type, values[at]));
  return Buffer.from(out);
}

export function readValues(signature: string, bytes: Buffer): unknown[] {
  const from = { bytes, at: 0 };
  return typesIn(signature).map((type) => read(from, type));
}

/** A signature holds one complete type after another: `a{sv}(ii)s`. */
function typesIn(signature: string): string[] {
  const types: string[] = [];
  for (let at = 0, end = 0; at < signature.length; at = end) {
    end = typeEnd(signature, at);
    types.push(signature.slice(at, end));
  }
  return types;
}

function typeEnd(signature: string, at: number): number {
  const sign = signature[at];
  if (sign === 'a') return typeEnd(signature, at + 1);
  if (sign !== '(' && sign !== '{') return at + 1;
  let end = at + 1;
  while (end < signature.length && !')}'.includes(signature[end]!)) end = typeEnd(signature, end);
  return end + 1;
}

function alignment(type: string): number {
  if ('xtd({'.includes(type[0]!)) return 8;
  if ('ybgv'.includes(type[0]!)) return type[0] === 'b' ? 4 : 1;
  return 'nq'.includes(type[0]!) ? 2 : 4;
}

function pad(out: number[], to: number): void {
  while (out.length % to) out.push(0);
}

function writeNumber(out: number[], value: number, at = out.length): void {
  for (let byte = 0; byte < 4; byte++) out[at + byte] = (value >>> (8 * byte)) & 255;
}

function write(out: number[], type: string, value: unknown): void {
  pad(out, alignment(type));
  switch (type[0]) {
    case 'y':
      out.push(value as number);
      return;
    case 'b':
    case 'i':
    case 'u':
      writeNumber(out, Number(value));
      return;
    case 's':
    case 'o':
    case 'g': {
      const text = Buffer.from(value as string);
      if (type === 'g') out.push(text.length);
      else writeNumber(out, text.length);
      out.push(...text, 0);
      return;
    }
    case 'v': {
      const [own, inner] = value as Variant;
      write(out, 'g', own);
      write(out, own, inner);
      return;
    }
    case 'a': {
      const each = type.slice(1);
      const length = out.length;
      writeNumber(out, 0);
      pad(out, alignment(each));
      const start = out.length;
      const items = each[0] === '{' ? Object.entries(value as object) : (value as Iterable<unknown>);
      for (const item of items) write(out, each, item);
      writeNumber(out, out.length - start, length);
      return;
    }
    case '(':
    case '{':
      typesIn(type.slice(1, -1)).forEach((each, at) => write(out, each, (value as unknown[])[at]));
      return;
    default:
      throw new Error(`Values of the type "${type}" are only read.`);
  }
}

interface Source {
  bytes: Buffer;
  at: number;
}

function read(from: Source, type: string): unknown {
  const size = alignment(type);
  from.at = Math.ceil(from.at / size) * size;
  const take = (length: number): number => (from.at += length) - length;
  switch (type[0]) {
    case 'y':
      return from.bytes.readUInt8(take(1));
    case 'b':
      return from.bytes.readUInt32LE(take(4)) !== 0;
    case 'n':
      return from.bytes.readInt16LE(take(2));
    case 'q':
      return from.bytes.readUInt16LE(take(2));
    case 'i':
      return from.bytes.readInt32LE(take(4));
    case 'u':
    case 'h':
      return from.bytes.readUInt32LE(take(4));
    case 'x':
      return from.bytes.readBigInt64LE(take(8));
    case 't':
      return from.bytes.readBigUInt64LE(take(8));
    case 'd':
      return from.bytes.readDoubleLE(take(8));
    case 's':
    case 'o':
    case 'g': {
      const length = type === 'g' ? from.bytes.readUInt8(take(1)) : from.bytes.readUInt32LE(take(4));
      const start = take(length + 1);
      return from.bytes.toString('utf8', start, start + length);
    }
    case 'v':
      return read(from, read(from, 'g') as string);
    case 'a': {
      const each = type.slice(1);
      const length = from.bytes.readUInt32LE(take(4));
      from.at = Math.ceil(from.at / alignment(each)) * alignment(each);
      const end = from.at + length;
      const items: unknown[] = [];
      while (from.at < end) items.push(read(from, each));
      return each[0] === '{' ? Object.fromEntries(items as [string, unknown][]) : items;
    }
    case '(':
    case '{':
      return typesIn(type.slice(1, -1)).map((each) => read(from, each));
    default:
      throw new Error(`Unknown type "${type}"`);
  }
}
