// How plain data crosses between page and host: the length of a JSON text, the text, then the byte arrays that were
// in it, untouched. Both sides of the window's bridge use it.

const PIECE = 64 * 1024;

/** Where each byte array belongs in the value, and its length. */
type Places = [path: string[], length: number][];

/** Lists of numbers other than bytes (sound samples) cross too, and arrive as their bytes. */
export function packMessage(value: unknown): Uint8Array {
  const taken: Taken[] = [];
  const rest = takeBytes(value, [], taken);
  const places: Places = taken.map(({ path, bytes }) => [path, bytes.length]);
  const text = new TextEncoder().encode(JSON.stringify([places, rest]));
  const packed = new Uint8Array(4 + text.length + taken.reduce((sum, { bytes }) => sum + bytes.length, 0));
  new DataView(packed.buffer).setUint32(0, text.length);
  packed.set(text, 4);
  let at = 4 + text.length;
  for (const { bytes } of taken) {
    packed.set(bytes, at);
    at += bytes.length;
  }
  return packed;
}

export function unpackMessage(packed: Uint8Array): unknown {
  const length = new DataView(packed.buffer, packed.byteOffset).getUint32(0);
  const message = JSON.parse(decodeText(packed.subarray(4, 4 + length))) as [Places, unknown];
  let at = 4 + length;
  for (const [path, size] of message[0]) {
    const bytes = new Uint8Array(size);
    bytes.set(packed.subarray(at, (at += size)));
    const steps = ['1', ...path];
    const last = steps.pop()!;
    let holder = message as unknown as Record<string, unknown>;
    for (const step of steps) holder = holder[step] as Record<string, unknown>;
    holder[last] = bytes;
  }
  return message[1];
}

/** In pieces, because one sign beyond Latin makes the decoding of all that follows it slow: half the time for a timeline. */
export function decodeText(bytes: Uint8Array): string {
  const decoder = new TextDecoder();
  let text = '';
  for (let at = 0; at < bytes.length; at += PIECE)
    text += decoder.decode(bytes.subarray(at, at + PIECE), { stream: true });
  return text + decoder.decode();
}

interface Taken {
  path: string[];
  bytes: Uint8Array;
}

/** The same value with null in place of each byte array; what holds none is not copied. */
function takeBytes(value: unknown, path: string[], taken: Taken[]): unknown {
  if (typeof value !== 'object' || value === null) return value;
  if (value instanceof ArrayBuffer || ArrayBuffer.isView(value)) {
    taken.push({ path, bytes: bytesOf(value) });
    return null;
  }
  let copy: Record<string, unknown> | unknown[] | null = null;
  for (const [key, each] of Object.entries(value)) {
    if (typeof each !== 'object' || each === null) continue;
    const rest = takeBytes(each, [...path, key], taken);
    if (rest === each) continue;
    copy ??= Array.isArray(value) ? [...(value as unknown[])] : { ...value };
    (copy as Record<string, unknown>)[key] = rest;
  }
  return copy ?? value;
}

function bytesOf(value: ArrayBuffer | ArrayBufferView): Uint8Array {
  if (value instanceof ArrayBuffer) return new Uint8Array(value);
  return new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
}
