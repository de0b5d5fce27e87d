import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { link } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { FinishedBackup } from '../../shared/bridge/backup';
import { testArchive, type TestArchive } from '../archive/test-archive';
import { backupChannels } from './backup';
import { CopyFailure, copyWhole } from '../core/copying';
import { createDestinations } from './destinations';
import { isCredentialFile } from './credentials';
import { runBundle, type BundleOptions } from './export-bundle';
import { checkRoom, existingBackups, explainFailure, walkDir, type UnreadableRow } from './preflight';

const MARKER = '⚠️ INCOMPLETE — read me first.txt';
const START = +new Date(2026, 7, 15, 9, 12, 33);
const taken = new Date(1965, 5, 14, 8, 55);

let here: TestArchive;
let drive: string;
let picked: string | null;
let clock: number;
beforeEach(() => {
  clock = START;
  const shell = {
    pickFolder: async () => picked,
    relaunchAfterExit: () => undefined,
    alert: async () => undefined,
    openPath: async () => '',
  };
  here = testArchive({ now: () => clock, shell });
  drive = here.outside;
  picked = drive;
  put(
    'events.json',
    JSON.stringify([
      { id: 'm', ts: taken.toISOString(), text: 'First swim', photo: put('archive/a.jpg', 'a photo') },
    ]),
  );
  put('sync-meta.json', '{"relayAccount":"family"}');
  put('_secrets.enc', '{"relay-token":{"username":"family"}}');
  put('archive/copy.jpg', 'a photo');
  put('archive/b.mp4', 'a video');
});
afterEach(() => {
  vi.unstubAllEnvs();
  here.remove();
});

