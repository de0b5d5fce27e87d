// One backup: the whole data folder as it is, the same photos by date under readable names, and a page over them. It calls
// itself unfinished from its first byte until every copy was read back from the drive.

import { existsSync, renameSync, rmSync, statSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { BackupResult, ReadableMode } from '../../shared/bridge/backup';
import { fmtBytes } from '../../shared/bytes';
import { FILES, filesIn } from '../../shared/document/files';
import { isDeleted } from '../../shared/leaving';
import { asId, asText, isRecord, listIn, type Fields } from '../../shared/ops-reducer/foreign';
import { embeddedTakenMs } from '../archive/taken-date';
import { _atomicWriteSync } from '../core/atomic-write';
import {
  BUNDLE_PREFIX,
  INCOMPLETE_MARKER,
  MANIFEST,
  MIRROR,
  PAGE,
  READ_ME,
  TREE,
  UNFINISHED,
} from './bundle-parts';
import { hashFile } from '../core/copying';
import { relKey } from '../core/rel-key';
import { freeBytes } from '../core/room';
import { FAMILIES } from '../sync/family-folders';
import { anyDrive, type Drive, type Tell } from './drive';
import { indexHtml } from './export-index';
import { buildPlan, type Plan } from './export-plan';
import { copyAll, filesOf, isAllThere, type Mirrored } from './mirror';
import {
  besideBackups,
  bytesOf,
  checkRoom,
  codeOf,
  existingBackups,
  explainFailure,
  GONE_SINCE,
  isWithin,
  probeWritable,
  readJson,
  walkDir,
  whatMakesRoom,
  type FileRow,
  type UnreadableRow,
} from './preflight';
import { failureText, haltText, readMeText, startText } from './read-me';
import { stampParts } from './readable-names';
import { layOut, type Tree } from './readable-tree';
import { removeSidecar, sweepAppleDouble } from './sidecars';
import { isRecordFile } from './unfinished';
import { quietly } from '../core/quietly';

export interface BundleOptions {
  dataDir: string;
  destRoot: string;
  readable?: ReadableMode;
  appVersion?: string;
  webSite?: string;
  onProgress?: Tell;
  now?: () => number;
  drive?: Drive;
  /** Whether a folder lies on a drive that can be put away. */
  isExternal?: (dir: string) => boolean;
}

interface Run extends BundleOptions {
  webSite: string;
  now: () => number;
  stamp: string;
  bundle: string;
}

/** How many files the manifest names at most, both of those left out as duplicates and of those that can't be read. */
const LISTED = 200;

/** Never throws: every end of it is an answer. */
export async function runBundle(options: BundleOptions): Promise<BackupResult> {
  const { webSite = '', now = Date.now } = options;
  const destRoot = besideBackups(options.destRoot);
  const { date, time, secs } = stampParts(now());
  const stamp = `${date} ${time.slice(0, 2)}.${time.slice(2)}.${secs}`;
  const name = `${BUNDLE_PREFIX}${stamp}`;
  const bundle = join(destRoot, name);
  if (existsSync(bundle))
    return {
      ok: false,
      error: `A backup stamped this exact second already exists here ("${name}"). Wait a moment and press Back up again — nothing was written over it.`,
    };
  const run = { ...options, destRoot, webSite, now, stamp, bundle };
  try {
    return await write(run);
  } catch (error) {
    const code = codeOf(error);
    const words = explainFailure(code, 'to that drive');
    const incomplete = existsSync(bundle);
    const reason = code || (error instanceof Error ? error.message : String(error));
    const dest = incomplete ? leaveUnfinished(run, reason, failureText(words, webSite)) : bundle;
    return { ok: false, incomplete, dest, code, error: `${words.why} ${words.fix}` };
  }
}

async function write(run: Run): Promise<BackupResult> {
  const { dataDir, destRoot, readable = 'link', webSite, now, stamp, bundle, drive = anyDrive } = run;
  const tell: Tell = (progress) => quietly(() => run.onProgress?.(progress));

  if (isWithin(dataDir, destRoot))
    return {
      ok: false,
      error:
        'That folder is part of the archive itself, so a backup there would be lost together with it. Choose another folder, ideally on an external drive.',
    };
  const unread: UnreadableRow[] = [];
  const rows = await filesOf(dataDir, unread);
  const prior = existingBackups(destRoot);
  const free = await freeBytes(destRoot);
  const refusal = refuse(destRoot, checkRoom(free, bytesOf(rows), readable), prior);
  if (refusal) return refusal;

  const config = readJson(join(dataDir, 'config.json'), {});
  // The album is that of the family that is open. Those that are set aside are in the copy of the data folder, whole.
  const own = rows.filter(({ rel }) => !relKey(rel).startsWith(`${FAMILIES}/`));
  const plan = await planOf(dataDir, own, config);
  const dates = new Map([...plan.entries, ...plan.dropped].map(({ rel, takenMs }) => [rel, takenMs]));

  const mirror = join(bundle, MIRROR);
  // On a drive everybody may read it: the next computer knows nobody of this one.
  await mkdir(bundle, isOnThisDisk(run) ? { mode: 0o700 } : {});
  await mkdir(mirror);
  quietly(() => writeManifest(bundle, { complete: false, startedAt: new Date(now()).toISOString() }));
  quietly(() => _atomicWriteSync(join(bundle, INCOMPLETE_MARKER), startText(webSite)));

  const copy = await copyAll(rows, { dataDir, mirror, dates, drive, tell });
  if (copy.stoppedBecause) return halted(run, copy);
  const unreadable = [...unread, ...copy.skipped].filter((row) => !isDeletedMail(row));

  const { bytes, totalBytes } = copy;
  const counts = { bytes, totalBytes };
  const tree = await layOut(readable, { entries: plan.entries, bundle, free, counts, drive, tell });
  quietly(() => _atomicWriteSync(join(bundle, PAGE), pageOf(plan, tree, config, run)));

  tell({ phase: 'verify', done: 0, total: copy.copied.length, ...counts });
  let sidecars = await sweepAppleDouble(bundle);
  const isWhole = !copy.isRefused && !unreadable.some(isLoss);
  const verified = (await isAllThere(mirror, copy, tell)) && isWhole;
  const found = await walkDir(mirror);
  const landed = { files: found.length, bytes: bytesOf(found) };

  if (verified) quietly(() => rmSync(join(bundle, INCOMPLETE_MARKER), { force: true }));
  const { stats } = plan;
  writeManifest(bundle, {
    ...madeBy(run),
    complete: verified,
    files: copy.rows.length,
    bytes: totalBytes,
    skipped: copy.skipped.length,
    verified: {
      ...landed,
      expectedFiles: copy.copied.length,
      expectedBytes: bytesOf(copy.copied),
      records: copy.copied.map(({ rel }) => rel).filter(isRecordFile),
    },
    readable: tree.readable,
    readableFiles: tree.readableFiles,
    readableWhy: tree.readableWhy || undefined,
    fellBackFrom: tree.fellBackFrom || undefined,
    media: stats,
    duplicatesLeftOut: plan.dropped.slice(0, LISTED),
    unreadable: unreadable.slice(0, LISTED).map(({ rel, why }) => ({ rel, why })),
  });
  const about = { stamp, ...landed, stats, ...tree, unreadable: unreadable.length, verified, webSite };
  _atomicWriteSync(join(bundle, READ_ME), readMeText(about));
  sidecars += await sweepAppleDouble(bundle);
  sidecars += removeSidecar(destRoot, `._${basename(bundle)}`);

  return {
    ok: true,
    dest: bundle,
    files: copy.rows.length,
    bytes: totalBytes,
    sidecars,
    external: run.isExternal?.(bundle) ?? bundle.startsWith('/Volumes/'),
    ...tree,
    media: stats.media,
    captions: stats.withCaption,
    undated: stats.undated,
    duplicates: stats.duplicates,
    missing: stats.missing,
    skipped: unreadable.length,
    verified,
    priorBackups: prior.length,
  };
}

/** Whether the backup lies where the family's data does, and where other users of this computer come by. */
function isOnThisDisk({ destRoot, dataDir, isExternal }: Run): boolean {
  return !isExternal?.(destRoot) && statSync(destRoot).dev === statSync(dataDir).dev;
}

function refuse(
  destRoot: string,
  room: ReturnType<typeof checkRoom>,
  prior: ReturnType<typeof existingBackups>,
): BackupResult | null {
  const probe = probeWritable(destRoot);
  if (!probe.ok) return { ok: false, code: probe.code, error: `${probe.why} ${probe.fix}` };
  if (room.ok) return null;
  const priorBytes = prior.reduce((total, { bytes }) => total + bytes, 0);
  const held = prior.length
    ? ` This drive already holds ${prior.length} Kinhaven backup${prior.length === 1 ? '' : 's'} using about ${fmtBytes(priorBytes)} — ${whatMakesRoom(prior)}.`
    : '';
  return { ok: false, error: room.error + held, priorBackups: prior.length, priorBytes };
}

function planOf(dataDir: string, rows: readonly FileRow[], config: unknown): Promise<Plan> {
  const read = (name: string) => readJson(join(dataDir, name), null);
  const issues = ['newsletters.json', 'newsletterDrafts.json'].flatMap((name): unknown[] =>
    Object.values(read(name) ?? {}),
  );
  let asked = 0;
  return buildPlan({
    files: rows,
    events: read('events.json'),
    folders: isRecord(config) && config['folders'],
    people: read('family.json'),
    parents: isRecord(config) && config['parentNames'],
    archiveIndex: read('archive-index.json'),
    letters: read('lettersCards.json'),
    leftovers: new Set([...photosOfDeleted(issues, config), ...leftByRecords(config)]),
    async embeddedDate(rel) {
      if (++asked % 20 === 0) await new Promise(setImmediate);
      return embeddedTakenMs(join(dataDir, rel));
    },
    hashOf: (rel) => hashFile(join(dataDir, rel)),
  });
}

/** They stay in the archive for a newsletter alone, and so does the mark of their deletion. */
function photosOfDeleted(issues: readonly unknown[], config: unknown): string[] {
  const items = issues.filter(isRecord).flatMap((issue) => listIn(issue, 'items').filter(isRecord));
  // Phones name the moment so, and the block in its place by `id`.
  const isLeft = (item: Fields) =>
    isRecord(config) && isDeleted(asId(item['eventId']) || asId(item['id']), config);
  return filesIn([{ files: ['file'] }], items.filter(isLeft)).map(relKey);
}

/** Scans of health records that a phone deleted or made private. */
function leftByRecords(config: unknown): string[] {
  return filesIn({ _filesLeft: FILES.stored.config._filesLeft }, config).map(relKey);
}

function pageOf({ entries, notes, stats }: Plan, { readable }: Tree, config: unknown, run: Run): string {
  const hasTree = readable === 'link' || readable === 'copy';
  const familyName = isRecord(config) ? asText(config['familyName']) : '';
  return indexHtml({
    entries: entries.map((entry) => ({
      ...entry,
      href: hasTree ? `${TREE}/${entry.dated}` : `${MIRROR}/${entry.rel}`,
    })),
    notes,
    meta: { familyName, years: stats.years, createdAt: run.stamp, webSite: run.webSite },
  });
}

/** The drive failed while it was written to. */
function halted(run: Run, { files, rows, bytes, totalBytes, stoppedBecause: code }: Mirrored): BackupResult {
  const words = explainFailure(code, 'to that drive');
  const expected = rows.length;
  const note = haltText(words, { files, expected, bytes, totalBytes }, run.webSite);
  const went = { filesCopied: files, filesExpected: expected, bytes, totalBytes };
  const dest = leaveUnfinished(run, code, note, went);
  return {
    ok: false,
    incomplete: true,
    dest,
    code,
    error: `${words.why} ${words.fix}`,
    files,
    expected,
    bytes,
    kept: `Everything that copied was kept in "${basename(dest)}" — nothing was thrown away.`,
  };
}

/** What did copy stays, under a name and with a note that say it isn't all. Answers where it stands from now on. */
function leaveUnfinished(run: Run, stoppedBecause: string, note: string, went = {}): string {
  let dest = run.bundle;
  quietly(() => {
    renameSync(dest, dest + UNFINISHED);
    dest += UNFINISHED;
  });
  quietly(() => writeManifest(dest, { ...madeBy(run), complete: false, stoppedBecause, ...went }));
  quietly(() => _atomicWriteSync(join(dest, INCOMPLETE_MARKER), note));
  return dest;
}

function writeManifest(bundle: string, fields: Record<string, unknown>): void {
  _atomicWriteSync(join(bundle, MANIFEST), JSON.stringify({ app: 'kinhaven', ...fields }, null, 2));
}

function madeBy({ appVersion, now }: Run) {
  return { version: appVersion, createdAt: new Date(now()).toISOString() };
}

/** A photo that was moved away long ago is no fault of the backup; a record of the family's own, or a whole folder, is. */
function isLoss({ rel, isFolder }: UnreadableRow): boolean {
  return !!isFolder || rel.startsWith('inbox/') || isRecordFile(rel);
}

/** The file of an e-mail goes when that is deleted, also while a backup is made. */
function isDeletedMail({ rel, isFolder, why }: UnreadableRow): boolean {
  return !isFolder && rel.startsWith('inbox/') && ['ENOENT', GONE_SINCE].includes(why);
}
