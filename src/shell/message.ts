// How plain data crosses between page and host: the length of a JSON text, the text, then the byte arrays that were
// in it, untouched. Both sides of the window's bridge use it.

/** Where each byte array belongs in the value, and its length. */
type Places = [path: string[], length: number][];

/** Lists of numbers other than bytes (sound samples) cross too, and arrive as their bytes. */
export function packMessage(value: unknown): Uint8Array {
  const taken: Taken[] = [];
  const rest = takeBytes(value, [], taken);
  const places: Places = taken.map(({ path, bytes }) => [path, bytes.length]);
  const text = new TextEncoder().encode(JSON.stringify([places, rest]));
  return frame(
    [text],
    taken.map(({ bytes }) => bytes),
  );
}

/**
 * A list whose last entry is already JSON text, which crosses unread. The other side finds out whether it can be read;
 * `unpackMessage` fails when it can't.
 */
export function packWritten(before: readonly unknown[], json: Uint8Array): Uint8Array {
  const encoder = new TextEncoder();
  return frame(
    [encoder.encode(`[[],${JSON.stringify(before).slice(0, -1)},`), json, encoder.encode(']]')],
    [],
  );
}

export function unpackMessage(packed: Uint8Array): unknown {
  const length = new DataView(packed.buffer, packed.byteOffset).getUint32(0);
  const message = JSON.parse(new TextDecoder().decode(packed.subarray(4, 4 + length))) as [Places, unknown];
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

function frame(text: readonly Uint8Array[], bytes: readonly Uint8Array[]): Uint8Array {
  const sizeOf = (parts: readonly Uint8Array[]) => parts.reduce((sum, { length }) => sum + length, 0);
  const packed = new Uint8Array(4 + sizeOf(text) + sizeOf(bytes));
  new DataView(packed.buffer).setUint32(0, sizeOf(text));
  let at = 4;
  for (const part of [...text, ...bytes]) {
    packed.set(part, at);
    at += part.length;
  }
  return packed;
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
