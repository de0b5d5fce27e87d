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
import { runBundle } from './export-bundle';
import { prepareRestore, putBackAfterCut } from './restore';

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
  const { answer, swap } = await prepareRestore(bundle, options, { dataDir, settings, now: () => 7 }, disk);
  swap?.();
  return answer;
}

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
  put(mia, 'import-cloud/ic-1.json', { items: [{ path: imported }] });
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
    ...elsewhere.map((other) => ({ photo: other })),
  ]);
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
  expect(read(ben, 'import-cloud/ic-1.json')).toEqual({ items: [{ path: here(imported) }] });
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
  const joined = { ...account, deviceId: 'ben', joinedViaInvite: true, coParentDevice: true };
  const reset = () => {
    put(ben, 'sync-meta.json', joined);
    put(ben, 'config.json', { setupComplete: true, isCoParent: true, _toldPhonesAt: 7 });
    put(ben, '_secrets.enc', vault);
  };

  reset();
  expect(await restore(bundle, ben)).toMatchObject({ credentials: 'kept' });
  expect(read(ben, 'sync-meta.json')).toEqual({ ...joined, relayPushed: ['m'] });
  expect(read(ben, 'config.json')).toEqual({
    setupComplete: true,
    familyName: 'Finch',
    isCoParent: true,
    _putBackAfter: 7,
  });
  expect(read(ben, '_secrets.enc')).toEqual(vault);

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
  expect(await restore(copy, ben)).toMatchObject(asks('That backup didn’t finish. Restoring'));
  rmSync(inCopy[4]!);
  rmSync(inCopy[3]!);
  // macOS puts one of these beside each file on some drives.
  for (const file of inCopy.slice(0, 3)) put(dirname(file), `._${file.slice(-5)}`, 'sidecar');
  expect(await restore(copy, ben)).toMatchObject(asks('it holds 3 of 5 files'));
  expect(await restore(bundle, ben)).toMatchObject({ ok: true, files: 5 });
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
        const host = { dataDir, settings: {}, now: Date.now };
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
