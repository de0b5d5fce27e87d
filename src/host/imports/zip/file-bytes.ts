import { read } from 'node:fs';
import { promisify } from 'node:util';

/** How far ahead of what is consumed anybody may look into a file's bytes. */
export const READ_BYTES = 1024 * 1024;
const readFrom = promisify(read);

/**
 * The bytes of an open file in order, from `start` on. Fresh memory costs more than reading into it, so two buffers take
 * turns: a piece holds until the one after the next is asked for. Whoever leaves early ends this with `return`; then the
 * file isn't in use any more.
 */
export async function* fileBytes(fd: number, start = 0, length = Infinity): AsyncGenerator<Buffer, void> {
  const size = Math.min(length, READ_BYTES);
  const buffers = [Buffer.allocUnsafe(size), Buffer.allocUnsafe(length > size ? size : 0)] as const;
  for (let turn = 0, done = 0; done < length; turn++) {
    const piece = await fill(fd, buffers[turn % 2]!.subarray(0, length - done), start + done);
    if (piece.length === 0) return;
    done += piece.length;
    yield piece;
  }
}

/** Full but at the file's end: some file systems hand out less at a time. */
async function fill(fd: number, buffer: Buffer, position: number): Promise<Buffer> {
  let filled = 0;
  while (filled < buffer.length) {
    const { bytesRead } = await readFrom(fd, buffer, filled, buffer.length - filled, position + filled);
    if (bytesRead === 0) break;
    filled += bytesRead;
  }
  return buffer.subarray(0, filled);
}
