import { build } from 'esbuild';
import { spawnSync } from 'node:child_process';
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { eachFile, FILES } from '../../shared/document/files';
import { defaultSettings } from '../../shared/settings';
import { copyWhole } from '../core/copying';
import { isCredentialFile } from './credentials';
import { runBundle } from './export-bundle';
import { prepareRestore, prepareTakeBack } from './restore';
import { putBackAfterCut, setAsideOf } from './set-aside';

const RELAY = 'https://relay.example';
const account = { relayUrl: RELAY, relayAccount: 'family' };
const vault = { 'relay-token': { username: 'family' } };
const settings = { ...defaultSettings, defaultRelay: RELAY };

let root: string;
let mia: string;
let ben: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'kh-restore-'));
  [mia, ben] = ['mia', 'ben’s folder'].map((user) => join(root, user, 'Kinhaven', 'kinhaven-data')) as [
    string,
    string,
  ];
  for (const dir of [mia, ben]) mkdirSync(dir, { recursive: true });
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

function put(dir: string, name: string, content: unknown): string {
  const path = join(dir, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content));
  return path;
}

const read = <Kept = unknown>(dir: string, name: string) =>
  JSON.parse(readFileSync(join(dir, name), 'utf8')) as Kept;

async function backUp(dataDir: string): Promise<string> {
  const drive = mkdtempSync(join(root, 'drive-'));
  const end = await runBundle({ dataDir, destRoot: drive });
  expect(end).toMatchObject({ ok: true, verified: true });
  return (end as { dest: string }).dest;
}

async function restore(
  bundle: string,
  dataDir: string,
  disk?: Parameters<typeof prepareRestore>[3],
  options = {},
) {
  const { answer, swap } = await prepareRestore(bundle, options, hostOf(dataDir), disk);
  swap?.();
  return answer;
}

const hostOf = (dataDir: string) => ({ dataDir, settings, now: () => 7, log: () => undefined });

