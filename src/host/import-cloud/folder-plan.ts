// Into which folder a run sends, who will see it there, and whether it may.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { FolderOrigin, FolderVis, HoldReason } from '../../shared/bridge/import-cloud';
import type { Config } from '../../shared/document/index';
import type { Reader } from '../../shared/leaving';
import type { MediaContext } from '../relay/media/context';
import { hubFolders, isForFamily } from '../runs/hub-folders';
import type { ImportRun } from './run-record';

/** How a run's moments travel. */
export interface Lane {
  /** The phones get the folder from this run. */
  create: boolean;
  /** To the admin's devices only. */
  priv: boolean;
  vis: FolderVis;
}

export interface FolderPlan {
  vis: FolderVis;
  lane: Lane;
  hold: HoldReason | null;
  /** Only until the phones show the folder, of which they were told. */
  waits: boolean;
  folderOrigin: FolderOrigin;
}

type Folders = Pick<Config, 'folders' | 'folderVisibility'>;

export async function _icFolderPlan(
  ctx: MediaContext,
  dataDir: string,
  run: ImportRun,
  all: readonly ImportRun[],
): Promise<FolderPlan> {
  const { id } = run.folder;
  const vis = _icFolderVis(dataDir, id);
  const { minted, offeredBy, sentBy } = _icFolderOrigin(id, all);
  const isSeat = isArchiveSeat(ctx);
  const isNew = minted && !offeredBy;
  const isOurs = minted && (!sentBy || sentBy === run.runId);
  const isDoubtful = !!offeredBy && !sentBy;
  const mustAsk = isSeat ? !isNew : !minted || isDoubtful;
  const onPhones = mustAsk ? (await _icHubFamilyFolders(ctx))?.get(id) : undefined;
  const hubShows = isSeat ? onPhones === true : onPhones !== undefined;
  // This run tells the phones of it, or told them, and they may not have published it yet.
  const isAwaited = isOurs && onPhones === undefined;

  let hold: HoldReason | null = null;
  if (isSeat && vis !== 'family') hold = 'admin-only-folder';
  else if (isSeat && !isAwaited && !hubShows) hold = 'existing-folder';
  else if (!isSeat && !minted && !hubShows && vis !== 'family') hold = 'folder-not-on-phones';

  const isOffered = offeredBy === run.runId;
  const folderOrigin = isNew ? 'new' : isOffered ? 'this-run' : minted ? 'earlier-run' : 'existing';
  const waits = hold === 'existing-folder' && minted && onPhones === undefined;
  return { vis, lane: { create: isAwaited, priv: !isSeat, vis }, hold, waits, folderOrigin };
}

/**
 * A computer that joined as the family's archive. What it sends goes to both parents; its private lane would reach
 * archives only.
 */
function isArchiveSeat({ route }: Pick<MediaContext, 'route'>): boolean {
  return route !== '/v1/push';
}

/** Who gets what this computer sends. */
export function readerOf(ctx: Pick<MediaContext, 'route'>): Reader {
  return isArchiveSeat(ctx) ? 'both parents' : 'own devices';
}

/** The folders on the phones, and whether both parents see them; null when that can't be told now. */
async function _icHubFamilyFolders(ctx: MediaContext): Promise<ReadonlyMap<string, boolean> | null> {
  const known = await hubFolders(ctx);
  return known && new Map(known.map((row) => [row.id, isForFamily(row)]));
}

function _icFolderOrigin(folderId: string, all: readonly ImportRun[]) {
  const runs = all.filter(({ folder }) => folder.id === folderId);
  return {
    minted: runs.some(({ folder }) => folder.minted),
    /** The run that told the phones of it, whether or not they heard: who sees it is theirs to say from then on. */
    offeredBy: runs.findLast(({ folderSent, folderOffered }) => folderSent || folderOffered)?.runId,
    /** The run of whose word the relay has said that it has it. */
    sentBy: runs.findLast(({ folderSent }) => folderSent)?.runId,
  };
}

export function _icFolderVis(dataDir: string, folderId: string): FolderVis {
  const open = readFolders(dataDir).folderVisibility?.[folderId]?.visibility === 'family';
  return open ? 'family' : 'custom';
}

export function folderIcon(dataDir: string, folderId: string): string {
  const { folders } = readFolders(dataDir);
  const icon: unknown = Array.isArray(folders) && folders.find((each) => each?.id === folderId)?.icon;
  return (typeof icon === 'string' && icon.slice(0, 8)) || '📁';
}

function readFolders(dataDir: string): Partial<Folders> {
  try {
    return (JSON.parse(readFileSync(join(dataDir, 'config.json'), 'utf8')) ?? {}) as Partial<Folders>;
  } catch {
    return {};
  }
}
