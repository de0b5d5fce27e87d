// The three places beside each other: the family's data, what is being brought in, and what stood here before. They change
// places by their names alone, in the last moment before the app starts anew; nothing of them is ever deleted for another.

import { existsSync, mkdirSync, readdirSync, renameSync, rmdirSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { SetAside } from '../../shared/bridge/backup';
import type { Host } from '../core/host';
import { quietly } from '../core/quietly';
import { keepFamilies } from '../sync/change-family';

/** What a restore copies, until it is whole. */
export function incomingOf(dataDir: string): string {
  return `${dataDir}.restoring`;
}

/** Removes what was copied of a backup and never took the data folder's place. */
export function clearIncoming(dataDir: string): Promise<void> {
  return rm(incomingOf(dataDir), { recursive: true, force: true });
}

/** What restores have set aside, the latest first. */
export function setAsideOf(dataDir: string): Omit<SetAside, 'families'>[] {
  const start = basename(asideOf(dataDir, ''));
  const names = existsSync(dirname(dataDir)) ? readdirSync(dirname(dataDir)) : [];
  return names
    .filter((name) => name.startsWith(start))
    .map((name) => ({ at: Number(name.slice(start.length)), path: join(dirname(dataDir), name) }))
    .filter(({ at }) => at > 0)
    .sort((a, b) => b.at - a.at);
}

/**
 * Puts a folder in the place of the family's data, which is set aside. Throws when it can't, with everything as it was.
 */
export function takePlace({ dataDir, now, log }: Pick<Host, 'dataDir' | 'now' | 'log'>, from: string): void {
  const [last] = setAsideOf(dataDir);
  const aside = asideOf(dataDir, Math.max(now(), (last?.at ?? 0) + 1));
  const hadData = existsSync(dataDir);
  // Cut off in between, this tells the next start to put the data back.
  mkdirSync(incomingOf(dataDir), { recursive: true });
  if (hadData) renameSync(dataDir, aside);
  try {
    renameSync(from, dataDir);
  } catch (error) {
    if (hadData) renameSync(aside, dataDir);
    throw error;
  } finally {
    // One that holds a backup stays, to be cleared at the next start.
    quietly(() => rmdirSync(incomingOf(dataDir)));
  }
  try {
    if (hadData) keepFamilies(aside, dataDir);
  } catch (error) {
    // They lie where they were, in what is set aside.
    log('restore', error);
  }
}

/**
 * Ends a change of places that was cut off between its two renames, when there is no data folder: the family's data is put
 * back. To be called before anything makes that folder anew. Throws when the disk refuses.
 */
export function putBackAfterCut(dataDir: string): void {
  if (existsSync(dataDir) || !existsSync(incomingOf(dataDir))) return;
  const [last] = setAsideOf(dataDir);
  if (last) renameSync(last.path, dataDir);
}

function asideOf(dataDir: string, at: number | ''): string {
  return `${dataDir}.pre-restore-${at}`;
}
