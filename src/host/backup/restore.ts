// The way back. The backup is first copied whole beside the family's data; only then do the two change places, in the
// last moment before the app starts anew, so that neither a drive that fails nor a save of the running app can mix them.
// What was here before stays under another name.

import { existsSync, readdirSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { RestoreResult } from '../../shared/bridge/backup';
import { fmtBytes } from '../../shared/bytes';
import { grouped } from '../../shared/counts';
import { isInside } from '../archive/places';
import type { Host } from '../core/host';
import { MIRROR } from './bundle-parts';
import { batches, CopyFailure, copyWhole, flushFile, SURELY_WRITTEN_MS } from '../core/copying';
import { freeBytes } from '../core/room';
import { isCredentialFile } from './credentials';
import { setTime } from './drive';
import { leadingOut, whyLeftOut } from './links';
import { bytesOf, checkRoom, codeOf, isWithin, walkDir, type UnreadableRow } from './preflight';
import { familiesIn, rewritePaths } from './restored-paths';
import { pauseRestoredRuns } from './restored-runs';
import { clearIncoming, incomingOf, setAsideOf, takePlace } from './set-aside';
import { isSystems } from './sidecars';
import { compareAccounts, settleIn } from './this-computer';
import { accountIn, familyFolder } from '../sync/family-folders';
import { whyUnfinished } from './unfinished';

export interface Restored {
  answer: RestoreResult;
  /** Puts the backup in the place of the data folder; throws when it can't, with everything as it was. */
  swap?: () => void;
}

type RestoreHost = Pick<Host, 'dataDir' | 'settings' | 'now' | 'log'>;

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
  if (setAsideOf(dataDir).some(({ path }) => path === picked)) return prepareTakeBack(picked, host);
  const inner = join(picked, MIRROR);
  const isBundle = existsSync(inner);
  const source = isBundle ? inner : picked;
  if ((!isBundle && !isDataFolder(picked)) || !hasContent(source)) return refuse(NO_BACKUP);
  if (isWithin(dataDir, source) || isWithin(source, dataDir))
    return refuse('That is the archive which Kinhaven is using right now. Choose a backup of it.');

  const unreadable: UnreadableRow[] = [];
  const found = await walkDir(source, [], source, unreadable);
  const leftOut = new Set(leadingOut(picked, [...found, ...unreadable]));
  const own = found.filter((row) => !leftOut.has(row));
  if (!acceptIncomplete) {
    const why = [whyUnfinished(picked, isBundle, own), whyLeftOut([...leftOut])].filter(Boolean).join(' ');
    if (why) return { answer: { ok: false, needsConfirm: 'incomplete', error: why } };
  }
  const names = new Set(own.map(({ rel }) => rel));
  // No backup holds keys, and some that lie there would lead this family's data into the account of whoever put them there.
  const rows = own.filter(
    ({ rel }) => !basename(rel).startsWith('._') && !isSystems(rel, names) && !isCredentialFile(rel),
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
  let [files, skipped] = [0, unreadable.filter((row) => !leftOut.has(row)).length];
  try {
    const copied: { path: string; size: number; at: number }[] = [];
    for (const { abs, rel, size, mtimeMs } of rows) {
      const path = join(incoming, rel);
      try {
        if (!isInside(incoming, path)) throw new Error('Its name leads out of the data folder.');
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
    const lacking = new Set(Array.from(leftOut, ({ rel }) => join(incoming, rel)));
    let elsewhere = 0;
    for (const family of familiesIn(incoming)) {
      elsewhere += rewritePaths(family, dataDir, lacking);
      pauseRestoredRuns(family, host);
    }
    // A power cut must not find the old archive set aside and the new one still in memory.
    for (const batch of batches(copied.filter(({ at }) => Date.now() - at < SURELY_WRITTEN_MS)))
      await Promise.all(batch.map(({ path }) => flushFile(path)));
    /** Where a family that comes back lies on this computer: it may be one that was left, or be left now. */
    const hereOf = (after: string): string => {
      const account = accountIn(after);
      const left = familyFolder(dataDir, account);
      const isOpen = account === accountIn(dataDir) || (after === incoming && !existsSync(left));
      return isOpen ? dataDir : left;
    };
    const credentials = compareAccounts(hereOf(incoming), incoming, settings);
    return {
      answer: { ok: true, files, skipped, leftOut: leftOut.size + elsewhere, credentials },
      swap() {
        // Each finds its keys again. On another computer those that were left begin as new ones.
        for (const after of familiesIn(incoming)) {
          const before = hereOf(after);
          settleIn(before, after, compareAccounts(before, after, settings), settings);
        }
        takePlace(host, incoming);
      },
    };
  } catch (error) {
    await clearIncoming(dataDir).catch(() => undefined);
    if (STOPS.has(codeOf(error))) return refuse(stopped(error, files));
    throw error;
  }
}

/**
 * The way back from a restore: what it has set aside takes its old place again. That was never out of this family's hands,
 * so it stays as it was, with its links and its keys.
 */
export async function prepareTakeBack(path: string, host: RestoreHost): Promise<Restored> {
  const { dataDir, settings } = host;
  if (!setAsideOf(dataDir).some((aside) => aside.path === path))
    return { answer: { ok: false, error: `That isn’t there any more. ${UNTOUCHED}` } };
  const files = (await walkDir(path)).length;
  // The family's account may have given this computer new keys since.
  const credentials = compareAccounts(dataDir, path, settings);
  return {
    answer: { ok: true, files, skipped: 0, leftOut: 0, credentials: 'kept' },
    swap() {
      if (credentials === 'kept') settleIn(dataDir, path, credentials, settings, true);
      takePlace(host, path);
    },
  };
}

function stopped(error: unknown, files: number): string {
  const after = `it stopped after ${grouped(files)} files`;
  const isFull = ['ENOSPC', 'EDQUOT'].includes(codeOf(error)) && (error as CopyFailure).end !== 'from';
  return isFull
    ? `This computer hasn’t enough free room for that backup (${after}). ${UNTOUCHED} Make some room and try again.`
    : `The backup couldn’t be read all the way through (${after}) — the drive may have been unplugged. ${UNTOUCHED}`;
}

/** One that a restore has set aside has its time behind its name. */
function isDataFolder(path: string): boolean {
  const [name, more = ''] = basename(path).split('.pre-restore-');
  return name === MIRROR && /^\d*$/.test(more);
}

function hasContent(dir: string): boolean {
  try {
    return readdirSync(dir).length > 0;
  } catch {
    return false;
  }
}
