import { createInflateRaw, inflateRawSync } from 'node:zlib';
import type { ByteSource } from './byte-source';
import { STEP_BYTES } from './byte-source';
import { READ_BYTES } from './file-bytes';

/** Up to here the way to another thread and back takes longer than the work. */
const AT_ONCE = READ_BYTES;
/** For the same reason long entries go there in large pieces. */
const FEED_BYTES = 512 * 1024;
/** Unpacked bytes that may wait for the consumer. */
const QUEUE_FULL = 1024 * 1024;
const QUEUE_LOW = 512 * 1024;

/**
 * Unpacks `size` bytes of a source or, when nobody wrote down how many there are, all up to the end of the packed stream.
 */
export async function* inflate(
  source: ByteSource,
  size: number | null,
  unpackedSize: number | null,
): AsyncGenerator<Buffer, void> {
  if (size === 0) return;
  if (size !== null && unpackedSize !== null && Math.max(size, unpackedSize) <= AT_ONCE) {
    const packed = await source.peek(size);
    const whole = packed.length === size ? inflateAtOnce(packed, unpackedSize) : null;
    if (whole) {
      source.consume(size);
      yield whole;
      return;
    }
  }
  yield* inflateInSteps(source, size);
}

/** Null when anything is wrong: the steps then tell how far the bytes are good. */
function inflateAtOnce(packed: Buffer, size: number): Buffer | null {
  try {
    return inflateRawSync(packed, { chunkSize: Math.max(size, 64), maxOutputLength: Math.max(size, 1) });
  } catch {
    return null;
  }
}

/** A task of its own feeds the decompressor while the consumer takes the output. */
async function* inflateInSteps(source: ByteSource, size: number | null): AsyncGenerator<Buffer, void> {
  const feedBytes = size === null ? STEP_BYTES : FEED_BYTES;
  const inflater = createInflateRaw({ chunkSize: feedBytes + STEP_BYTES });
  const queue: Buffer[] = [];
  let queued = 0;
  let isEnded = false;
  let isStopped = false;
  let failure: unknown = null;
  let wakeConsumer = () => {};
  let wakeFeeder = () => {};

  function fail(error: unknown): void {
    failure ??= error;
    wakeConsumer();
  }

  inflater.on('data', (chunk: Buffer) => {
    queue.push(chunk);
    queued += chunk.length;
    if (queued >= QUEUE_FULL) inflater.pause();
    wakeConsumer();
  });
  inflater.on('end', () => {
    isEnded = true;
    wakeFeeder();
    wakeConsumer();
  });
  inflater.on('error', fail);
  inflater.on('close', () => wakeFeeder());

  async function feed(): Promise<void> {
    for (let left = size ?? Infinity; left > 0 && !isEnded && !isStopped;) {
      const piece = await source.some(Math.min(left, feedBytes));
      if (isStopped) return;
      const before = inflater.bytesWritten;
      // When the packed stream ends inside the piece, nothing but the end of the output tells.
      await new Promise<void>((resolve) => {
        wakeFeeder = resolve;
        inflater.write(piece, () => resolve());
      });
      const used = size === null ? inflater.bytesWritten - before : piece.length;
      source.consume(used);
      left -= used;
      if (used < piece.length) break;
    }
    inflater.end();
  }

  const start = source.pos;
  source.feeding = feed().catch(fail);
  try {
    for (;;) {
      const chunk = queue.shift();
      if (chunk) {
        queued -= chunk.length;
        if (queued < QUEUE_LOW) inflater.resume();
        yield chunk;
      } else if (failure) throw failure;
      else if (isEnded) break;
      else await new Promise<void>((resolve) => (wakeConsumer = resolve));
    }
    await source.feeding;
    // What a known size counts behind the end of the packed stream.
    if (size !== null) await source.skip(start + size - source.pos);
  } finally {
    isStopped = true;
    inflater.destroy();
  }
}
