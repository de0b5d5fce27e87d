// The files that hold this computer's secrets: readable for their owner only, and moved to another name, never overwritten,
// when they can't be read. Nothing guards them against a second copy of the app, because the shell lets only one run.

import { chmodSync, existsSync, readFileSync, renameSync } from 'node:fs';
import { basename } from 'node:path';
import { _atomicWriteSync } from './atomic-write';
import type { Host } from './host';

export function _writePrivate(file: string, data: string | Uint8Array): void {
  _atomicWriteSync(file, data, 0o600);
  _chmod600(file);
}

export function _chmod600(file: string): void {
  try {
    chmodSync(file, 0o600);
  } catch {
    // Some drives know no modes.
  }
}

/** The text of a file; null when there is none. Throws when it is there and the disk doesn't give it. */
export function readText(file: string): string | null {
  try {
    return readFileSync(file, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw error;
  }
}

export interface SetAside extends Pick<Host, 'log' | 'now'> {
  /** Hears `pairing`: without the file this computer is no longer in its family's account. */
  tellDamaged?: (key: string) => void;
}

/** Sets a file aside. Throws when it can't be moved; nothing may then be written in its place. */
export function _quarantine(file: string, why: string, { log, now, tellDamaged }: SetAside): void {
  const moved = asideName(file, now());
  renameSync(file, moved);
  log(
    'vault',
    `${basename(file)} could not be read (${why}). Moved to ${basename(moved)} — this machine is now unpaired and must be paired again. Nothing was deleted.`,
  );
  tellDamaged?.('pairing');
}

/** A free name beside the file: two moves within one millisecond must not end on each other. */
export function asideName(file: string, at: number): string {
  while (existsSync(`${file}.unreadable-${at}`)) at++;
  return `${file}.unreadable-${at}`;
}

export function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}
