// Brings one export, one folder or one file into the archive. The page makes the moments from what this answers.

import { existsSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { setImmediate as breathe } from 'node:timers/promises';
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
import { batches, hashFile } from '../core/copying';
import { codeOf } from '../backup/preflight';
import { inWords } from '../core/failures';
import type { Host } from '../core/host';
import { freeBytes } from '../core/room';
import { addBroughtElsewhere } from './brought-elsewhere';
import type { ReadOverlay } from './captions';
import { goneWords, isDiskFailure, whyStopped } from './disk-failure';
import { buildExportIndex } from './export-index';
import { createFiling, type Filing, type FilingArchive, type Staged } from './filing';
import { findMedia, type FoundMedia } from './find-media';
import type { ImportEntry, ImportIndexFile } from './import-index';
import { classify, walkedMedia } from './import-pairing';
import { createOrigins, type Origins } from './origins';
import { noteParts, otherParts, partsMissing, partsToCome, unpackOthers } from './other-parts';
import { refuseWithoutRoom } from './room-to-copy';
import { NOT_OFFERED, zipsIn } from './sources';
import type { ToldBefore } from './told-before';
import type { Unpacker } from './unpacking';

export interface IngestOptions extends Pick<Host, 'dataDir' | 'platform' | 'now' | 'emit'> {
  archive: FilingArchive;
  indexFile: ImportIndexFile;
  toldBefore: ToldBefore;
  readOverlay: ReadOverlay;
  unpacker: Unpacker;
  offered: Set<string>;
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

/** The most new files that one import takes. What the archive has already doesn't count, so the next one goes on from there. */
const CAP = 60_000;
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
  const { unpacker, dataDir, platform } = options;
  const tell = (progress: ImportProgress) => void options.emit('import:progress', progress);

  if (!existsSync(srcPath)) throw new Error(goneWords(srcPath));
  const source = await stat(srcPath);
  const isFolder = source.isDirectory();
  const isZip = !isFolder && extensionOf(srcPath) === '.zip';
  const zips = isFolder ? await zipsIn(srcPath) : isZip ? [srcPath] : [];
  const zipsBeside = async () => (isFolder ? zipsIn(srcPath) : isZip ? otherParts(srcPath) : []);
  const others = isFolder ? [] : await zipsBeside();
  const tellPart = (part: number) => tell({ phase: 'unzip', ...(isFolder && { part, parts: zips.length }) });
  const unpacked = zips.length ? await unpacker.unpack(zips, tellPart) : null;
  try {
    tell({ phase: 'scan' });
    const except = [dataDir, ...(unpacked ? [unpacked.folder] : [])];
    const leftOut: string[] = [];
    const loose = isFolder ? await findMedia(srcPath, { isUnpacked: false, except }, leftOut) : [];
    const packed = unpacked ? await findMedia(unpacked.folder, { isUnpacked: true }, leftOut) : [];
    const single = isFolder || isZip ? null : walkedMedia(srcPath);
    if (single) loose.push({ ...single, size: source.size, isUnpacked: false });
    if (unpacked) {
      const { folder, room } = unpacked;
      packed.push(...(await unpackOthers(others, folder, platform === 'win32', packed, room)));
    }
    const roots = [...(isFolder ? [srcPath] : []), ...(unpacked ? [unpacked.folder] : [])];
    const unreadable = unpacked?.unreadable ?? 0;
    const named = isZip ? [unpacked!.folder] : (unpacked?.parts ?? []);
    const origins = createOrigins(
      named.map((folder, at) => [folder, zips[at]!]),
      isFolder ? srcPath : undefined,
    );
    return await bringIn(
      { found: [...loose, ...packed], leftOut, roots, origins, unreadable, zips, others, zipsBeside },
      request,
      options,
    );
  } finally {
    if (unpacked) await unpacker.remove(unpacked);
  }
}

interface Source {
  found: FoundMedia[];
  /** The extensions of photos and videos that no import takes. */
  leftOut: readonly string[];
  roots: string[];
  origins: Origins;
  /** Files that couldn't be unpacked. */
  unreadable: number;
  /** What was unpacked. */
  zips: readonly string[];
  /** The ZIPs beside a single one that belong to the same export: its lists tell of photos in them too. */
  others: readonly string[];
  /** Those, or all in the chosen folder, as they are by now. */
  zipsBeside: () => Promise<string[]>;
}

async function bringIn(
  { found, leftOut, roots, origins, unreadable, zips, others, zipsBeside }: Source,
  { folderName, cloud }: Request,
  options: IngestOptions,
): Promise<IngestResult> {
  const {
    dataDir,
    now,
    archive,
    indexFile,
    toldBefore,
    readOverlay,
    emit,
    offered,
    free = freeBytes,
  } = options;
  const { primaries, pairs: overlays } = await classify(found);
  const { index, lost } = indexFile._loadImportIndex();
  for (const [hash, entry] of indexFile.noted())
    if (!index.has(hash) && (await isWhole(hash, entry))) index.set(hash, entry);
  await addBroughtElsewhere(dataDir, found, index);
  await refuseWithoutRoom(found, index, await free(dataDir));
  const lists = await buildExportIndex(roots, now, origins.shelfOf);
  for (const [name, folder] of origins.exports) await lists.learn(folder, toldBefore.read(name));
  const category = _sanitizeCategory(folderName) || 'imports';
  const folders = ['imports', ...category.split('/')];
  const { note } = indexFile;
  const filing = createFiling({
    dataDir,
    now,
    archive,
    note,
    readOverlay,
    index,
    lists,
    origins,
    overlays,
    folders,
  });

  const total = primaries.length;
  const tell = (phase: 'copy' | 'done', done: number) => {
    const { added, skipped } = filing.counts;
    emit('import:progress', { phase, done, total, added, skipped });
  };
  const filed = await fileAll(primaries, filing, roots, (done) => tell('copy', done));
  if (!filed.stop) {
    await filing.askAgain();
    // Only its own: beside it may lie what the browser has unpacked of the other parent's.
    for (const name of origins.exports.keys())
      await toldBefore.keep(
        name,
        lists.known((path) => origins.exportOf(path) === name),
      );
  }
  // A slow disk takes its time with what it has been given.
  if (!filed.stop) tell('done', total);
  const stop = (await filing.finish()) || filed.stop;
  const kept = cloud && (await keepForCloud(cloud, folderName, filing, options));
  if (!stop && !filed.capped) await noteParts(zips, index);
  // Another may have been downloaded meanwhile.
  const beside = await zipsBeside();
  const partsLeft = await partsToCome(
    beside.filter((zip) => !zips.includes(zip)),
    index,
  );
  for (const part of partsLeft) offered.add(part);
  await indexFile.settle(index);

  const { items, captionFilled, dateFilled, undated, counts } = filing;
  const result = {
    ...counts,
    failed: filed.failed + unreadable,
    scanned: total,
    items,
    ...(kept && { cloud: kept }),
    ...(captionFilled.length > 0 && { captionFilled }),
    ...(dateFilled.length > 0 && { dateFilled }),
    ...(undated.size > 0 && {
      undated: { count: undated.size, mayCome: [...undated].some((entry) => entry.export) },
    }),
    ...(lost && { indexLost: lost }),
  };
  if (stop) return { ok: false, partial: true, ...result, error: whyStopped(stop, counts.added, total) };
  const forgotten = partsMissing([...zips, ...beside]);
  const unread = lists.report();
  // Nobody can tell which photos the whole export lacks.
  if (others.length) Object.assign(unread, { unmatchedEntries: 0, unmatchedSample: [] });
  return {
    ok: true,
    ...result,
    capped: filed.capped,
    accessories: Object.keys(overlays).length,
    ...(unread.any && { unread: { ...unread, isPart: origins.exports.size > 0 } }),
    ...(leftOut.length > 0 && {
      leftOut: { count: leftOut.length, kinds: [...new Set(leftOut)].toSorted() },
    }),
    ...(partsLeft.length > 0 && { partsLeft }),
    ...(forgotten.length > 0 && { partsMissing: forgotten }),
  };
}

/** A power cut may have left a file its name and not its bytes. */
async function isWhole(hash: string, { dest, origName }: ImportEntry): Promise<boolean> {
  const isConverted = /\.hei[cf]$/i.test(origName) && dest.endsWith('.jpg');
  if (isConverted) return (await stat(dest)).size > 0;
  return (await hashFile(dest).catch(() => null)) === hash;
}

interface Filed {
  failed: number;
  /** The code with which a disk ended the import; else blank. */
  stop: string;
  /** There were more new files than one import takes. */
  capped: boolean;
}

async function fileAll(
  files: readonly FoundMedia[],
  filing: Filing,
  roots: readonly string[],
  tell: (done: number) => void,
): Promise<Filed> {
  let [done, failed, unreadInARow] = [0, 0, 0];

  /** Answers the code of a failure after which no other file would fare better. */
  async function file(staged: Staged): Promise<string> {
    try {
      await filing.file(staged);
      unreadInARow = 0;
      return '';
    } catch (error) {
      failed++;
      const code = codeOf(error);
      if (staged.hash !== null) return isDiskFailure(code) ? code : '';
      unreadInARow++;
      // Where a drive was, an empty folder may stay.
      const isLost = isDiskFailure(code) || code === 'ENOENT';
      const isAway = !roots.every(existsSync) || (isLost && unreadInARow >= UNREADABLE);
      return isAway ? 'ENODEV' : '';
    }
  }

  for (const batch of batches(files)) {
    // Of what came in before, all is known at once.
    await breathe();
    if (filing.counts.added >= CAP) return { failed, stop: '', capped: true };
    const staged = await Promise.all(batch.map(filing.stage));
    for (const [at, each] of staged.entries()) {
      if (++done % PROGRESS_EVERY === 0 || done === files.length) tell(done);
      const stop = await file(each);
      if (!stop) continue;
      await Promise.all(staged.slice(at + 1).map(filing.discard));
      return { failed, stop, capped: false };
    }
  }
  return { failed, stop: '', capped: false };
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
