// Where the sign-in of a run is kept: in a folder of its own that goes with the run, or in memory.

import { randomBytes } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';

const RUN_ID = 'sr-[a-z0-9]{1,16}-[a-f0-9]{8}';
const RUN_ID_RE = new RegExp(`^${RUN_ID}$`);
/** The name of a folder that holds the sign-in of a run. */
export const PARTITION_DIR_RE = new RegExp(`^snap-${RUN_ID}$`);

const ON_DISK = 'persist:';

/** The name of a run's storage on the disk; null for what is no run's id, and could lead anywhere. */
export function partitionFor(runId: string): string | null {
  return RUN_ID_RE.test(runId) ? `${ON_DISK}snap-${runId}` : null;
}

export function partitionInMemory(): string {
  return `snap-${randomBytes(8).toString('hex')}`;
}

/** Null for a storage in memory. */
export function folderOf(partitionsDir: string, partition: string): string | null {
  const name = partition.startsWith(ON_DISK) ? partition.slice(ON_DISK.length) : '';
  return PARTITION_DIR_RE.test(name) ? join(partitionsDir, name) : null;
}

/** False when there is no folder to remove. */
export async function deleteSignIn(
  partitionsDir: string,
  partition: string,
  log: (line: string) => void,
): Promise<boolean> {
  const folder = folderOf(partitionsDir, partition);
  if (!folder) return false;
  try {
    // A browser that has just ended may still write its last.
    await rm(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
  } catch (error) {
    log(`snap-window: could not remove the sign-in folder: ${(error as NodeJS.ErrnoException).code}`);
  }
  return true;
}
