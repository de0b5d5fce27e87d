// Makes a run of the parts that a parent has downloaded: each is looked through where it lies, and nothing is sent.

import type { Failure } from '../../shared/result';
import { validatePart } from '../imports/zip/snap-stream';
import type { Engine } from './tools/engine';
import {
  _srExpandPaths,
  _srIndexZip,
  _srWalkDir,
  byCode,
  folderStamps,
  readRowsOf,
} from './export/index-parts';
import { newRunId } from './tools/journal';
import type { MemoryRow } from './export/match';
import { _srMatch } from './export/match-run';
import { newRun } from './new-run';
import { _srItemOf, type FilePart, type IndexedFile, type SnapRun } from './tools/records';

/** What the parts hold together. */
interface Found {
  mains: IndexedFile[];
  overlays: IndexedFile[];
  /** Those of the first list that could be read. */
  rows: MemoryRow[] | null;
  jsonFrom: string | null;
}

type Creating = Pick<Engine, 'now' | 'workDir' | '_srRemoveOwned' | '_srBegin' | '_srLoadAll'>;

export async function _srCreate(
  engine: Creating,
  paths: readonly string[],
): Promise<SnapRun | (Failure & { error: 'no parts' })> {
  const createdAt = engine.now();
  const runId = newRunId(createdAt);
  const parts = await _srExpandPaths(paths);
  if (parts.length === 0) return { ok: false, error: 'no parts' };

  const found: Found = { mains: [], overlays: [], rows: null, jsonFrom: null };
  try {
    for (const [pt, part] of parts.entries()) await indexPart(engine, part, pt, engine.workDir(runId), found);
  } finally {
    engine._srRemoveOwned(engine.workDir(runId));
  }
  const overlayOf = pairOverlays(found.mains, found.overlays);
  const mains = found.mains.toSorted((a, b) => a.pt - b.pt || byCode(a.name, b.name));
  const items = mains.map((main, i) => _srItemOf(main, overlayOf.get(main) ?? null, i));
  const { stats: match, missing } = _srMatch(items, parts, found.rows);
  for (const item of items) delete item.stamps;

  const run = newRun(engine, runId, createdAt, { parts, jsonFrom: found.jsonFrom, match, missing, items });
  engine._srBegin(run);
  return run;
}

async function indexPart(
  engine: Creating,
  part: FilePart,
  pt: number,
  workFolder: string,
  found: Found,
): Promise<void> {
  if (part.kind === 'missing') return fail(part, 'not-found');
  try {
    await (part.kind === 'dir'
      ? indexFolder(part, pt, found)
      : indexZip(engine, part, pt, workFolder, found));
  } catch (error) {
    fail(part, (error as NodeJS.ErrnoException).code ?? 'unreadable');
  }
}

async function indexFolder(part: FilePart, pt: number, found: Found): Promise<void> {
  const { files, json } = await _srWalkDir(part.path);
  if (json && !found.rows) takeRows(found, await readRowsOf(json), json);
  for (const { name, size, mtimeMs, sn } of files)
    found[sn.role === 'main' ? 'mains' : 'overlays'].push({
      pt,
      name,
      size,
      mtimeMs,
      sn,
      stamps: folderStamps(mtimeMs),
    });
  if (files.length === 0) part.st = 'empty';
}

async function indexZip(
  engine: Creating,
  part: FilePart,
  pt: number,
  workFolder: string,
  found: Found,
): Promise<void> {
  const verdict = validatePart(part.path);
  if (!verdict.ok) {
    fail(part, verdict.reason);
    if (verdict.reason === 'expired-link') part.st = 'needs-click';
    return;
  }
  part.size = verdict.size;
  const zip = await _srIndexZip(engine, part.path, pt, workFolder, !found.rows);
  takeRows(found, zip.rows, zip.jsonFrom);
  for (const main of zip.mains) found.mains.push(main);
  for (const overlay of zip.overlays) found.overlays.push(overlay);
  if (zip.count === 0) part.st = 'empty';
}

function takeRows(found: Found, rows: MemoryRow[] | null, jsonFrom: string | null): void {
  if (rows) Object.assign(found, { rows, jsonFrom });
}

function fail(part: FilePart, reason: string): void {
  Object.assign(part, { st: 'error', reason });
}

/** The overlay of each main: of the same part if there is one, else of any other. */
function pairOverlays(
  mains: readonly IndexedFile[],
  overlays: readonly IndexedFile[],
): Map<IndexedFile, IndexedFile> {
  /** By the id that they share with their main; one of each part. */
  const free = new Map<string, Map<number, IndexedFile>>();
  for (const overlay of overlays) {
    const ofId = free.get(overlay.sn.id) ?? new Map<number, IndexedFile>();
    free.set(overlay.sn.id, ofId);
    if (!ofId.has(overlay.pt)) ofId.set(overlay.pt, overlay);
  }
  const pairs = new Map<IndexedFile, IndexedFile>();
  const pair = (main: IndexedFile, overlay: IndexedFile | undefined) => {
    if (!overlay) return;
    pairs.set(main, overlay);
    free.get(main.sn.id)!.delete(overlay.pt);
  };
  for (const main of mains) pair(main, free.get(main.sn.id)?.get(main.pt));
  for (const main of mains) if (!pairs.has(main)) pair(main, free.get(main.sn.id)?.values().next().value);
  return pairs;
}