function put(name: string, text: string, dir = here.host.dataDir): string {
  const path = join(dir, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
  return path;
}

const run = (options: Partial<BundleOptions> = {}) =>
  runBundle({ dataDir: here.host.dataDir, destRoot: drive, now: () => clock, ...options });
const made = async (options?: Partial<BundleOptions>) => (await run(options)) as FinishedBackup;
const manifestOf = (bundle: string): Record<string, unknown> =>
  JSON.parse(readFileSync(join(bundle, 'backup-manifest.json'), 'utf8')) as Record<string, unknown>;

/** Every file below a folder with its content. */
async function contentOf(dir: string): Promise<Record<string, string>> {
  const rows = await walkDir(dir);
  return Object.fromEntries(rows.map(({ rel, abs }) => [rel, readFileSync(abs, 'utf8')]));
}

test('a backup holds all but the keys, the photos by date as the same files, and says so only after reading it back', async () => {
  symlinkSync(join(drive, 'moved-away.jpg'), join(here.host.dataDir, 'archive', 'linked.jpg'));
  put('archive/._a.jpg', 'a sidecar of macOS');
  put('archive/Thumbs.db', 'a note of Windows');
  const progress = new Set<string>();
  const end = await made({ onProgress: ({ phase }) => progress.add(phase) });
  expect(end).toMatchObject({
    ok: true,
    dest: join(drive, 'Kinhaven Backup 2026-08-15 09.12.33'),
    files: 5,
    readable: 'link',
    readableFiles: 2,
    duplicates: 1,
    skipped: 1,
    verified: true,
  });
  expect([...progress]).toEqual(['copy', 'readable', 'verify']);
  const left = ['_secrets.enc', 'archive/._a.jpg', 'archive/Thumbs.db'];
  const kept = await contentOf(here.host.dataDir);
  for (const name of left) delete kept[name];
  const mirror = join(end.dest, 'kinhaven-data');
  expect(await contentOf(mirror)).toEqual(kept);

  const photo = join(end.dest, 'Photos by date', '1965', '1965-06 June', '1965-06-14 0855 — First swim.jpg');
  expect(statSync(photo).ino).toBe(statSync(join(mirror, 'archive', 'a.jpg')).ino);
  expect(statSync(photo).mtime).toEqual(taken);
  expect(readdirSync(end.dest).sort()).toEqual(
    [
      'Photos by date',
      'READ ME — how to restore.txt',
      'Your archive.html',
      'backup-manifest.json',
      'kinhaven-data',
    ].sort(),
  );
  expect(manifestOf(end.dest)).toMatchObject({
    complete: true,
    verified: { files: 5, expectedFiles: 5 },
    duplicatesLeftOut: [{ rel: 'archive/copy.jpg', dupOf: 'archive/a.jpg' }],
    unreadable: [{ rel: 'archive/linked.jpg', why: 'the original file is gone' }],
  });

  // Two in one second would be one heap; the next one is a whole backup of its own.
  expect(await run()).toMatchObject({
    ok: false,
    error: expect.stringContaining('this exact second') as string,
  });
  // In the morning it is still yesterday in Greenwich.
  vi.stubEnv('TZ', 'Australia/Brisbane');
  clock = Date.UTC(2026, 7, 15, 22);
  const next = await made({ isExternal: () => true });
  expect(next).toMatchObject({ verified: true, files: 5, priorBackups: 1 });
  expect(basename(next.dest)).toBe('Kinhaven Backup 2026-08-16 08.00.00');
  // On a drive the next computer has to read it; here other people have accounts too.
  const mode = ({ dest }: FinishedBackup) => statSync(dest).mode & 0o077;
  expect([mode(end), mode(next) > 0]).toEqual([0, true]);
  expect(existingBackups(drive).map(({ path }) => path)).toEqual([end.dest, next.dest]);
});

test('what is left of a deleted moment, as a newsletter shows it, is no photo of the family’s any more', async () => {
  const [shown, marked, missing, chosen, again] = ['shown', 'marked', 'missing', 'chosen', 'again'].map(
    (name) => put(`archive/${name}.jpg`, name),
  ) as [string, string, string, string, string];
  const item = (file: string, id?: string) => ({ id, files: [file] });
  const items = [
    item(shown, 'shown'),
    item(marked, 'marked'),
    item(missing, 'missing'),
    item(chosen),
    item(again, 'again'),
  ];
  put('newsletters.json', JSON.stringify([{ id: 'june', items }]));
  const drafted = { items: [item(put('archive/drafted.jpg', 'drafted'), 'drafted')] };
  put('newsletterDrafts.json', JSON.stringify({ july: drafted }));
  for (const [eventId, path] of [
    ['shown', shown],
    ['again', again],
  ] as const)
    expect(await here.ask['media:purge-deleted']({ eventId, paths: [path] })).toEqual({
      ok: true,
      removed: [],
      kept: [{ path, why: 'claimed' }],
    });
  // Nor is the scan of a record that a phone made private.
  const _filesLeft = { record: { photo: put('archive/scan.jpg', 'scan') } };
  const [_gone, deletedMoments] = [{ shown: 1, again: 2, drafted: 3 }, { marked: 4 }];
  put('config.json', JSON.stringify({ _gone, deletedMoments, _filesLeft }));
  // A phone brought that one back from its bin.
  put('events.json', JSON.stringify([{ id: 'again', photo: again, text: 'Back' }]));
  const { dest } = await made();
  const laidOut = Object.values(await contentOf(join(dest, 'Photos by date')));
  expect(laidOut.sort()).toEqual(['a photo', 'a video', 'again', 'chosen', 'missing']);
  expect(Object.keys(await contentOf(join(dest, 'kinhaven-data')))).toContain('archive/shown.jpg');
});

test('what comes home while a backup runs is in it, and what is only half here isn’t', async () => {
  put('archive/half.mp4.tmp-77', 'half a vid');
  const copy = async (from: string, to: string) => {
    if (from.endsWith('events.json')) {
      const clip = put('archive/videos/clip.mp4', 'a clip');
      writeFileSync(from, JSON.stringify([{ id: 'late', video: clip }]));
    }
    return copyWhole(from, to);
  };
  const end = await made({ drive: { copy, link } });
  expect(end).toMatchObject({ verified: true, files: 6, skipped: 0 });
  const held = await contentOf(join(end.dest, 'kinhaven-data'));
  expect(held).toMatchObject({ 'archive/videos/clip.mp4': 'a clip' });
  expect(held).not.toHaveProperty('archive/half.mp4.tmp-77');
});

test('a drive without links gets second copies, or only the page when there is no room for them', async () => {
  const noLinks = async () => Promise.reject(Object.assign(new Error(), { code: 'EPERM' }));
  const copies = await made({ drive: { copy: copyWhole, link: noLinks } });
  expect(copies).toMatchObject({
    readable: 'copy',
    fellBackFrom: 'link',
    readableWhy: 'EPERM',
    readableFiles: 2,
  });
  clock += 1000;
  const full = async (from: string, to: string) => {
    if (to.includes('Photos by date'))
      throw new CopyFailure('to', Object.assign(new Error(), { code: 'ENOSPC' }));
    return copyWhole(from, to);
  };
  const page = await made({ drive: { copy: full, link: noLinks } });
  expect(page).toMatchObject({
    verified: true,
    readable: 'page',
    fellBackFrom: 'copy',
    readableWhy: 'ENOSPC',
  });
  expect(existsSync(join(page.dest, 'Photos by date'))).toBe(false);
  expect(readFileSync(join(page.dest, 'Your archive.html'), 'utf8')).toContain(
    'href="kinhaven-data/archive/a.jpg"',
  );
});

test('a full drive keeps what copied, under a name and with a note that say it isn’t all', async () => {
  const copy = async (from: string, to: string) => {
    if (to.endsWith('events.json'))
      throw new CopyFailure('to', Object.assign(new Error(), { code: 'ENOSPC' }));
    return copyWhole(from, to);
  };
  const end = await run({ drive: { copy, link } });
  const dest = join(drive, 'Kinhaven Backup 2026-08-15 09.12.33 (INCOMPLETE)');
  const { why, fix } = explainFailure('ENOSPC');
  expect(end).toMatchObject({ ok: false, incomplete: true, dest, code: 'ENOSPC', error: `${why} ${fix}` });
  expect(manifestOf(dest)).toMatchObject({ complete: false, stoppedBecause: 'ENOSPC', filesExpected: 5 });
  expect(readFileSync(join(dest, MARKER), 'utf8')).toContain(why);
});

test('no parent is told to delete the only whole backup of a full drive', async () => {
  await made();
  const film = put('archive/film.mp4', '');
  const refused = async () => {
    clock += 1000;
    truncateSync(film, 2 ** 43);
    const answer = (await run()) as { error: string };
    truncateSync(film);
    return answer.error;
  };
  expect(await refused()).toMatch(/holds 1 Kinhaven backup .* keep it until there is a newer one/);
  clock += 1000;
  const { dest } = await made();
  expect(await refused()).toMatch(/holds 2 Kinhaven backups .* deleting the oldest would make room\.$/);
  rmSync(join(dest, 'backup-manifest.json'));
  expect(await refused()).toContain(
    `“${basename(dest)}” didn’t finish, so deleting that one would make room`,
  );
});

test('a drive that is pulled out ends the backup in words, and what is on it calls itself unfinished', async () => {
  const elsewhere = `${drive}-unplugged`;
  const end = await run({
    onProgress: ({ phase }) => phase === 'copy' && !existsSync(elsewhere) && renameSync(drive, elsewhere),
  });
  expect(end).toMatchObject({
    ok: false,
    code: 'ENOENT',
    error: expect.stringMatching(/^The drive disappeared/) as string,
  });
  expect(existsSync(drive)).toBe(false);
  const [left] = existingBackups(elsewhere);
  expect(existsSync(join(left!.path, MARKER))).toBe(true);
  expect(manifestOf(left!.path)).toMatchObject({ complete: false });
});

test('nothing is called verified when the drive gives back something else, or a record of the family’s is missing', async () => {
  const broken = async (from: string, to: string) => {
    const copied = await copyWhole(from, to);
    if (to.endsWith('b.mp4')) writeFileSync(to, 'a vide0');
    return copied;
  };
  const end = await made({ drive: { copy: broken, link } });
  expect(end).toMatchObject({ ok: true, verified: false });
  expect(existsSync(join(end.dest, MARKER))).toBe(true);
  expect(manifestOf(end.dest)).toMatchObject({ complete: false });
  expect(readFileSync(join(end.dest, 'READ ME — how to restore.txt'), 'utf8')).toContain(
    'PLEASE RUN THIS AGAIN',
  );

  const unreadable = (name: string) => async (from: string, to: string) => {
    if (from.endsWith(name)) throw new CopyFailure('from', Object.assign(new Error(), { code: 'EIO' }));
    return copyWhole(from, to);
  };
  put('inbox/m1.json', '{}');
  for (const [name, verified] of [
    ['a.jpg', true],
    ['events.json', false],
    ['inbox/m1.json', false],
  ] as const) {
    clock += 1000;
    expect(await made({ drive: { copy: unreadable(name), link } })).toMatchObject({
      ok: true,
      skipped: 1,
      verified,
      readable: 'link',
    });
  }
  // An e-mail that is deleted meanwhile is missing to nobody, however far the backup had come.
  clock += 1000;
  symlinkSync('nowhere', join(here.host.dataDir, 'inbox/m2.json'));
  const deleted = async (from: string, to: string) => {
    if (from.endsWith('m1.json')) rmSync(from);
    return copyWhole(from, to);
  };
  expect(await made({ drive: { copy: deleted, link } })).toMatchObject({ skipped: 0, verified: true });
});

test('whoever chooses an earlier backup for the next one gets it beside that one', async () => {
  const first = await made();
  for (const chosen of ['', 'kinhaven-data/archive', 'Photos by date']) {
    clock += 1000;
    expect(dirname((await made({ destRoot: join(first.dest, chosen) })).dest)).toBe(drive);
  }
});

test('in a cloud’s folder a backup takes no more room than the archive', async () => {
  const { 'backup:run': backUp } = backupChannels(
    here.host,
    createDestinations({ ...here.host, home: drive }),
  );
  const dest = join(drive, 'Dropbox', 'Family');
  mkdirSync(dest, { recursive: true });
  expect(await backUp({ dest })).toMatchObject({ verified: true, readable: 'off', media: 2 });
  expect(await backUp({ dest: drive })).toMatchObject({ readable: 'link' });
});

test('a backup is refused before a byte is written', async () => {
  expect(await run({ destRoot: join(here.host.dataDir, 'archive') })).toMatchObject({
    ok: false,
    error: expect.stringContaining('part of the archive itself') as string,
  });
  expect(await run({ destRoot: join(drive, 'gone') })).toMatchObject({ ok: false, code: 'ENOENT' });
  expect(readdirSync(drive)).toEqual([]);
  expect([102, 101].map((free) => checkRoom(free, 100, 'link').ok)).toEqual([true, false]);
  expect([204, 203].map((free) => checkRoom(free, 100, 'copy').ok)).toEqual([true, false]);
  expect(checkRoom(null, 100, 'copy').ok).toBe(true);
});

test('no file of the keys is ever copied, nor what was set aside of them', () => {
  const keys = [
    '_secrets.enc',
    'a/_machine.key',
    '_machine.key.enc',
    '_secrets.enc.unreadable-1',
    '_secrets.enc.tmp-7',
    '_machine.old.unreadable-12',
  ];
  expect(keys.filter((name) => !isCredentialFile(name))).toEqual([]);
  expect(['_secrets.jpg', 'events.json', '_machine.key/a.jpg'].filter(isCredentialFile)).toEqual([]);
});

test('the walk ends where a link leads back, and goes on where one leads nowhere', async () => {
  symlinkSync(here.host.dataDir, join(here.host.dataDir, 'archive', 'round'));
  symlinkSync('nowhere', join(here.host.dataDir, 'archive', 'lost'));
  const bad: UnreadableRow[] = [];
  expect(await walkDir(`${here.host.dataDir}/`, [], undefined, bad)).toHaveLength(6);
  expect(bad).toMatchObject([{ rel: 'archive/lost', why: 'the original file is gone' }]);
  expect(await walkDir(join(drive, 'gone'), [], undefined, bad)).toEqual([]);
  expect(bad.at(-1)).toMatchObject({ rel: '', why: 'ENOENT' });
});

test('a restore takes the place of the data in one step, keeps the old ones, and this computer stays connected', async () => {
  const exit = vi.fn<() => void>();
  const channels = backupChannels(here.host, createDestinations(here.host), exit);
  const end = (await channels['backup:run']()) as FinishedBackup;
  expect(here.events).toContainEqual(['backup:progress', expect.objectContaining({ phase: 'verify' })]);
  expect(await channels['backup:reveal'](end.dest)).toBe(true);
  // A program that somebody sent would run.
  expect(await channels['backup:reveal'](join(end.dest, 'kinhaven-data'))).toBe(false);
  put('kinhaven-data/._events.json', 'sidecar', end.dest);
  utimesSync(join(end.dest, 'kinhaven-data', 'sync-meta.json'), taken, taken);
  const before = await contentOf(here.host.dataDir);

  put('events.json', '[]');
  put('archive/new.jpg', 'new');
  const after = await contentOf(here.host.dataDir);
  picked = end.dest;
  expect(await channels['backup:restore']()).toMatchObject({ files: 5, skipped: 0, credentials: 'kept' });
  // Until the app has ended, a second one would take the first one's files from under it.
  expect(await channels['backup:restore']()).toMatchObject({ ok: false });
  // The app still runs and saves.
  put('events.json', '["late"]');
  await vi.waitFor(() => expect(exit).toHaveBeenCalledOnce());
  expect(await contentOf(here.host.dataDir)).toEqual(before);
  expect(statSync(join(here.host.dataDir, 'sync-meta.json')).mtime).toEqual(taken);
  const late = { ...after, 'events.json': '["late"]' };
  const aside = `${here.host.dataDir}.pre-restore-${START}`;
  expect(await contentOf(aside)).toEqual(late);

  // It was the wrong backup.
  const again = backupChannels(here.host, createDestinations(here.host), exit);
  expect(await again['backup:set-aside']()).toMatchObject([{ at: START, path: aside }]);
  expect(await again['backup:reveal'](aside)).toBe(true);
  expect(await again['backup:take-back'](drive)).toMatchObject({ ok: false });
  expect(await again['backup:take-back'](aside)).toMatchObject({ ok: true, credentials: 'kept' });
  await vi.waitFor(() => expect(exit).toHaveBeenCalledTimes(2));
  expect(await contentOf(here.host.dataDir)).toEqual(late);
  expect((await again['backup:set-aside']()).map(({ path }) => path)).toEqual([
    `${here.host.dataDir}.pre-restore-${START + 1}`,
  ]);
  expect(readdirSync(dirname(here.host.dataDir))).toHaveLength(2);
});

test('a folder that was set aside is named by all the families in it', async () => {
  const aside = `${here.host.dataDir}.pre-restore-5`;
  put('config.json', '{"isCoParent":true}', aside);
  put('family.json', '[{"id":"b1","name":"Tim"}]', aside);
  put('families/home/config.json', '{}', aside);
  put('families/home/family.json', '[{"id":"k1","name":"Ava"}]', aside);
  const channels = backupChannels(here.host, createDestinations(here.host), vi.fn<() => void>());
  const families = [
    { children: ['Tim'], own: false },
    { children: ['Ava'], own: true },
  ];
  expect(await channels['backup:set-aside']()).toEqual([{ at: 5, path: aside, families }]);
});

test('a restore changes nothing when it was closed, is no backup, is unfinished or breaks off', async () => {
  const exit = vi.fn<() => void>();
  const channels = backupChannels(here.host, createDestinations(here.host), exit);
  const end = (await channels['backup:run']()) as FinishedBackup;
  const before = await contentOf(here.host.dataDir);
  const restoreOf = (path: string | null) => {
    picked = path;
    return channels['backup:restore']();
  };
  const asks = (words: string) => ({
    ok: false,
    needsConfirm: 'incomplete',
    error: expect.stringContaining(words) as string,
  });
  expect(await restoreOf(null)).toEqual({ ok: false, canceled: true });
  expect(await restoreOf(join(end.dest, 'Photos by date'))).toMatchObject({
    error: expect.stringContaining('doesn’t look like a Kinhaven backup') as string,
  });
  expect(await restoreOf(here.host.dataDir)).toMatchObject({ ok: false });

  const marked = `${end.dest} (INCOMPLETE)`;
  renameSync(end.dest, marked);
  expect(await restoreOf(marked)).toMatchObject(asks('That backup didn’t finish. Restoring'));
  const manifest = join(marked, 'backup-manifest.json');
  writeFileSync(manifest, '{"complete":false,"filesCopied":1200,"filesExpected":3400}');
  renameSync(marked, end.dest);
  const counts = `it holds ${(1200).toLocaleString()} of ${(3400).toLocaleString()} files.`;
  expect(await restoreOf(end.dest)).toMatchObject(asks(counts));
  rmSync(join(end.dest, 'backup-manifest.json'));
  expect(await restoreOf(end.dest)).toMatchObject(asks('can’t be confirmed as finished'));

  const { prepareRestore } = await import('./restore');
  let copies = 0;
  const cut = async (from: string, to: string) => {
    if (++copies === 3) throw new CopyFailure('from', Object.assign(new Error(), { code: 'EIO' }));
    return copyWhole(from, to);
  };
  const disk = { copy: cut, free: async () => null };
  const broken = await prepareRestore(end.dest, { acceptIncomplete: true }, here.host, disk);
  expect(broken).toEqual({
    answer: { ok: false, error: expect.stringContaining('stopped after 2 files') as string },
  });
  expect(await contentOf(here.host.dataDir)).toEqual(before);
  expect(readdirSync(dirname(here.host.dataDir))).toEqual(['kinhaven-data']);
  expect(exit).not.toHaveBeenCalled();

  // A power cut leaves what was copied until then, and the next start removes it.
  mkdirSync(`${here.host.dataDir}.restoring`);
  backupChannels(here.host, createDestinations(here.host), exit);
  await vi.waitFor(() => expect(readdirSync(dirname(here.host.dataDir))).toEqual(['kinhaven-data']));
});
