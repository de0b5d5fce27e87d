// Copies of single files that can be trusted: piece by piece, with a digest to compare what the drive gives back.

import { createHash } from 'node:crypto';
import { open, rm, type FileHandle } from 'node:fs/promises';

export interface Copied {
  bytes: number;
  /** SHA-256 in lower-case hex. */
  digest: string;
}

const PIECE = 2 ** 20;
const LARGE = 8 * 2 ** 20;
const AT_ONCE = 8;
/** Systems write what they hold in memory within half a minute; what was copied since then is flushed by hand. */
export const SURELY_WRITTEN_MS = 60_000;

/** A copy that failed, and at which end: an unreadable photo is another matter than a drive that has gone. */
export class CopyFailure extends Error {
  readonly code: string;
  constructor(
    readonly end: 'from' | 'to',
    cause: unknown,
  ) {
    super((cause as Error).message, { cause });
    this.code = (cause as NodeJS.ErrnoException).code ?? '';
  }
}

/** Small files wait for the drive most of the time, so several go at once; a film has it for itself. */
export function* batches<File extends { size: number }>(files: Iterable<File>): Generator<File[]> {
  let batch: File[] = [];
  for (const file of files) {
    const isLarge = file.size > LARGE;
    if (batch.length && (isLarge || batch.length === AT_ONCE)) {
      yield batch;
      batch = [];
    }
    if (isLarge) yield [file];
    else batch.push(file);
  }
  if (batch.length) yield batch;
}

/** Never writes over anything, and leaves no half of a file behind. Throws a `CopyFailure`. */
export async function copyWhole(from: string, to: string): Promise<Copied> {
  const source = await at('from', open(from, 'r'));
  try {
    const target = await at('to', open(to, 'wx'));
    const hash = createHash('sha256');
    let bytes = 0;
    try {
      for await (const piece of piecesOf(source)) {
        hash.update(piece);
        await at('to', target.writeFile(piece));
        bytes += piece.length;
      }
      await at('to', target.close());
    } catch (error) {
      await target.close().catch(() => undefined);
      await rm(to, { force: true }).catch(() => undefined);
      throw error;
    }
    return { bytes, digest: hash.digest('hex') };
  } finally {
    await source.close().catch(() => undefined);
  }
}

/** Makes sure that the drive itself has a file. */
export async function flushFile(path: string): Promise<void> {
  const file = await open(path, 'r+');
  try {
    await file.datasync().catch(ignoreUnable);
  } finally {
    await file.close();
  }
}

/** The SHA-256 of a file's content. `flush` first makes sure that the drive itself has it. */
export async function hashFile(path: string, flush = false): Promise<string> {
  const file = await open(path, flush ? 'r+' : 'r');
  try {
    if (flush) await file.datasync().catch(ignoreUnable);
    const hash = createHash('sha256');
    for await (const piece of piecesOf(file)) hash.update(piece);
    return hash.digest('hex');
  } finally {
    await file.close();
  }
}

/** Memory that is taken and dropped a hundred thousand times costs more than the files that it held. */
const idle: Buffer[] = [];

/** Each piece holds until the next is asked for. */
async function* piecesOf(file: FileHandle): AsyncGenerator<Uint8Array> {
  const buffer = idle.pop() ?? Buffer.allocUnsafeSlow(PIECE);
  try {
    for (;;) {
      const { bytesRead } = await at('from', file.read(buffer, 0, buffer.length, null));
      if (!bytesRead) return;
      yield buffer.subarray(0, bytesRead);
    }
  } finally {
    if (idle.length < AT_ONCE) idle.push(buffer);
  }
}

async function at<T>(end: 'from' | 'to', step: Promise<T>): Promise<T> {
  try {
    return await step;
  } catch (error) {
    throw new CopyFailure(end, error);
  }
}

/** Some drives can't flush. One that fails at it has lost the file. */
export function ignoreUnable(error: NodeJS.ErrnoException): void {
  if (['EIO', 'ENXIO', 'ENODEV', 'ENOSPC', 'EDQUOT'].includes(error.code ?? '')) throw error;
}
