// The way back. The backup is first copied whole beside the family's data; only then do the two change places, in the
// last moment before the app starts anew, so that neither a drive that fails nor a save of the running app can mix them.
// What was here before stays under another name.

import { chmodSync, copyFileSync, existsSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { mkdir, rm, utimes } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { RestoreResult } from '../../shared/bridge/backup';
import type { Host } from '../core/host';
import { VAULT_FILE } from '../core/machine-key';
import { CopyFailure, copyWhole } from './copying';
import { CREDENTIAL_FILES, MIRROR, UNFINISHED } from './export-bundle';
import { codeOf, isWithin, MANIFEST, readJson, walkDir, type UnreadableRow } from './preflight';
import { INCOMPLETE_MARKER } from './read-me';

export interface Restored {
  answer: RestoreResult;
  /** Puts the backup in the place of the data folder; throws when it can't, with everything as it was. */
  swap?: () => void;
}

interface Manifest {
  complete?: boolean;
  filesCopied?: number;
  filesExpected?: number;
}

type Credentials = Extract<RestoreResult, { ok: true }>['credentials'];

const NO_BACKUP =
  'That folder doesn’t look like a Kinhaven backup — there’s no kinhaven-data folder inside it. Choose the folder called “Kinhaven Backup …”, not a folder within it.';
/** The drive went away, or the room here ran out. */
const STOPS = new Set(['EIO', 'ENXIO', 'ENODEV', 'ENOSPC', 'EDQUOT', 'ENOENT']);

export async function prepareRestore(
  picked: string,
  { acceptIncomplete = false }: { acceptIncomplete?: boolean },
  { dataDir, now }: Pick<Host, 'dataDir' | 'now'>,
  copy = copyWhole,
): Promise<Restored> {
  const refuse = (error: string): Restored => ({ answer: { ok: false, error } });
  const inner = join(picked, MIRROR);
  const isBundle = existsSync(inner);
  const source = isBundle ? inner : picked;
  if ((!isBundle && basename(picked) !== MIRROR) || !hasContent(source)) return refuse(NO_BACKUP);
  if (isWithin(dataDir, source))
    return refuse('That is the archive which Kinhaven is using right now. Choose a backup of it.');
  const unfinished = acceptIncomplete ? null : whyUnfinished(picked, isBundle);
  if (unfinished) return { answer: { ok: false, needsConfirm: 'incomplete', error: unfinished } };

  const incoming = incomingOf(dataDir);
  await clearIncoming(dataDir);
  await mkdir(incoming);
  try {
    const unreadable: UnreadableRow[] = [];
    const rows = await walkDir(source, [], source, unreadable);
    let [files, skipped] = [0, unreadable.length];
    for (const { abs, rel, mtimeMs } of rows) {
      if (basename(rel).startsWith('._')) continue;
      const target = join(incoming, rel);
      try {
        await mkdir(dirname(target), { recursive: true });
        await copy(abs, target);
        const time = new Date(mtimeMs);
        await utimes(target, time, time).catch(() => undefined);
        files++;
      } catch (error) {
        if (STOPS.has(codeOf(error))) {
          await clearIncoming(dataDir).catch(() => undefined);
          return refuse(stopped(error, files));
        }
        skipped++;
      }
    }
    if (!files) {
      await clearIncoming(dataDir);
      return refuse('None of that backup’s files could be read. Nothing was changed on this computer.');
    }
    const credentials = compareAccounts(dataDir, incoming);
    return {
      answer: { ok: true, files, skipped, credentials },
      swap: () => changePlaces(dataDir, incoming, now, credentials),
    };
  } catch (error) {
    await clearIncoming(dataDir).catch(() => undefined);
    throw error;
  }
}

/** Removes what was copied of a backup and never took the data folder's place. */
export function clearIncoming(dataDir: string): Promise<void> {
  return rm(incomingOf(dataDir), { recursive: true, force: true });
}

function incomingOf(dataDir: string): string {
  return `${dataDir}.restoring`;
}

/** Null when there is none, or none that can be read. */
export function _readBackupManifest(dir: string): Manifest | null {
  return readJson(join(dir, MANIFEST), null) as Manifest | null;
}

/** What a parent must know before restoring part of an archive; null for a backup that finished. */
function whyUnfinished(picked: string, isBundle: boolean): string | null {
  const manifest = _readBackupManifest(picked);
  // A bare data folder never had a manifest.
  if (!isBundle && manifest?.complete !== false) return null;
  if (isBundle && !manifest)
    return 'This backup can’t be confirmed as finished — its record file (backup-manifest.json) is missing or unreadable. If you have another backup, use that one instead.';
  const isMarked =
    isBundle && (basename(picked).includes(UNFINISHED.trim()) || existsSync(join(picked, INCOMPLETE_MARKER)));
  if (!isMarked && manifest?.complete !== false) return null;
  const { filesCopied, filesExpected } = manifest!;
  const held =
    filesCopied && filesExpected
      ? ` — it holds ${filesCopied.toLocaleString()} of ${filesExpected.toLocaleString()} files`
      : '';
  return `That backup didn’t finish${held}. Restoring it would replace what’s on this computer with the part that copied. If you have a complete backup, use that instead.`;
}

function stopped(error: unknown, files: number): string {
  const after = `it stopped after ${files.toLocaleString()} files`;
  const untouched = 'Nothing was changed: what was on this computer is exactly as it was.';
  const isFull = ['ENOSPC', 'EDQUOT'].includes(codeOf(error)) && (error as CopyFailure).end !== 'from';
  return isFull
    ? `This computer hasn’t enough free room for that backup (${after}). ${untouched} Make some room and try again.`
    : `The backup couldn’t be read all the way through (${after}) — the drive may have been unplugged. ${untouched}`;
}

/** No backup holds credentials. Those of this computer go on serving data of the same account, and no other. */
function compareAccounts(dataDir: string, incoming: string): Credentials {
  const vault = readJson(join(dataDir, VAULT_FILE), null) as Record<string, { username?: unknown }> | null;
  const meta = readJson(join(incoming, 'sync-meta.json'), null) as { relayAccount?: unknown } | null;
  const [here, there] = [vault?.['relay-token']?.username, meta?.relayAccount];
  if (!here || !there) return 'unpaired';
  return here === there ? 'kept' : 'different-account';
}

function changePlaces(dataDir: string, incoming: string, now: () => number, credentials: Credentials): void {
  if (credentials === 'kept') carryCredentials(dataDir, incoming);
  let at = now();
  while (existsSync(`${dataDir}.pre-restore-${at}`)) at++;
  const aside = `${dataDir}.pre-restore-${at}`;
  const hadData = existsSync(dataDir);
  if (hadData) renameSync(dataDir, aside);
  try {
    renameSync(incoming, dataDir);
  } catch (error) {
    if (hadData) renameSync(aside, dataDir);
    throw error;
  }
}

function carryCredentials(dataDir: string, incoming: string): void {
  for (const name of CREDENTIAL_FILES) {
    const [from, to] = [join(dataDir, name), join(incoming, name)];
    // A vault opens with its own key only.
    rmSync(to, { force: true });
    if (!existsSync(from)) continue;
    copyFileSync(from, to);
    chmodSync(to, 0o600);
  }
}

function hasContent(dir: string): boolean {
  try {
    return readdirSync(dir).length > 0;
  } catch {
    return false;
  }
}