test('on another computer every record finds its files again, and nothing leads out of the archive', async () => {
  const photo = (name: string) => put(mia, `archive/photos/2026/${name}`, name);
  const [swim, original, card, cake, letter, avatar, imported] = [
    'swim é.jpg',
    'o.jpg',
    'c.jpg',
    'r.jpg',
    'l.pdf',
    'k.jpg',
    'i.jpg',
  ].map(photo);
  const windows = 'C:\\Users\\Mia\\kinhaven-data\\archive\\photos\\2026\\swim é.jpg';
  const elsewhere = [
    '/home/mia/Pictures/a.jpg',
    'data:image/png;base64,AA',
    1,
    `${mia}/../../../../etc/passwd`,
    `${mia}/families/another/_secrets.enc`,
  ];
  put(mia, 'events.json', [
    { id: 'a', photo: swim, origPhoto: original, text: swim, attachment: { path: letter } },
    { id: 'b', photo: windows },
    ...elsewhere.map((other) => ({ photo: other })),
  ]);
  put(mia, 'lettersCards.json', { items: { c: { photo: card } } });
  put(mia, 'lists.json', { recipes: { items: [{ photo: pathToFileURL(cake!).href }] } });
  put(mia, 'family.json', [{ id: 'k', photo: avatar }]);
  put(mia, 'people.json', '{ damaged');
  put(mia, 'newsletterDrafts.json', { june: { items: [{ files: [swim, ''] }] } });
  put(mia, 'archive-index.json', { 'a::1::2': { src: '/home/mia/Pictures/i.jpg', dest: imported } });
  put(mia, 'import-index.json', { v: 2, hashes: { ab: { dest: imported }, cd: null } });
  const item = { id: 'i', st: 'queued', tiers: {}, kind: 'photo' };
  const run = { runId: 'ic-1234567', state: 'running', sent: {}, items: [{ ...item, path: imported }] };
  put(mia, 'import-cloud/ic-1234567.json', run);
  put(mia, 'import-cloud/ic-damaged.json', { runId: 'ic-damaged', items: [null] });
  put(mia, 'import-cloud/ic-1234567.log', '{"i":0,"p":{"poster":"/etc/passwd"}}\n');
  const part = { kind: 'dir', path: '/home/mia/Downloads', st: 'queued' };
  const memory = { i: '../../0', ext: 'x/../../../../evil', st: 'queued', tiers: {} };
  const memories = { kind: 'stream', runId: 'sr-1234567', state: 'running', items: [memory], parts: [part] };
  put(mia, 'snap-run/sr-1234567.json', memories);
  const bundle = await backUp(mia);
  renameSync(dirname(mia), join(root, 'gone'));

  expect(await restore(bundle, ben)).toMatchObject({
    needsConfirm: 'incomplete',
    error: expect.stringContaining(
      'That backup is damaged: the family’s records in its file people.json',
    ) as string,
  });
  const anyway = await restore(bundle, ben, undefined, { acceptIncomplete: true });
  expect(anyway).toMatchObject({ ok: true, skipped: 0, credentials: 'unpaired' });
  const here = (path: string | undefined) => path!.replace(mia, ben);
  expect(read(ben, 'events.json')).toEqual([
    { id: 'a', photo: here(swim), origPhoto: here(original), text: swim, attachment: { path: here(letter) } },
    { id: 'b', photo: here(swim) },
    ...['', 'data:image/png;base64,AA', 1, '', ''].map((photo) => ({ photo })),
  ]);
  expect(anyway).toMatchObject({ leftOut: 3 });
  const named: string[] = [];
  for (const key of ['lettersCards', 'lists', 'family'] as const)
    eachFile(FILES.stored[key], read(ben, `${key}.json`), (path) => void named.push(path));
  expect(named).toEqual([card, cake, avatar].map(here));
  expect(read(ben, 'archive-index.json')).toEqual({
    'a::1::2': { src: '/home/mia/Pictures/i.jpg', dest: here(imported) },
  });
  expect(read(ben, 'import-index.json')).toEqual({
    v: 2,
    hashes: { ab: { dest: here(imported) }, cd: null },
  });
  expect(read(ben, 'newsletterDrafts.json')).toEqual({ june: { items: [{ files: [here(swim), ''] }] } });
  // A parent sends it, or nobody does.
  expect(read(ben, 'import-cloud/ic-1234567.json')).toMatchObject({
    state: 'paused',
    items: [{ path: here(imported), poster: '' }],
  });
  expect(readFileSync(join(ben, 'import-cloud/ic-1234567.log'), 'utf8')).toBe('');
  expect(read(ben, 'snap-run/sr-1234567.json')).toMatchObject({
    state: 'paused',
    paused: true,
    parts: [{ kind: 'missing' }],
    items: [{ i: 0, ext: expect.stringMatching(/^[^/]+$/) as string }],
  });
  expect(readFileSync(join(ben, 'people.json'), 'utf8')).toBe('{ damaged');
  for (const path of [swim, original, card, cake, letter, avatar, imported])
    expect(existsSync(here(path))).toBe(true);
  const changed = (dir: string) => statSync(join(dir, 'events.json')).mtimeMs;
  expect(changed(ben)).toBeCloseTo(changed(join(bundle, 'kinhaven-data')), -1);
});

