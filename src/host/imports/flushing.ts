// A file that was just written is for a while in the system's memory alone. A parent is told that it's safe when the disk
// has it, and a power cut can't take it any more.

import { flushFile } from '../core/copying';
import { codeOf } from '../backup/preflight';
import { isDiskFailure } from './disk-failure';

/** Disks write many files in the time of one. */
const AT_ONCE = 32;

/** Answers the files that the disk lost, with the code of the failure. */
export async function flushAll(paths: readonly string[]): Promise<Map<string, string>> {
  const lost = new Map<string, string>();
  const waiting = paths.values();

  async function flushNext(): Promise<void> {
    for (const path of waiting)
      await flushFile(path).catch((error: unknown) => {
        // Others only say that this file may not be opened for it.
        if (isDiskFailure(codeOf(error))) lost.set(path, codeOf(error));
      });
  }

  await Promise.all(Array.from({ length: AT_ONCE }, flushNext));
  return lost;
}
