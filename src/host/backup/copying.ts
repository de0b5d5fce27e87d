// Copies of single files that can be trusted: piece by piece, with a digest to compare what the drive gives back.

import { createHash } from 'node:crypto';
import { open, rm } from 'node:fs/promises';

export interface Copied {
  bytes: number;
  /** SHA-256 in lower-case hex. */
  digest: string;
}

const PIECE = 2 ** 20;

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

/** Never writes over anything, and leaves no half of a file behind. Throws a `CopyFailure`. */
export async function copyWhole(from: string, to: string): Promise<Copied> {
  const source = await at('from', open(from, 'r'));
  try {
    const target = await at('to', open(to, 'wx'));
    const hash = createHash('sha256');
    let bytes = 0;
    try {
      const buffer = Buffer.allocUnsafe(PIECE);
      for (;;) {
        const { bytesRead } = await at('from', source.read(buffer, 0, PIECE, null));
        if (!bytesRead) break;
        const piece = buffer.subarray(0, bytesRead);
        hash.update(piece);
        await at('to', target.writeFile(piece));
        bytes += bytesRead;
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

/** The SHA-256 of a file's content. `flush` first makes sure that the drive itself has it. */
export async function hashFile(path: string, flush = false): Promise<string> {
  const file = await open(path, flush ? 'r+' : 'r');
  try {
    if (flush) await file.datasync().catch(ignoreUnable);
    const hash = createHash('sha256');
    const buffer = Buffer.allocUnsafe(PIECE);
    for (;;) {
      const { bytesRead } = await file.read(buffer, 0, PIECE, null);
      if (!bytesRead) return hash.digest('hex');
      hash.update(buffer.subarray(0, bytesRead));
    }
  } finally {
    await file.close();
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
function ignoreUnable(error: NodeJS.ErrnoException): void {
  if (['EIO', 'ENXIO', 'ENODEV', 'ENOSPC', 'EDQUOT'].includes(error.code ?? '')) throw error;
}
