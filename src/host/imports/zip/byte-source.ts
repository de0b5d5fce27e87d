import { ZipError } from './format';

/** The largest step in which bytes are handed on as they are. */
export const STEP_BYTES = 64 * 1024;

/**
 * Bytes of a stream in order, looked at before they're consumed. The stream is asked for more only when what is there
 * doesn't do, so whoever waits holds it back. It's never closed here: it belongs to the caller.
 */
export class ByteSource {
  /** Bytes consumed so far. */
  pos = 0;
  /** Ends when nobody takes bytes from here in the background any more. */
  feeding: Promise<unknown> = Promise.resolve();
  /** What has arrived and isn't consumed, as it came. */
  readonly #pending: Buffer[] = [];
  #length = 0;
  #isOver = false;
  readonly #stream: AsyncIterator<Uint8Array>;

  constructor(stream: AsyncIterable<Uint8Array>) {
    this.#stream = stream[Symbol.asyncIterator]();
  }

  /** The next `count` bytes, fewer only at the stream's end. */
  async peek(count: number): Promise<Buffer> {
    while (this.#length < count && !this.#isOver) {
      const { done, value } = await this.#stream.next();
      if (done) this.#isOver = true;
      else if (value.length > 0) {
        this.#pending.push(asBuffer(value));
        this.#length += value.length;
      }
    }
    const wanted = Math.min(count, this.#length);
    const [first] = this.#pending;
    return first && first.length >= wanted ? first.subarray(0, wanted) : Buffer.concat(this.#pending, wanted);
  }

  /** Whatever is there: at least `min` bytes, at most `max`. */
  async some(max: number, min = 1): Promise<Buffer> {
    const { length } = await this.peek(min);
    if (length < min) throw cutOff();
    const first = this.#pending[0]!;
    return first.length >= min ? first.subarray(0, max) : this.peek(Math.min(max, this.#length));
  }

  async read(count: number): Promise<Buffer> {
    const bytes = await this.peek(count);
    if (bytes.length < count) throw cutOff();
    this.consume(count);
    return bytes;
  }

  async *take(count: number): AsyncGenerator<Buffer, void> {
    for (let left = count; left > 0;) {
      const chunk = await this.some(Math.min(left, STEP_BYTES));
      this.consume(chunk.length);
      left -= chunk.length;
      yield chunk;
    }
  }

  async skip(count: number): Promise<void> {
    for await (const _ of this.take(count));
  }

  consume(count: number): void {
    this.pos += count;
    this.#length -= count;
    for (let left = count; left > 0;) {
      const first = this.#pending[0]!;
      if (first.length > left) this.#pending[0] = first.subarray(left);
      else this.#pending.shift();
      left -= first.length;
    }
  }
}

function asBuffer(bytes: Uint8Array): Buffer {
  return Buffer.isBuffer(bytes) ? bytes : Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
}

function cutOff(): ZipError {
  return new ZipError('TRUNCATED', 'the part ended in the middle of an entry');
}
