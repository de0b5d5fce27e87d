// One memory while it goes up, and what may end its way early.

import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Claim } from './claims';
import { whyPartFails } from './item-source';
import type { ItemUpload, Passing, Stopped } from '../tools/pass-tools';
import type { SnapItem, SnapRun } from '../tools/records';

export interface ItemCall {
  passing: Passing;
  run: SnapRun;
  item: SnapItem;
  upload: ItemUpload;
  claims: Claim[];
  /** Files of its own, which go with it. */
  made: string[];
}

/** A place in the run's folder for a file that this memory needs while it goes up. */
export function workFile({ passing, run, item, made }: ItemCall, ending: string): string {
  const folder = passing.workDir(run.runId);
  mkdirSync(folder, { recursive: true });
  const file = join(folder, item.i + ending);
  made.push(file);
  return file;
}

/** One file may be gone or lie on a bad spot. When its whole part is away, every memory in it waits for that. */
export function hold({ passing, run, item }: ItemCall, reason: string): Stopped | null {
  const isOfFile = reason === 'source-missing' || reason === 'part-unreadable';
  const away = isOfFile && whyPartFails(run.parts[item.pt]!);
  if (away) return { stop: 'interrupted', error: `a part can't be read: ${away}` };
  passing._srHold(run, item.i, reason);
  return null;
}
