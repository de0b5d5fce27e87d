// How plain data crosses between page and host: a JSON text, the byte arrays that were in it, untouched, and the length
// of the text. Both sides of the window's bridge use it.

/** How many values become one text. That of a whole timeline takes ten times as long as those of its parts together. */
const GROUP = 500;
/** What is written is handed on whenever so much has come together. */
const PIECE = 1024 * 1024;

const encoder = new TextEncoder();
let buffer: Uint8Array | null = null;

/** Where each byte array belongs in the value, and its length. */
type Places = [path: string[], length: number][];

/**
 * Hands a long message to `put` in pieces, each good only until `put` returns, and answers the last one, good until the
 * next message. Lists of numbers other than bytes (sound samples) cross too, and arrive as their bytes.
 */
export function packMessage(value: unknown, put: (piece: Uint8Array) => void): Uint8Array {
  const room = (buffer ??= new Uint8Array(PIECE));
  const path: string[] = [];
  const taken: { path: string[]; bytes: Uint8Array }[] = [];
  let at = 0;
  let length = 0;

  function handOn(): void {
    if (at > 0) put(room.subarray(0, at));
    at = 0;
  }

  function write(text: string): void {
    for (let from = 0; from < text.length;) {
      // Given whole, a page with its photos in it would be copied whole for each piece.
      let to = from + PIECE;
      if (isFirstHalf(text.charCodeAt(to - 1))) to--;
      const { read, written } = encoder.encodeInto(text.slice(from, to), room.subarray(at));
      at += written;
      length += written;
      from += read;
      if (from < Math.min(to, text.length)) handOn();
    }
  }

  function writeValue(each: unknown): void {
    if (count(each, GROUP) >= 0) return write(JSON.stringify(each) ?? 'null');
    if (isBytes(each)) {
      taken.push({ path: [...path], bytes: bytesOf(each) });
      return write('null');
    }
    if (Array.isArray(each)) writeList(each as unknown[]);
    else writeRecord(each as Record<string, unknown>);
  }

  function writeList(list: readonly unknown[]): void {
    write('[');
    for (let from = 0; from < list.length;) {
      let to = from;
      for (let left = GROUP; to < list.length && (left = count(list[to], left)) >= 0;) to++;
      if (from > 0) write(',');
      if (to > from) write(JSON.stringify(list.slice(from, to)).slice(1, -1));
      else writeMember(String(to), list[to++]);
      from = to;
    }
    write(']');
  }

  function writeRecord(record: Record<string, unknown>): void {
    let before = '{';
    for (const [name, member] of Object.entries(record)) {
      if (member === undefined || typeof member === 'function') continue;
      write(`${before}${JSON.stringify(name)}:`);
      writeMember(name, member);
      before = ',';
    }
    write(before === '{' ? '{}' : '}');
  }

  function writeMember(name: string, member: unknown): void {
    path.push(name);
    writeValue(member);
    path.pop();
  }

  write('[');
  writeMember('0', value);
  write(`,${JSON.stringify(taken.map(({ path: to, bytes }) => [to, bytes.length]))}]`);
  for (const { bytes } of taken) {
    if (at + bytes.length > PIECE) handOn();
    if (bytes.length > PIECE) put(bytes);
    else {
      room.set(bytes, at);
      at += bytes.length;
    }
  }
  if (at + 4 > PIECE) handOn();
  new DataView(room.buffer).setUint32(at, length);
  return room.subarray(0, at + 4);
}

export function unpackMessage(packed: Uint8Array): unknown {
  const end = packed.length - 4;
  let at = new DataView(packed.buffer, packed.byteOffset).getUint32(end);
  const message = JSON.parse(new TextDecoder().decode(packed.subarray(0, at))) as [unknown, Places];
  for (const [path, size] of message[1]) {
    const bytes = new Uint8Array(size);
    bytes.set(packed.subarray(at, (at += size)));
    const last = path.pop()!;
    let holder = message as unknown as Record<string, unknown>;
    for (const step of path) holder = holder[step] as Record<string, unknown>;
    holder[last] = bytes;
  }
  return message[0];
}

/** What is left of `room` after the values within `value`; less than 0 when it holds more, or a byte array. */
function count(value: unknown, room: number): number {
  if (typeof value !== 'object' || value === null) return room - 1;
  if (isBytes(value)) return -1;
  let left = room - 1;
  if (Array.isArray(value))
    for (let at = 0; at < value.length && left >= 0; at++) left = count(value[at], left);
  else
    for (const name in value) if ((left = count((value as Record<string, unknown>)[name], left)) < 0) break;
  return left;
}

/** Of a sign that takes two places in a text, such as an emoji. */
function isFirstHalf(code: number): boolean {
  return code >= 0xd800 && code < 0xdc00;
}

function isBytes(value: unknown): value is ArrayBuffer | ArrayBufferView {
  return value instanceof ArrayBuffer || ArrayBuffer.isView(value);
}

function bytesOf(value: ArrayBuffer | ArrayBufferView): Uint8Array {
  if (value instanceof ArrayBuffer) return new Uint8Array(value);
  return new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
}
