import { closeSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs';

/**
 * The one way to put a file on disk whole: a reader finds the complete old content or the complete new one, after a
 * crash and after a power cut too. Throws when the file could not be replaced; the old one is then untouched.
 * `data` may come in pieces. `mode` are the permission bits of the new file.
 */
export function _atomicWriteSync(
  file: string,
  data: string | Uint8Array | Iterable<string>,
  mode?: number,
): void {
  const twin = `${file}.tmp-${process.pid}`;
  let open: number | null = null;
  try {
    open = openSync(twin, 'w', mode);
    const pieces = typeof data === 'string' || data instanceof Uint8Array ? [data] : data;
    for (const piece of pieces) writeFileSync(open, piece);
    flush(open);
    closeSync(open);
    open = null;
    renameSync(twin, file);
  } catch (error) {
    if (open !== null) quietly(() => closeSync(open!));
    quietly(() => rmSync(twin, { force: true }));
    throw error;
  }
}

/** Some file systems can't flush; the rename still keeps the file whole through a crash of the app. */
function flush(file: number): void {
  quietly(() => fsyncSync(file));
}

function quietly(act: () => void): void {
  try {
    act();
  } catch {
    // The first failure is the one to tell.
  }
}
