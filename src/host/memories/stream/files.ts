// What a pass does with its files: right away, since the threads that would do it in the background are busy with pictures
// for most of a run.

import { lstatSync, type Stats, writeSync } from 'node:fs';

export interface FoundFile extends Pick<Stats, 'size' | 'mtimeMs' | 'ino'> {
  path: string;
  name: string;
}

export function foundFile(path: string, name: string, { size, mtimeMs, ino }: Stats): FoundFile {
  return { path, name, size, mtimeMs, ino };
}

/** Of the entry itself, not of what it may lead to. */
export function statusOf(path: string): Stats | null {
  try {
    return lstatSync(path);
  } catch {
    return null;
  }
}

export function writeWhole(file: number, bytes: Uint8Array): void {
  for (let at = 0; at < bytes.length;) at += writeSync(file, bytes, at);
}

export function codeOf(error: unknown): string {
  return (error as NodeJS.ErrnoException | null)?.code ?? 'error';
}
