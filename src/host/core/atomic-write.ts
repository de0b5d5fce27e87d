import { closeSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { ignoreUnable } from './copying';
import { quietly } from './quietly';

/** A file on its way to its place. What is there already stays until `commit`. */
export interface WholeWrite {
  add(piece: string | Uint8Array): void;
  /** Puts all of it in place. Throws when that fails, and nothing is left of it then. */
  commit(): void;
  /** Gives it up. */
  drop(): void;
}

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
  const write = beginWrite(file, mode);
  const pieces = typeof data === 'string' || data instanceof Uint8Array ? [data] : data;
  try {
    for (const piece of pieces) write.add(piece);
  } catch (error) {
    write.drop();
    throw error;
  }
  write.commit();
}

/** The same for what comes piece by piece over some time. Only one write of a file may be under way. */
export function beginWrite(file: string, mode?: number): WholeWrite {
  const twin = `${file}.tmp-${process.pid}`;
  // In a folder that others write into, somebody may have laid a link there to any file of this user's.
  quietly(() => rmSync(twin, { force: true }));
  let open: number | null = openSync(twin, 'wx', mode);

  function drop(): void {
    if (open !== null) quietly(() => closeSync(open!));
    open = null;
    quietly(() => rmSync(twin, { force: true }));
  }

  return {
    add: (piece) => writeFileSync(open!, piece),
    commit() {
      try {
        flush(open!);
        closeSync(open!);
        open = null;
        renameSync(twin, file);
      } catch (error) {
        drop();
        throw error;
      }
    },
    drop,
  };
}

/** Some file systems can't flush; the rename still keeps the file whole through a crash of the app. */
function flush(file: number): void {
  try {
    fsyncSync(file);
  } catch (error) {
    // A network drive or a quota may say only now that there is no room: the old file must stay.
    ignoreUnable(error as NodeJS.ErrnoException);
  }
}
