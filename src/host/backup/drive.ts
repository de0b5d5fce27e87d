// What a backup asks of the drive that it is written to.

import { link, mkdir, utimes } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { BackupProgress } from '../../shared/bridge/backup';
import { copyWhole, type Copied } from '../core/copying';
import { codeOf } from './preflight';

/** How it copies and links. */
export interface Drive {
  copy: (from: string, to: string) => Promise<Copied>;
  link: (from: string, to: string) => Promise<void>;
}

export const anyDrive: Drive = { copy: copyWhole, link };

export type Tell = (progress: BackupProgress) => void;

const PROGRESS_MS = 250;

/** A word with the first file, and then now and then: a large archive would flood the page. */
export function nowAndThen(tell: Tell): Tell {
  let told = 0;
  return (progress) => {
    if (Date.now() - told <= PROGRESS_MS) return;
    told = Date.now();
    tell(progress);
  };
}

/** Makes folders one by one: where a drive has gone, none of its path may come to stand on another disk. */
export function folderMaker(root: string): (rel: string) => Promise<void> {
  const made = new Set(['.']);
  return async function make(rel) {
    if (made.has(rel)) return;
    await make(dirname(rel));
    await mkdir(join(root, rel)).catch((error: unknown) => {
      if (codeOf(error) !== 'EEXIST') throw error;
    });
    made.add(rel);
  };
}

/** As a date: a plain number before 1970 would be taken for now. Not every drive keeps times. */
export async function setTime(path: string, ms: number): Promise<void> {
  const time = new Date(ms);
  await utimes(path, time, time).catch(() => undefined);
}