test('the computer stays who it is: with its own id and role, and its token only for the relay that it knows', async () => {
  put(mia, 'sync-meta.json', { ...account, deviceId: 'mia', folder: '/home/mia/Drive', relayPushed: ['m'] });
  put(mia, 'config.json', { setupComplete: true, familyName: 'Finch' });
  const bundle = await backUp(mia);
  const joined = { ...account, deviceId: 'ben', joinedViaInvite: true, visiting: true };
  const reset = () => {
    put(ben, 'sync-meta.json', joined);
    const own = { isCoParent: true, _toldPhonesAt: 7, _lostRecords: 'maybe' };
    put(ben, 'config.json', { setupComplete: true, ...own });
    put(ben, '_secrets.enc', vault);
  };

  reset();
  expect(await restore(bundle, ben)).toMatchObject({ credentials: 'kept' });
  const settled = {
    setupComplete: true,
    familyName: 'Finch',
    isCoParent: true,
    _lostRecords: 'maybe',
    _isPutBack: true,
  };
  const meta = { ...joined, relayPushed: ['m'] };
  expect(read(ben, 'sync-meta.json')).toEqual({ ...meta, replaces: 'mia', inherits: true });
  expect(read(ben, 'config.json')).toEqual({ ...settled, _lostRecords: 'gone' });
  expect(read(ben, '_secrets.enc')).toEqual(vault);

  // Whoever puts back an older state of this very computer wants it as it was.
  put(mia, 'sync-meta.json', { ...account, deviceId: 'ben', relayPushed: ['m'] });
  const older = await backUp(mia);
  reset();
  put(ben, 'sync-meta.json', { ...joined, replaces: 'mia' });
  await restore(older, ben);
  expect(read(ben, 'sync-meta.json')).toEqual(meta);
  expect(read(ben, 'config.json')).toEqual({ ...settled, _putBackAfter: 7 });
  // What has come in the meantime is wanted with what he takes back, and with a backup in the place of damaged settings.
  const [aside] = setAsideOf(ben);
  (await prepareTakeBack(aside!.path, hostOf(ben))).swap!();
  expect(read(ben, 'config.json')).toMatchObject({ _lostRecords: 'gone', _toldPhonesAt: 1 });
  put(ben, 'config.json', '{"setupComp');
  await restore(older, ben);
  expect(read(ben, 'config.json')).toMatchObject({ setupComplete: true, _lostRecords: 'gone' });

  // Whoever had the drive wrote another address into it.
  const stranger = { ...account, relayUrl: 'https://stranger.example', deviceId: 'mia' };
  put(join(bundle, 'kinhaven-data'), 'sync-meta.json', JSON.stringify(stranger).padEnd(500));
  put(join(bundle, 'kinhaven-data'), '_secrets.enc', vault);
  reset();
  expect(await restore(bundle, ben)).toMatchObject({ credentials: 'unpaired' });
  expect(existsSync(join(ben, '_secrets.enc'))).toBe(false);
  const there = { relayAccount: 'family', replaces: 'mia' };
  expect(read(ben, 'sync-meta.json')).toEqual({ ...there, deviceId: 'ben' });

  // A computer that never had an id makes one of its own.
  rmSync(join(ben, 'sync-meta.json'));
  await restore(bundle, ben);
  expect(read(ben, 'sync-meta.json')).toEqual(there);
});

test('parents who share a folder and have no account stay in step after a restore, but for another computer’s backup', async () => {
  const keys = { 'sync-key': { label: 'Family key' } };
  const meta = { deviceId: 'mia', folder: '/home/mia/Drive' };
  put(mia, 'sync-meta.json', meta);
  put(mia, '_secrets.enc', keys);
  const bundle = await backUp(mia);
  expect(await restore(bundle, mia)).toMatchObject({ credentials: 'kept' });
  expect([read(mia, 'sync-meta.json'), read(mia, '_secrets.enc')]).toEqual([meta, keys]);
  put(mia, 'sync-meta.json', { ...meta, deviceId: 'ben' });
  expect(await restore(bundle, mia)).toMatchObject({ credentials: 'unpaired' });
});

test('the families that this computer has left stay on it, with their keys', async () => {
  const left = (dir: string, name: string, text: string) => {
    put(dir, `families/${name}/sync-meta.json`, { ...account, relayAccount: name });
    put(dir, `families/${name}/_secrets.enc`, { 'relay-token': { username: name } });
    put(dir, `families/${name}/events.json`, [text]);
  };
  put(mia, 'sync-meta.json', account);
  left(mia, 'first', 'then');
  const bundle = await backUp(mia);
  left(mia, 'first', 'now');
  left(mia, 'second', 'here');
  expect(await restore(bundle, mia)).toMatchObject({ ok: true });
  const held = ['first', 'second'].map((name) => [
    read(mia, `families/${name}/events.json`),
    existsSync(join(mia, 'families', name, '_secrets.enc')),
  ]);
  expect(held).toEqual([
    [['then'], true],
    [['here'], true],
  ]);
});

test('a backup from home, put back while this computer is with another family, opens with the keys from home', async () => {
  const keys = { 'relay-token': { username: 'home' } };
  put(mia, 'sync-meta.json', { ...account, relayAccount: 'home' });
  put(mia, 'events.json', ['at home']);
  const bundle = await backUp(mia);
  put(ben, 'sync-meta.json', account);
  put(ben, '_secrets.enc', vault);
  put(ben, 'families/home/sync-meta.json', { ...account, relayAccount: 'home' });
  put(ben, 'families/home/_secrets.enc', keys);
  expect(await restore(bundle, ben)).toMatchObject({ credentials: 'kept' });
  expect([read(ben, 'events.json'), read(ben, '_secrets.enc')]).toEqual([['at home'], keys]);
});

