// How much room a run may count on. A smaller disk can be pretended, to try a run as it goes on a computer that is full.

import { statfsSync } from 'node:fs';
import type { Host } from '../../core/host';
import { aboveZero, type Env, envNumber } from './environment';
import type { LiveState } from './live-state';

export type FreeSpace = ReturnType<typeof createFreeSpace>;

export function createFreeSpace(
  { dataDir }: Pick<Host, 'dataDir'>,
  { _srBufs }: Pick<LiveState, '_srBufs'>,
  env: Env = process.env,
  realFree: () => number | null = () => freeBytesOf(dataDir),
) {
  /** Null when no smaller disk is pretended. */
  function _srSimTotal(): number | null {
    return Math.floor(envNumber(env, 'SIM_FREE_TOTAL', 0, aboveZero)) || null;
  }

  /** What all runs hold on the disk. */
  function _srOwnedOnDisk(): number {
    return [..._srBufs.values()].reduce((sum, { bytes, tail, ov }) => sum + bytes + tail + ov, 0);
  }

  return {
    _srRealFree: realFree,
    _srSimTotal,
    _srOwnedOnDisk,
    /** The room that every rule goes by; null when nobody can tell, which stops nothing. */
    _srFreeBytes: (): number | null => {
      const free = realFree();
      const total = _srSimTotal();
      if (total === null) return free;
      return Math.min(free ?? Infinity, Math.max(0, total - _srOwnedOnDisk()));
    },
  };
}

function freeBytesOf(folder: string): number | null {
  try {
    const { bavail, bsize } = statfsSync(folder);
    return bavail * bsize;
  } catch {
    return null;
  }
}
