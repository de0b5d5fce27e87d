// Brings one export, one folder or one file into the archive. The page makes the moments from what this answers.

import { existsSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { fmtBytes } from '../../shared/bytes';
import type {
  ImportCloudChoice,
  importData,
  ImportedItem,
  ImportProgress,
  IngestResult,
} from '../../shared/bridge/import-data';
import type { ImportFolder } from '../../shared/bridge/import-cloud';
import type { Handlers } from '../../shared/bridge/table';
import { extensionOf } from '../archive/media-types';
import { _sanitizeCategory } from '../archive/places';
import { batches } from '../backup/copying';
import { codeOf, freeBytes } from '../backup/preflight';
import { inWords } from '../core/failures';
import type { Host } from '../core/host';
import type { ReadOverlay } from './captions';
import { isDiskFailure, whyStopped } from './disk-failure';
import { buildExportIndex } from './export-index';
import { createFiling, type Filing, type FilingArchive, type Staged } from './filing';
import { findMedia, type FoundMedia } from './find-media';
import type { ImportIndex, ImportIndexFile } from './import-index';
import { classify, walkedMedia } from './import-pairing';
import { NOT_OFFERED, zipsIn } from './sources';
import { ROOM, type Unpacker } from './unpacking';

export interface IngestOptions extends Pick<Host, 'dataDir' | 'now' | 'emit'> {
  archive: FilingArchive;
  indexFile: ImportIndexFile;
  readOverlay: ReadOverlay;
  unpacker: Unpacker;
  offered: ReadonlySet<string>;
  /** This computer only keeps the family's archive, and may send what it imports. */
  isArchiveOnly: () => boolean;
  /** Keeps an import so that a parent can send it, and answers its id. */
  keepForCloud: (
    folder: ImportFolder,
    items: readonly ImportedItem[],
    earlier: readonly { path: string; eventId: string | null }[],
  ) => Promise<string>;
  free?: (folder: string) => Promise<number | null>;
}

type Request = Parameters<Handlers<typeof importData>['import:ingest']>[0];

/** So many new files one import takes. What the archive has already doesn't count, so the next one goes on from there. */
const CAP = 60_000;
/** No family has more photos; a whole disk may. */
const FOUND_MAX = 1_000_000;
const PROGRESS_EVERY = 25;
/** An old disk may have lost some photos; when so many can't be read one after the other, it has gone. */
const UNREADABLE = 20;

export function ingestChannel(options: IngestOptions): Pick<Handlers<typeof importData>, 'import:ingest'> {
  let isRunning = false;
  return {
    async 'import:ingest'(request) {
      if (!options.offered.has(request.srcPath)) return { ok: false, error: NOT_OFFERED };
      if (isRunning)
        return {
          ok: false,
          error: 'Another import is still running. Wait until it is done, then try again.',
        };
      isRunning = true;
      try {
        return await ingest(request, options);
      } catch (error) {
        return { ok: false, error: inWords(error) };
      } finally {
        isRunning = false;
      }
    },
  };
}

async function ingest(request: Request, options: IngestOptions): Promise<IngestResult> {
  const { srcPath } = request;
  const { unpacker, dataDir } = options;
  const tell = (progress: ImportProgress) => void options.emit('import:progress', progress);

  const isFolder = (await stat(srcPath)).isDirectory();
  const isZip = !isFolder && extensionOf(srcPath) === '.zip';
  const zips = isFolder ? await zipsIn(srcPath) : isZip ? [srcPath] : [];
  const unpacked =
    zips.length > 0
      ? await unpacker.unpack(zips, (part) =>
          tell({ phase: 'unzip', ...(isFolder && { part, parts: zips.length }) }),
        )
      : null;
  try {
    tell({ phase: 'scan' });
    const found: FoundMedia[] = [];
    const except = [dataDir, ...(unpacked ? [unpacked.folder] : [])];
    const roots: string[] = [];
    let isWhole = true;
    if (isFolder) {
      roots.push(srcPath);
      isWhole = await findMedia(srcPath, { isUnpacked: false, except, cap: FOUND_MAX }, found);
    }
    if (unpacked) {
      roots.push(unpacked.folder);
      isWhole &&= await findMedia(unpacked.folder, { isUnpacked: true, except: [], cap: FOUND_MAX }, found);
    }
    const single = isFolder || isZip ? null : walkedMedia(srcPath);
    if (single) found.push({ ...single, size: (await stat(srcPath)).size, isUnpacked: false });
    return await bringIn({ found, roots, isWhole, unreadable: unpacked?.unreadable ?? 0 }, request, options);
  } finally {
    if (unpacked) await unpacker.remove(unpacked);
  }
}

interface Source {
  found: FoundMedia[];
  roots: string[];
  /** Nothing of it was left out. */
  isWhole: boolean;
  /** Files that couldn't be unpacked. */
  unreadable: number;
}

async function bringIn(
  { found, roots, isWhole, unreadable }: Source,
  { srcPath, folderName, cloud }: Request,
  options: IngestOptions,
): Promise<IngestResult> {
  const { dataDir, now, archive, indexFile, readOverlay, emit } = options;
  const { primaries, pairs } = await classify(found);
  const { index, lost } = indexFile._loadImportIndex();
  await refuseWithoutRoom(found, index, options);
  const lists = await buildExportIndex(roots, now);
  const category = _sanitizeCategory(folderName) || 'imports';
  const filing = createFiling({
    dataDir,
    now,
    archive,
    note: indexFile.note,
    readOverlay,
    index,
    lists,
    overlays: pairs,
    folders: ['imports', ...category.split('/')],
  });

  const total = primaries.length;
  const { added, skipped } = filing.counts;
  const progress = { done: 0, total, added, skipped };
  const tell = (phase: 'copy' | 'done') => {
    const { added, skipped } = filing.counts;
    emit('import:progress', { ...progress, phase, added, skipped });
  };
  let failed = unreadable;
  let unreadInARow = 0;

  /** Answers why the import can't go on; blank while it can. */
  async function file(staged: Staged): Promise<string> {
    progress.done++;
    if (progress.done % PROGRESS_EVERY === 0 || progress.done === total) tell('copy');
    try {
      await filing.file(staged);
      unreadInARow = 0;
      return '';
    } catch (error) {
      failed++;
      const code = codeOf(error);
      if (staged.hash !== null) return isDiskFailure(code) ? code : '';
      unreadInARow++;
      return !existsSync(srcPath) || (isDiskFailure(code) && unreadInARow >= UNREADABLE) ? 'ENODEV' : '';
    }
  }

  async function fileAll(): Promise<{ stop: string; capped: boolean }> {
    for (const batch of batches(primaries)) {
      if (filing.counts.added >= CAP) return { stop: '', capped: true };
      const staged = await Promise.all(batch.map(filing.stage));
      for (const [at, each] of staged.entries()) {
        const stop = await file(each);
        if (!stop) continue;
        await Promise.all(staged.slice(at + 1).map(filing.discard));
        return { stop, capped: false };
      }
    }
    return { stop: '', capped: !isWhole };
  }

  const { stop, capped } = await fileAll();
  const cloudAnswer = cloud && (await keepForCloud(cloud, folderName, filing, options));
  indexFile._saveImportIndex(index);
  const { items, captionFilled, counts } = filing;
  const result = {
    ...counts,
    failed,
    scanned: total,
    items,
    ...(cloudAnswer && { cloud: cloudAnswer }),
    ...(captionFilled.length > 0 && { captionFilled }),
    ...(lost && { indexLost: lost }),
  };
  if (stop) return { ok: false, partial: true, ...result, error: whyStopped(stop, counts.added, total) };
  progress.done = total;
  tell('done');
  const unread = lists.report();
  return {
    ok: true,
    ...result,
    capped,
    accessories: Object.keys(pairs).length,
    ...(unread.any && { unread }),
  };
}

async function refuseWithoutRoom(
  found: readonly FoundMedia[],
  index: ImportIndex,
  { dataDir, free = freeBytes }: IngestOptions,
): Promise<void> {
  const room = await free(dataDir);
  const sizeOf = (files: readonly FoundMedia[]) => files.reduce((sum, { size }) => sum + size, 0);
  if (room === null || sizeOf(found) <= room * ROOM) return;
  // An import that once ran out of room carries on with what is missing.
  const need = sizeOf(await missing(found, index));
  if (need <= room * ROOM) return;
  throw new Error(
    `This would need about ${fmtBytes(need)} and there is only ${fmtBytes(room)} free on this computer. Nothing has been copied. Free up some space — or import a smaller part of it — and try again.`,
  );
}

/** Without those that the archive seems to have, by their names and sizes. */
async function missing(found: readonly FoundMedia[], index: ImportIndex): Promise<FoundMedia[]> {
  const there = new Set<string>();
  for (const entry of index.values()) {
    const file = entry?.dest ? await stat(entry.dest).catch(() => null) : null;
    if (file) there.add(`${file.size} ${entry!.origName}`);
  }
  return found.filter(({ full, size }) => !there.has(`${size} ${basename(full)}`));
}

async function keepForCloud(
  { folderId, folderName, minted }: ImportCloudChoice,
  importName: string,
  { items, earlier, timeline }: Filing,
  { isArchiveOnly, keepForCloud: keep }: IngestOptions,
): Promise<NonNullable<Extract<IngestResult, { ok: true }>['cloud']>> {
  if (!isArchiveOnly()) return { skipped: 'not-archive' };
  if (typeof folderId !== 'string' || !folderId) return { skipped: 'no-folder' };
  try {
    const name = String(folderName || importName || 'Imported Photos').slice(0, 80);
    const moments = earlier.size ? await timeline() : null;
    for (const entry of earlier) entry.eventId ??= moments?.momentOf(entry.dest);
    const known = [...earlier].map(({ dest: path, eventId = null }) => ({ path, eventId }));
    return { runId: await keep({ id: folderId, name, minted: minted === true }, items, known) };
  } catch (error) {
    return { error: inWords(error) };
  }
}