test('a backup whose copy on another drive broke off says how much of it is there', async () => {
  const files = Array.from({ length: 5 }, (_, i) => put(mia, `archive/${i}.jpg`, `photo ${i}`));
  const bundle = await backUp(mia);
  const copy = join(root, 'copied by hand');
  const asks = (words: string) => ({
    needsConfirm: 'incomplete',
    error: expect.stringContaining(words) as string,
  });
  cpSync(bundle, copy, { recursive: true });
  const inCopy = files.map((file) => file.replace(mia, join(copy, 'kinhaven-data')));
  truncateSync(inCopy[4]!, 1);
  expect(await restore(copy, ben)).toMatchObject(
    asks('damaged: some of its photos or other files are cut short'),
  );
  rmSync(inCopy[4]!);
  rmSync(inCopy[3]!);
  // macOS puts one of these beside each file on some drives.
  for (const file of inCopy.slice(0, 3)) put(dirname(file), `._${file.slice(-5)}`, 'sidecar');
  expect(await restore(copy, ben)).toMatchObject(asks('it holds 3 of 5 files'));
  expect(await restore(bundle, ben)).toMatchObject({ ok: true, files: 5 });
});

test('what a link in a backup leads to stays where it is, and a parent hears of it before anything is replaced', async () => {
  const pictures = join(root, 'mia', 'Pictures');
  const own = put(pictures, 'sea/a.jpg', 'her own photo');
  put(mia, 'events.json', [{ id: 'm', photo: put(mia, 'archive/photos/m.jpg', 'a moment') }]);
  const bundle = await backUp(mia);
  const changed = join(bundle, 'kinhaven-data');
  put(ben, '_secrets.enc', vault);
  symlinkSync(join(ben, '_secrets.enc'), join(changed, 'archive', 'keys.jpg'));
  symlinkSync(pictures, join(changed, 'archive', 'more'));
  symlinkSync('photos/m.jpg', join(changed, 'archive', 'inside.jpg'));
  expect(await restore(bundle, ben)).toMatchObject({
    needsConfirm: 'incomplete',
    error: expect.stringMatching(/^2 files there are only links to files in .*kh-restore-\w+\. /) as string,
  });
  expect(existsSync(join(ben, 'events.json'))).toBe(false);
  const anyway = { acceptIncomplete: true };
  expect(await restore(bundle, ben, undefined, anyway)).toMatchObject({ ok: true, files: 3, leftOut: 2 });
  expect(readdirSync(join(ben, 'archive')).sort()).toEqual(['inside.jpg', 'photos']);

  // A copy of the data folder, made by hand: an earlier version had linked the family's photo folder.
  const copy = join(root, 'drive', 'kinhaven-data');
  cpSync(mia, copy, { recursive: true });
  const library = ['a', 'gone'].map((name) => join(copy, 'archive', 'photos', 'imported', `${name}.jpg`));
  mkdirSync(dirname(library[0]!));
  symlinkSync(own, library[0]!);
  symlinkSync(join(pictures, 'sea', 'gone.jpg'), library[1]!);
  const row = (dest: string) => ({ src: own, dest: dest.replace(copy, mia) });
  put(copy, 'archive-index.json', { a: row(library[0]!), m: row(join(copy, 'archive', 'photos', 'm.jpg')) });
  expect(await restore(copy, ben)).toMatchObject({
    error: expect.stringContaining(`2 files there are only links to files in ${dirname(own)}.`) as string,
  });
  expect(await restore(copy, ben, undefined, anyway)).toMatchObject({ ok: true, skipped: 0, leftOut: 2 });
  // Where that folder is there, its photos are taken in anew, and no other twice.
  expect(Object.keys(read<object>(ben, 'archive-index.json'))).toEqual(['m']);
});

