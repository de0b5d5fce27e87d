// From where a part that was cut off would be read on: the raw bytes that came last are kept in a file, its tail.

import { statSync } from 'node:fs';
import { join } from 'node:path';
import type { Engine } from './engine';
import type { SnapRun, StreamPart } from './records';

export interface TailOnDisk {
  path: string;
  /** Where in the part the tail begins and ends. */
  from: number;
  len: number;
  end: number;
  /** The size of the whole part, where it's known. */
  tot: number | null;
}

/** A part's tail as it lies on the disk; null when there is none to go on from. */
export function _srTailInfo(
  { _srTailDir }: Pick<Engine, '_srTailDir'>,
  { runId }: SnapRun,
  { tail }: StreamPart,
): TailOnDisk | null {
  if (!tail || !/^[\w.-]+$/.test(tail.f) || !isOffset(tail.from)) return null;
  const path = join(_srTailDir(runId), tail.f);
  try {
    const found = statSync(path);
    if (!found.isFile()) return null;
    const { from, tot } = tail;
    return { path, from, len: found.size, end: from + found.size, tot: tot && tot > 0 ? tot : null };
  } catch {
    return null;
  }
}

function isOffset(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}
