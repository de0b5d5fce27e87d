// One backup: the whole data folder as it is, the same photos by date under readable names, and a page over them. It calls
// itself unfinished from its first byte until every copy was read back from the drive.

import { existsSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { link, mkdir, rm, utimes } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { BackupProgress, BackupResult, FinishedBackup, ReadableMode } from '../../shared/bridge/backup';
import { fmtBytes } from '../../shared/bytes';
import { embeddedTakenMs } from '../archive/taken-date';
import { _atomicWriteSync } from '../core/atomic-write';
import { batches, CopyFailure, copyWhole, hashFile, SURELY_WRITTEN_MS, type Copied } from './copying';
import { indexHtml } from './export-index';
import { planSteps, type Answers, type Plan, type Question } from './export-plan';
import {
  BUNDLE_PREFIX,
  checkRoom,
  codeOf,
  existingBackups,
  explainFailure,
  freeBytes,
  MANIFEST,
  isWithin,
  probeWritable,
  readJson,
  walkDir,
  type FileRow,
  type UnreadableRow,
} from './preflight';
import { failureText, haltText, INCOMPLETE_MARKER, READ_ME, readMeText, startText } from './read-me';

export interface BundleOptions {
  dataDir: string;
  destRoot: string;
  readable?: ReadableMode;
  appVersion?: string;
  webSite?: string;
  onProgress?: (progress: BackupProgress) => void;
  now?: () => number;
  /** How the drive copies and links. */
  drive?: Drive;
  /** Whether a folder lies on a drive that can be put away. */
  isExternal?: (dir: string) => boolean;
}

export interface Drive {
  copy: (from: string, to: string) => Promise<Copied>;
  link: (from: string, to: string) => Promise<void>;
}

export const MIRROR = 'kinhaven-data';
const TREE = 'Photos by date';
const PAGE = 'Your archive.html';
export const UNFINISHED = ' (INCOMPLETE)';

const PROGRESS_MS = 250;
const LISTED = 200;

export const CREDENTIAL_FILES: readonly string[] = ['_secrets.enc', '_machine.key', '_machine.key.enc'];
/** Those files, what is written on the way to them and what was set aside of them. */
const CREDENTIALS =
  /^(?:(?:_secrets\.enc|_machine\.key)(?:\..*)?|_secrets\.lock|_(?:secrets|machine)\..*\.unreadable-\d+)$/i;
/** A drive that answers with one of these takes no further file. */
const DRIVE_FAILED = new Set(['ENOSPC', 'EROFS', 'EIO', 'ENXIO', 'ENODEV', 'EDQUOT']);
/** How file systems say that they know no links. */
const NO_LINKS = /EXDEV|EPERM|ENOTSUP|EOPNOTSUPP|EMLINK|EACCES|EINVAL/;

export function stampNow(at: number = Date.now()): string {
  return new Date(at).toISOString().slice(0, 19).replace('T', ' ').replaceAll(':', '.');
}

export function isCredentialFile(rel: string): boolean {
  return CREDENTIALS.test(basename(rel.replaceAll('\\', '/')));
}

/** Which way to lay out the photos after a drive has refused one. The room was measured before the mirror was written. */
export function nextReadableMode(
  mode: string,
  code: string,
  { free, totalBytes }: { free: number | null; totalBytes: number },
): 'copy' | 'page' {
  if (mode !== 'link' || !NO_LINKS.test(code)) return 'page';
  return free === null || free >= totalBytes * 2.05 ? 'copy' : 'page';
}

/** Never throws: every end of it is an answer. */
export async function runBundle(options: BundleOptions): Promise<BackupResult> {
  const { destRoot, appVersion = '', webSite = '', now = Date.now } = options;
  const stamp = stampNow(now());
  const name = `${BUNDLE_PREFIX}${stamp}`;
  const bundle = join(destRoot, name);
  if (existsSync(bundle))
    return {
      ok: false,
      error: `A backup stamped this exact second already exists here ("${name}"). Wait a moment and press Back up again — nothing was written over it.`,
    };
  try {
    return await write({ ...options, appVersion, webSite, now, stamp, bundle });
  } catch (error) {
    const code = codeOf(error);
    const words = explainFailure(code, 'to that drive');
    const incomplete = existsSync(bundle);
    const dest = incomplete ? markUnfinished(bundle) : bundle;
    if (incomplete) {
      const stoppedBecause = code || (error instanceof Error ? error.message : String(error));
      quietly(() =>
        writeManifest(dest, { version: appVersion, ...at(now), complete: false, stoppedBecause }),
      );
      quietly(() => _atomicWriteSync(join(dest, INCOMPLETE_MARKER), failureText(words, webSite)));
    }
    return { ok: false, incomplete, dest, code, error: `${words.why} ${words.fix}` };
  }
}

type Run = BundleOptions & {
  appVersion: string;
  webSite: string;
  now: () => number;
  stamp: string;
  bundle: string;
};

async function write(run: Run): Promise<BackupResult> {
  const { dataDir, destRoot, readable = 'link', appVersion: version, webSite, now, stamp, bundle } = run;
  const drive = run.drive ?? { copy: copyWhole, link };
  const tell = (progress: BackupProgress) => quietly(() => run.onProgress?.(progress));

  if (isWithin(dataDir, destRoot))
    return {
      ok: false,
      error:
        'That folder is part of the archive itself, so a backup there would be lost together with it. Choose another folder, ideally on an external drive.',
    };
  const unreadable: UnreadableRow[] = [];
  const rows = await filesOf(dataDir, unreadable);
  let totalBytes = sum(rows.map(({ size }) => size));
  const prior = existingBackups(destRoot);
  const free = await freeBytes(destRoot);
  const refusal = refuse(destRoot, checkRoom(free, totalBytes, readable), prior);
  if (refusal) return refusal;

  const { plan, config } = await planOf(dataDir, rows);
  const dates = new Map([...plan.entries, ...plan.dropped].map(({ rel, takenMs }) => [rel, takenMs]));

  const mirror = join(bundle, MIRROR);
  await mkdir(bundle);
  await mkdir(mirror);
  quietly(() => writeManifest(bundle, { complete: false, startedAt: new Date(now()).toISOString() }));
  quietly(() => _atomicWriteSync(join(bundle, INCOMPLETE_MARKER), startText(webSite)));

  const copy = await copyAll({ rows, mirror, dates, drive, totalBytes, tell });
  if (!copy.stoppedBecause) {
    // A clip that came home meanwhile is named in the records that were copied after it.
    const known = new Set(rows.map(({ rel }) => rel));
    const late = (await filesOf(dataDir)).filter(({ rel }) => !known.has(rel));
    rows.push(...late);
    totalBytes += sum(late.map(({ size }) => size));
    await copyAll({ rows: late, mirror, dates, drive, totalBytes, tell }, copy);
  }
  unreadable.push(...copy.skipped);
  if (copy.stoppedBecause) {
    const code = copy.stoppedBecause;
    const words = explainFailure(code, 'to that drive');
    const dest = markUnfinished(bundle);
    const went = { files: copy.files, expected: rows.length, bytes: copy.bytes, totalBytes };
    quietly(() =>
      writeManifest(dest, {
        version,
        ...at(now),
        complete: false,
        stoppedBecause: code,
        filesCopied: copy.files,
        filesExpected: rows.length,
        bytes: copy.bytes,
        totalBytes,
      }),
    );
    quietly(() => _atomicWriteSync(join(dest, INCOMPLETE_MARKER), haltText(words, went, webSite)));
    return {
      ok: false,
      incomplete: true,
      dest,
      code,
      error: `${words.why} ${words.fix}`,
      files: copy.files,
      expected: rows.length,
      bytes: copy.bytes,
      kept: `Everything that copied was kept in "${basename(dest)}" — nothing was thrown away.`,
    };
  }

  const counts = { bytes: copy.bytes, totalBytes };
  const tree = await layOut({ plan, bundle, readable, free, drive, counts, tell });
  const hasTree = tree.readable === 'link' || tree.readable === 'copy';
  quietly(() =>
    _atomicWriteSync(
      join(bundle, PAGE),
      indexHtml({
        entries: plan.entries.map((entry) => ({
          ...entry,
          href: hasTree ? `${TREE}/${entry.dated}` : `${MIRROR}/${entry.rel}`,
        })),
        notes: plan.notes,
        meta: { familyName: familyNameOf(config), years: plan.stats.years, createdAt: stamp, webSite },
      }),
    ),
  );

  tell({ phase: 'verify', done: 0, total: copy.copied.length, ...counts });
  let sidecars = await sweepAppleDouble(bundle);
  const found = await walkDir(mirror);
  const landed = { files: found.length, bytes: sum(found.map(({ size }) => size)) };
  const expected = {
    files: copy.copied.length,
    bytes: sum(copy.copied.map(({ size }) => size)),
  };
  const verified =
    (await isAllThere(mirror, copy.copied, counts, tell)) &&
    !unreadable.some(isLoss) &&
    !copy.isRefused &&
    landed.files >= expected.files &&
    landed.bytes >= expected.bytes;

  if (verified) quietly(() => rmSync(join(bundle, INCOMPLETE_MARKER), { force: true }));
  const { stats } = plan;
  writeManifest(bundle, {
    version,
    ...at(now),
    complete: verified,
    files: rows.length,
    bytes: totalBytes,
    skipped: copy.skipped.length,
    verified: { ...landed, expectedFiles: expected.files, expectedBytes: expected.bytes },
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
    files: rows.length,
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

function refuse(
  destRoot: string,
  room: ReturnType<typeof checkRoom>,
  prior: ReturnType<typeof existingBackups>,
): BackupResult | null {
  const probe = probeWritable(destRoot);
  if (!probe.ok) return { ok: false, code: probe.code, error: `${probe.why} ${probe.fix}` };
  if (room.ok) return null;
  const priorBytes = sum(prior.map(({ bytes }) => bytes));
  const held = prior.length
    ? ` This drive already holds ${prior.length} Kinhaven backup${prior.length === 1 ? '' : 's'} using about ${fmtBytes(priorBytes)} — deleting the oldest would make room.`
    : '';
  return { ok: false, error: room.error + held, priorBackups: prior.length, priorBytes };
}

/** What a backup holds: all but the keys, macOS's sidecars and files that are just being written. */
async function filesOf(dataDir: string, unreadable?: UnreadableRow[]): Promise<FileRow[]> {
  const all = await walkDir(dataDir, [], dataDir, unreadable);
  const names = new Set(all.map(({ rel }) => rel));
  return all.filter(({ rel }) => !isCredentialFile(rel) && !isSidecar(rel, names) && !/\.tmp-\d+$/.test(rel));
}

async function planOf(dataDir: string, rows: readonly FileRow[]): Promise<{ plan: Plan; config: unknown }> {
  const read = (name: string, fallback: unknown) => readJson(join(dataDir, name), fallback);
  const config = read('config.json', {});
  const steps = planSteps({
    files: rows,
    events: read('events.json', []),
    folders: (config as { folders?: unknown } | null)?.folders,
    people: read('family.json', []),
    archiveIndex: read('archive-index.json', {}),
    letters: read('lettersCards.json', {}),
  });
  const lookUp = ({ ask, rels }: Question): Promise<Answers> => {
    const asked = new Set(rels);
    const files = rows.filter(({ rel }) => asked.has(rel));
    return ask === 'date' ? datesOf(files) : digestsOf(files);
  };
  for (let step = steps.next(new Map()); ; step = steps.next(await lookUp(step.value)))
    if (step.done) return { plan: step.value, config };
}

async function datesOf(files: readonly FileRow[]): Promise<Answers> {
  const dates = new Map<string, number | null>();
  for (const { abs, rel } of files) {
    dates.set(rel, embeddedTakenMs(abs));
    if (dates.size % 20 === 0) await new Promise(setImmediate);
  }
  return dates;
}

async function digestsOf(files: readonly FileRow[]): Promise<Answers> {
  const digests = new Map<string, string | null>();
  for (const batch of batches(files))
    await Promise.all(
      batch.map(async ({ abs, rel }) => digests.set(rel, await hashFile(abs).catch(() => null))),
    );
  return digests;
}

interface CopyAll {
  rows: readonly FileRow[];
  mirror: string;
  dates: ReadonlyMap<string, number>;
  drive: Drive;
  totalBytes: number;
  tell: (progress: BackupProgress) => void;
}

interface CopiedFile {
  rel: string;
  size: number;
  digest: string;
  at: number;
}

interface CopyEnd {
  copied: CopiedFile[];
  skipped: UnreadableRow[];
  /** Gone through, skipped ones included. */
  files: number;
  bytes: number;
  /** The drive didn't take a file that this computer could read. */
  isRefused: boolean;
  /** Set when the drive failed. */
  stoppedBecause: string;
}

/** Goes on from the end of an earlier turn. */
async function copyAll(
  { rows, mirror, dates, drive, totalBytes, tell }: CopyAll,
  end: CopyEnd = { copied: [], skipped: [], files: 0, bytes: 0, isRefused: false, stoppedBecause: '' },
): Promise<CopyEnd> {
  const makeFolder = folderMaker(mirror);
  const total = end.files + rows.length;
  let told = 0;

  async function copyOne({ abs, rel, size }: FileRow): Promise<void> {
    const target = join(mirror, rel);
    try {
      await makeFolder(dirname(rel)).catch((error: unknown) => {
        throw new CopyFailure('to', error);
      });
      const { bytes, digest } = await drive.copy(abs, target);
      end.copied.push({ rel, size: bytes, digest, at: Date.now() });
      const takenMs = dates.get(rel);
      if (takenMs) await setTime(target, takenMs);
    } catch (error) {
      const code = codeOf(error);
      if (!(error instanceof CopyFailure) || error.end === 'to') {
        // A drive that was pulled out takes its folders along, whatever the system calls that.
        const failed = !existsSync(mirror) ? 'ENOENT' : DRIVE_FAILED.has(code) ? code : '';
        end.stoppedBecause ||= failed;
        if (failed) return;
        end.isRefused = true;
      }
      end.skipped.push({ rel, why: code || 'could not copy' });
    }
    end.files++;
    end.bytes += size;
    if (Date.now() - told > PROGRESS_MS) {
      told = Date.now();
      tell({ phase: 'copy', done: end.files, total, bytes: end.bytes, totalBytes });
    }
  }

  for (const batch of batches(rows)) {
    await Promise.all(batch.map(copyOne));
    if (end.stoppedBecause) break;
  }
  return end;
}

/** Makes folders one by one: where a drive has gone, none of its path may come to stand on another disk. */
function folderMaker(root: string): (rel: string) => Promise<void> {
  const made = new Set(['.']);
  return async function make(rel) {
    if (made.has(rel)) return;
    await make(dirname(rel));
    await mkdir(join(root, rel)).catch((error: unknown) => {
      if (codeOf(error) !== 'EEXIST') throw error;
    });
    made.add(rel);
  };
}

interface LayOut {
  plan: Plan;
  bundle: string;
  readable: ReadableMode;
  free: number | null;
  drive: Drive;
  counts: { bytes: number; totalBytes: number };
  tell: (progress: BackupProgress) => void;
}

type Tree = Pick<FinishedBackup, 'readable' | 'readableFiles' | 'readableWhy' | 'fellBackFrom'>;

/** The photos by date, in the best way that the drive allows. */
async function layOut(job: LayOut): Promise<Tree> {
  const { plan, bundle, readable, free, counts } = job;
  const tree: Tree = { readable, readableFiles: 0, readableWhy: '', fellBackFrom: '' };
  if (!plan.entries.length) tree.readable = 'off';
  while (tree.readable === 'link' || tree.readable === 'copy') {
    const { made, refusedWith } = await layOutAs(tree.readable, job);
    tree.readableFiles = made;
    if (!refusedWith) return tree;
    await rm(join(bundle, TREE), { recursive: true, force: true }).catch(() => undefined);
    tree.fellBackFrom = tree.readable;
    tree.readableWhy = refusedWith;
    tree.readable = nextReadableMode(tree.readable, refusedWith, { free, totalBytes: counts.totalBytes });
  }
  return tree;
}

async function layOutAs(
  mode: 'link' | 'copy',
  { plan, bundle, drive, counts, tell }: LayOut,
): Promise<{ made: number; refusedWith: string }> {
  const { entries } = plan;
  let made = 0;
  const report = () => tell({ phase: 'readable', done: made, total: entries.length, ...counts, mode });
  report();
  const makeFolder = folderMaker(bundle);
  for (const { rel, dated, takenMs } of entries) {
    const [from, to] = [join(bundle, MIRROR, rel), join(bundle, TREE, dated)];
    try {
      await makeFolder(dirname(join(TREE, dated)));
      if (mode === 'link') await drive.link(from, to);
      else await drive.copy(from, to);
      await setTime(to, takenMs);
      if (++made % 200 === 0) report();
    } catch (error) {
      const code = codeOf(error);
      // Learnt with the first file, never thousands of files in. One that couldn't be copied says nothing of the drive.
      if (mode === 'link' && made === 0 && existsSync(from))
        return { made, refusedWith: code || 'link failed' };
      if (code === 'ENOSPC' || code === 'EDQUOT') return { made, refusedWith: code };
    }
  }
  return { made, refusedWith: '' };
}

/** Reads every copy back from the drive. */
async function isAllThere(
  mirror: string,
  copied: readonly CopiedFile[],
  counts: { bytes: number; totalBytes: number },
  tell: (progress: BackupProgress) => void,
): Promise<boolean> {
  let done = 0;
  let told = Date.now();
  for (const batch of batches(copied)) {
    const found = await Promise.all(
      batch.map(({ rel, at: copiedAt }) => {
        const isFresh = Date.now() - copiedAt < SURELY_WRITTEN_MS;
        return hashFile(join(mirror, rel), isFresh).catch(() => null);
      }),
    );
    if (batch.some(({ digest }, i) => digest !== found[i])) return false;
    done += batch.length;
    if (Date.now() - told > PROGRESS_MS) {
      told = Date.now();
      tell({ phase: 'verify', done, total: copied.length, ...counts });
    }
  }
  return true;
}

/** A photo that was moved away long ago is no fault of the backup; a record of the family's own, or a whole folder, is. */
function isLoss({ rel, isFolder }: UnreadableRow): boolean {
  return !!isFolder || /^[^/]+\.json$/.test(rel);
}

/** macOS puts a file "._name" beside each file on some drives. Without that file beside it, it is somebody's own. */
export function isSidecar(rel: string, names: ReadonlySet<string>): boolean {
  const name = basename(rel);
  return name.startsWith('._') && names.has(rel.slice(0, -name.length) + name.slice(2));
}

/** Answers how many of them went. */
export async function sweepAppleDouble(dir: string): Promise<number> {
  let removed = 0;
  const folders = [dir];
  for (let folder; (folder = folders.pop());) {
    try {
      const entries = readdirSync(folder, { withFileTypes: true });
      const names = new Set(entries.map(({ name }) => name));
      for (const entry of entries) {
        if (entry.isDirectory()) folders.push(join(folder, entry.name));
        else if (isSidecar(entry.name, names)) removed += removeSidecar(folder, entry.name);
      }
    } catch {
      // A folder that can't be listed keeps what it holds.
    }
    await new Promise(setImmediate);
  }
  return removed;
}

function removeSidecar(folder: string, name: string): number {
  try {
    rmSync(join(folder, name));
    return 1;
  } catch {
    return 0;
  }
}

/** Answers the path under which the backup stands from now on. */
function markUnfinished(bundle: string): string {
  try {
    renameSync(bundle, bundle + UNFINISHED);
    return bundle + UNFINISHED;
  } catch {
    return bundle;
  }
}

function writeManifest(bundle: string, fields: Record<string, unknown>): void {
  _atomicWriteSync(join(bundle, MANIFEST), JSON.stringify({ app: 'kinhaven', ...fields }, null, 2));
}

function at(now: () => number): { createdAt: string } {
  return { createdAt: new Date(now()).toISOString() };
}

/** As a date: a plain number before 1970 would be taken for now. */
async function setTime(path: string, ms: number): Promise<void> {
  const time = new Date(ms);
  await utimes(path, time, time).catch(() => undefined);
}

function familyNameOf(config: unknown): string {
  const name = (config as { familyName?: unknown } | null)?.familyName;
  return typeof name === 'string' ? name : '';
}

function sum(numbers: readonly number[]): number {
  return numbers.reduce((total, each) => total + each, 0);
}

function quietly(act: () => void): void {
  try {
    act();
  } catch {
    // The backup itself goes on.
  }
}