test('nothing that somebody has laid into a backup gets out of the data folder, or into this computer’s place', async () => {
  put(mia, 'sync-meta.json', account);
  put(mia, 'events.json', []);
  const bundle = await backUp(mia);
  const inner = join(bundle, 'kinhaven-data');
  const foreign = '..\\..\\autostart\\photos.jpg';
  put(inner, foreign, 'a program');
  put(inner, '_secrets.enc', vault);
  put(inner, 'families/other/_secrets.enc', vault);
  for (const folder of [bundle, inner]) {
    expect(await restore(folder, ben)).toMatchObject({ ok: true, credentials: 'unpaired' });
    expect(readdirSync(join(root, 'ben’s folder'), { recursive: true })).not.toContain('autostart');
    expect(readdirSync(ben, { recursive: true }).map(String).filter(isCredentialFile)).toEqual([]);
  }
  // Nor does the next backup fetch what the name leads to.
  put(join(ben, '..', '..', 'autostart'), 'photos.jpg', 'his own');
  const next = await backUp(ben);
  const held = readdirSync(next, { recursive: true, encoding: 'utf8' }).filter((name) =>
    name.endsWith('.jpg'),
  );
  expect(held.map((name) => readFileSync(join(next, name), 'utf8'))).toEqual(['a program', 'a program']);

  put(mia, '_secrets.enc', vault);
  expect(await restore(inner, mia)).toMatchObject({ credentials: 'kept' });
  expect(read(mia, '_secrets.enc')).toEqual(vault);
});

test('a backup that lacks a record isn’t whole because a system has put files of its own there', async () => {
  put(mia, 'events.json', []);
  put(mia, 'config.json', {});
  const bundle = await backUp(mia);
  const inner = join(bundle, 'kinhaven-data');
  for (const name of ['.DS_Store', 'Thumbs.db', 'desktop.ini']) put(inner, name, 'x'.repeat(99));
  rmSync(join(inner, 'events.json'));
  expect(await restore(bundle, ben)).toMatchObject({ needsConfirm: 'incomplete' });
  put(inner, 'a parent’s own note.txt', 'x');
  expect(await restore(bundle, ben)).toMatchObject({
    error: expect.stringContaining('its file events.json can’t be read') as string,
  });
  put(inner, 'events.json', []);
  expect(await restore(bundle, ben)).toMatchObject({ ok: true, files: 3 });
  expect(readdirSync(ben).sort()).toEqual(['a parent’s own note.txt', 'config.json', 'events.json']);
});

test('a backup that has no room here is refused before its first byte', async () => {
  put(mia, 'archive/film.mp4', 'x'.repeat(3000));
  const bundle = await backUp(mia);
  let copies = 0;
  const copy: typeof copyWhole = (from, to) => (copies++, copyWhole(from, to));
  expect(await restore(bundle, ben, { copy, free: async () => 3000 })).toEqual({
    ok: false,
    error:
      'This computer has 1 MB free and that backup needs about 1 MB. Nothing was changed: what was on this computer is exactly as it was. Make some room and try again.',
  });
  expect(copies).toBe(0);
  expect(readdirSync(dirname(ben))).toEqual(['kinhaven-data']);
});

test('killed between its two renames, a restore gives the family’s data back at the next start', async () => {
  put(mia, 'events.json', ['restored']);
  const bundle = await backUp(mia);
  put(ben, 'events.json', ['here']);
  const program = join(root, 'restorer.mjs');
  await build({
    stdin: {
      resolveDir: import.meta.dirname,
      contents: `
        import fs from 'node:fs';
        import { syncBuiltinESMExports } from 'node:module';
        import { prepareRestore } from './restore';
        const [dataDir, bundle] = process.argv.slice(2);
        const host = { dataDir, settings: {}, now: Date.now, log() {} };
        const { swap } = await prepareRestore(bundle, {}, host);
        const { renameSync } = fs;
        fs.renameSync = (from, to) => {
          if (to === dataDir) process.kill(process.pid, 'SIGKILL');
          renameSync(from, to);
        };
        syncBuiltinESMExports();
        swap();`,
    },
    outfile: program,
    bundle: true,
    platform: 'node',
    format: 'esm',
    external: ['sharp'],
  });
  expect(spawnSync(process.execPath, [program, ben, bundle], { stdio: 'inherit' }).signal).toBe('SIGKILL');
  expect(existsSync(ben)).toBe(false);
  putBackAfterCut(ben);
  expect(read(ben, 'events.json')).toEqual(['here']);

  // Who removed the data folder by hand wants to begin anew.
  rmSync(`${ben}.restoring`, { recursive: true });
  renameSync(ben, `${ben}.pre-restore-5`);
  putBackAfterCut(ben);
  expect(existsSync(ben)).toBe(false);
});
