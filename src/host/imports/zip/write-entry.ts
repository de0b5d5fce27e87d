import { closeSync, openSync, rmSync, writeFile, writeFileSync } from 'node:fs';
import { promisify } from 'node:util';

/** A write that takes longer than this holds up the app. */
const SLOW_MS = 10;
const write = promisify(writeFile);

/**
 * Answers a function that writes an entry's bytes to a file as they come. Whatever fails, no half-written file stays.
 * Mostly the system's cache takes a piece sooner than another thread would wake up; a disk that can't keep up is waited
 * for in the background.
 */
export function createEntryWriter(): (path: string, chunks: AsyncIterable<Buffer>) => Promise<void> {
  let isSlow = false;

  async function writeChunks(file: number, chunks: AsyncIterable<Buffer>): Promise<void> {
    for await (const chunk of chunks) {
      const start = performance.now();
      if (isSlow) await write(file, chunk);
      else writeFileSync(file, chunk);
      isSlow = performance.now() - start > SLOW_MS;
    }
  }

  return async function writeEntry(path, chunks) {
    const file = openSync(path, 'w');
    try {
      try {
        await writeChunks(file, chunks);
      } finally {
        closeSync(file);
      }
    } catch (error) {
      discard(path);
      throw error;
    }
  };
}

/** Removes what an error left; the error is the one to tell. */
export function discard(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch {
    // Some program may hold it open.
  }
}
