// How much room a disk has, and the one question that everything asks which the app does by itself.

import { rm, statfs, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

/** The next photos need room, and so does each record, which is written anew before the old one goes. */
const FOR_THE_FAMILY = 200_000_000;

/** Null when the system can't tell: then nothing speaks against trying. */
export async function freeBytes(dir: string): Promise<number | null> {
  try {
    const { blocks, bavail, bsize } = await statfs(dir);
    return blocks ? bavail * bsize : null;
  } catch {
    return null;
  }
}

/** Whether so much may come into a folder that nobody asked for: it never takes the room that the family needs. */
export async function hasRoomFor(dir: string, bytes = 0): Promise<boolean> {
  return ((await freeBytes(dir)) ?? Infinity) >= bytes + FOR_THE_FAMILY;
}

/** Larger than most records, so that a disk which takes it takes what a parent writes next. */
const TRIAL = 256 * 1024;

/** What a parent should know of the disk before trusting it with anything; null while all is well. */
export async function diskTrouble(dataDir: string): Promise<string | null> {
  const trial = join(dataDir, `room.tmp-${process.pid}`);
  try {
    await writeFile(trial, Buffer.alloc(TRIAL));
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException;
    const why = ['ENOSPC', 'EDQUOT'].includes(code)
      ? 'This computer’s disk is full. Delete something large, or empty the bin.'
      : 'This computer doesn’t let Kinhaven write to the folder of your family’s records. Restart it, or ask whoever looks after it.';
    return `${why} Until then you can look at everything, but what you add or change is lost when Kinhaven closes.`;
  } finally {
    await rm(trial, { force: true }).catch(() => undefined);
  }
  return (await hasRoomFor(dataDir))
    ? null
    : 'This computer’s disk is almost full. Photos from your phones and updates wait until there is more room: delete something large, or empty the bin.';
}
