// Finds what is already there, so that bytes that arrive again aren't kept twice.

import { lstatSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { hashFile } from '../core/copying';

/**
 * A file named `name`, perhaps with a number after it, that holds exactly these bytes, in any year of the photo or the
 * video folder. Empty when there is none.
 */
export function _drainTwin(rootDir: string, name: string, bytes: Uint8Array): string {
  // Cut as the name of every stored photo is.
  return findTwin(rootDir, name.replace(/[^A-Za-z0-9_-]/g, '_').slice(0, 60), bytes);
}

export function findTwin(rootDir: string, stem: string, bytes: Uint8Array): string {
  const folders = list(rootDir).filter((name) => !name.startsWith('.'));
  for (const folder of folders.map((name) => join(rootDir, name))) {
    const named = list(folder).filter((file) => file.startsWith(stem));
    for (const file of named) {
      const path = join(folder, file);
      if (/^(-\d+)?\.[A-Za-z0-9]+$/.test(file.slice(stem.length)) && holds(path, bytes)) return path;
    }
  }
  return '';
}

/** In lower-case hex; null when the file can't be read. */
export function _sha256File(path: string): Promise<string | null> {
  return hashFile(path).catch(() => null);
}

function list(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

export function holds(path: string, bytes: Uint8Array): boolean {
  try {
    const file = lstatSync(path);
    return file.isFile() && file.size === bytes.length && readFileSync(path).equals(bytes);
  } catch {
    return false;
  }
}
