// The way back. The backup is first copied whole beside the family's data; only then do the two change places, in the
// last moment before the app starts anew, so that neither a drive that fails nor a save of the running app can mix them.
// What was here before stays under another name.

import { existsSync, readdirSync, renameSync } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { RestoreResult } from '../../shared/bridge/backup';
import { fmtBytes } from '../../shared/bytes';
import type { Host } from '../core/host';
import { MIRROR } from './bundle-parts';
import { batches, CopyFailure, copyWhole, flushFile, SURELY_WRITTEN_MS } from '../core/copying';
import { isCredentialFile } from './credentials';
import { setTime } from './drive';
import { bytesOf, checkRoom, codeOf, freeBytes, isWithin, walkDir, type UnreadableRow } from './preflight';
import { rewritePaths } from './restored-paths';
import { compareAccounts, settleIn, type Credentials } from './this-computer';
import { whyUnfinished } from './unfinished';

export interface Restored {
  answer: RestoreResult;
  /** Puts the backup in the place of the data folder; throws when it can't, with everything as it was. */
  swap?: () => void;
}

type RestoreHost = Pick<Host, 'dataDir' | 'settings' | 'now'>;

const NO_BACKUP =
  'That folder doesn’t look like a Kinhaven backup — there’s no kinhaven-data folder inside it. Choose the folder called “Kinhaven Backup …”, not a folder within it.';
const UNTOUCHED = 'Nothing was changed: what was on this computer is exactly as it was.';
/** The drive went away, or the room here ran out. */
const STOPS = new Set(['EIO', 'ENXIO', 'ENODEV', 'ENOSPC', 'EDQUOT', 'ENOENT']);

export async function prepareRestore(
  picked: string,
  { acceptIncomplete = false }: { acceptIncomplete?: boolean },
  host: RestoreHost,
  disk = { copy: copyWhole, free: freeBytes },
): Promise<Restored> {
  const { dataDir, settings } = host;
  const refuse = (error: string): Restored => ({ answer: { ok: false, error } });
  const inner = join(picked, MIRROR);
  const isBundle = existsSync(inner);
  const source = isBundle ? inner : picked;
  if ((!isBundle && basename(picked) !== MIRROR) || !hasContent(source)) return refuse(NO_BACKUP);
  if (isWithin(dataDir, source) || isWithin(source, dataDir))
    return refuse('That is the archive which Kinhaven is using right now. Choose a backup of it.');

  const unreadable: UnreadableRow[] = [];
  const found = await walkDir(source, [], source, unreadable);
  const unfinished = acceptIncomplete ? null : whyUnfinished(picked, isBundle, found);
  if (unfinished) return { answer: { ok: false, needsConfirm: 'incomplete', error: unfinished } };
  // No backup holds keys. Some that are there would lead this family's data into the account of whoever put them there.
  const rows = found.filter(
    ({ rel }) => !basename(rel).startsWith('._') && !(isBundle && isCredentialFile(rel)),
  );

  const incoming = incomingOf(dataDir);
  await clearIncoming(dataDir);
  const free = await disk.free(dirname(dataDir));
  const room = checkRoom(free, bytesOf(rows), 'link');
  if (!room.ok)
    return refuse(
      `This computer has ${fmtBytes(free!)} free and that backup needs about ${fmtBytes(room.need)}. ${UNTOUCHED} Make some room and try again.`,
    );
  await mkdir(incoming);
  let [files, skipped] = [0, unreadable.length];
  try {
    const copied: { path: string; size: number; at: number }[] = [];
    for (const { abs, rel, size, mtimeMs } of rows) {
      const path = join(incoming, rel);
      try {
        await mkdir(dirname(path), { recursive: true });
        await disk.copy(abs, path);
        copied.push({ path, size, at: Date.now() });
        await setTime(path, mtimeMs);
        files++;
      } catch (error) {
        if (STOPS.has(codeOf(error))) throw error;
        skipped++;
      }
    }
    if (!files) {
      await clearIncoming(dataDir);
      return refuse('None of that backup’s files could be read. Nothing was changed on this computer.');
    }
    rewritePaths(incoming, dataDir);
    // A power cut must not find the old archive set aside and the new one still in memory.
    for (const batch of batches(copied.filter(({ at }) => Date.now() - at < SURELY_WRITTEN_MS)))
      await Promise.all(batch.map(({ path }) => flushFile(path)));
    const credentials = compareAccounts(dataDir, incoming, settings);
    return {
      answer: { ok: true, files, skipped, credentials },
      swap: () => changePlaces(host, credentials),
    };
  } catch (error) {
    await clearIncoming(dataDir).catch(() => undefined);
    if (STOPS.has(codeOf(error))) return refuse(stopped(error, files));
    throw error;
  }
}

/** Whether a restore was cut off: what it had copied never took the data folder's place. */
export function hasIncoming(dataDir: string): boolean {
  return existsSync(incomingOf(dataDir));
}

/** Removes what was copied of a backup and never took the data folder's place. */
export function clearIncoming(dataDir: string): Promise<void> {
  return rm(incomingOf(dataDir), { recursive: true, force: true });
}

/**
 * Ends a restore that was cut off between its two renames, when there is no data folder: the family's data is put back.
 * To be called before anything makes that folder anew. Throws when the disk refuses.
 */
export function putBackAfterCut(dataDir: string): void {
  if (existsSync(dataDir) || !existsSync(incomingOf(dataDir))) return;
  const start = basename(asideOf(dataDir, ''));
  const times = readdirSync(dirname(dataDir))
    .filter((name) => name.startsWith(start))
    .map((name) => Number(name.slice(start.length)))
    .filter((at) => at > 0);
  if (times.length) renameSync(asideOf(dataDir, Math.max(...times)), dataDir);
}

function incomingOf(dataDir: string): string {
  return `${dataDir}.restoring`;
}

function asideOf(dataDir: string, at: number | ''): string {
  return `${dataDir}.pre-restore-${at}`;
}

function stopped(error: unknown, files: number): string {
  const after = `it stopped after ${files.toLocaleString()} files`;
  const isFull = ['ENOSPC', 'EDQUOT'].includes(codeOf(error)) && (error as CopyFailure).end !== 'from';
  return isFull
    ? `This computer hasn’t enough free room for that backup (${after}). ${UNTOUCHED} Make some room and try again.`
    : `The backup couldn’t be read all the way through (${after}) — the drive may have been unplugged. ${UNTOUCHED}`;
}

function changePlaces({ dataDir, settings, now }: RestoreHost, credentials: Credentials): void {
  const incoming = incomingOf(dataDir);
  settleIn(dataDir, incoming, credentials, settings);
  let at = now();
  while (existsSync(asideOf(dataDir, at))) at++;
  const hadData = existsSync(dataDir);
  if (hadData) renameSync(dataDir, asideOf(dataDir, at));
  try {
    renameSync(incoming, dataDir);
  } catch (error) {
    if (hadData) renameSync(asideOf(dataDir, at), dataDir);
    throw error;
  }
}

function hasContent(dir: string): boolean {
  try {
    return readdirSync(dir).length > 0;
  } catch {
    return false;
  }
}
