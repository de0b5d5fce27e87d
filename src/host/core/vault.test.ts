import {
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createFakeKeystore, type FakeKeystore } from '../../shell/keystore-fake';
import { createVault, secretsChannels, type Vault } from './vault';

const KEY = Buffer.alloc(32, 5);
const log = vi.fn<(kind: string, detail: unknown) => void>();
let dir: string;
let dataDir: string;
let keystore: FakeKeystore;
let time: number;

beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'kh-vault-'));
  dataDir = join(dir, 'kinhaven-data');
  mkdirSync(dataDir);
  keystore = createFakeKeystore(join(dir, 'keystore'));
  time = 1_000_000;
  log.mockClear();
  vi.spyOn(console, 'log').mockReturnValue();
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(dir, { recursive: true, force: true });
});

/** Each launch is far enough from the last for the keystore to be asked again. */
async function launch(): Promise<Vault> {
  const vault = createVault({ dataDir, log, now: () => (time += 10_000), keystore });
  await vault.opened();
  return vault;
}
/** Launched, and asked to keep a secret. */
async function unlocked(): Promise<Vault> {
  const vault = await launch();
  await vault.unlock();
  return vault;
}
const files = () => readdirSync(dataDir).filter((name) => name !== 'logs');
const contents = () =>
  Object.fromEntries(files().map((name) => [name, readFileSync(join(dataDir, name), 'latin1')]));
const modes = () => files().map((name) => (statSync(join(dataDir, name)).mode & 0o777).toString(8));
const aside = () =>
  files()
    .filter((name) => name.includes('.unreadable-'))
    .map((name) => name.replace(/\d+$/, ''));

test('keeps secrets for their owner only; a copy of the data folder opens nothing', async () => {
  const vault = await unlocked();
  vault._setSyncKey(KEY);
  writeFileSync(join(dataDir, '_secrets.enc'), readFileSync(join(dataDir, '_secrets.enc')), { mode: 0o644 });
  vault.writeSecret('relay-token', { username: 'acc', password: 'tökén' });
  expect([files(), modes()]).toEqual([
    ['_machine.key.enc', '_secrets.enc'],
    ['600', '600'],
  ]);
  const later = await launch();
  expect([later._syncKey(), later.readSecret('relay-token')?.password]).toEqual([KEY, 'tökén']);
  expect(JSON.stringify(contents())).not.toContain(KEY.toString('base64'));

  keystore = createFakeKeystore(join(dir, 'elsewhere'));
  expect((await launch())._syncKey()).toBeNull();
});

test('the page sets, lists and deletes entries, and sees a password only when it asks for one', async () => {
  const answer = secretsChannels(await launch());
  await answer['secrets:set']({ service: 'email-imap', username: 'mum', password: 'pw' });
  const entry = {
    service: 'email-imap',
    label: 'email-imap',
    username: 'mum',
    updatedAt: expect.any(String) as string,
  };
  expect(answer['secrets:list']()).toEqual([entry]);
  expect(await answer['secrets:get']({ service: 'email-imap' })).toEqual({ ...entry, password: 'pw' });
  expect(await answer['secrets:get']({ service: 'constructor' })).toBeNull();
  for (let turn = 0; turn < 2; turn++)
    expect(answer['secrets:delete']({ service: 'email-imap' })).toEqual({ ok: true });
  expect(answer['secrets:list']()).toEqual([]);
});

test('without a keystore the key lies in a file, and moves into the keystore that comes later', async () => {
  keystore.mode = 'absent';
  (await unlocked())._setSyncKey(KEY);
  expect([files(), modes()]).toEqual([
    ['_machine.key', '_secrets.enc'],
    ['600', '600'],
  ]);

  // It comes, but doesn't answer yet: the file goes on serving, and moves once there is an answer.
  keystore.mode = 'locked';
  const vault = await launch();
  expect([vault._syncKey(), files()]).toEqual([KEY, ['_machine.key', '_secrets.enc']]);
  keystore.mode = 'usable';
  await vault.opened();
  expect([vault._syncKey(), files()]).toEqual([KEY, ['_machine.key.enc', '_secrets.enc']]);
  expect((await launch())._syncKey()).toEqual(KEY);
});

test("a keystore that can't be used now changes nothing on disk, and is asked again", async () => {
  keystore.mode = 'locked';
  expect(() => createVault({ dataDir, log, now: () => time, keystore })._setSyncKey(KEY)).toThrow(
    'VAULT_LOCKED',
  );
  const empty = await launch();
  await expect(empty.unlock()).rejects.toThrow('keychain is locked');
  expect(() => empty._setSyncKey(KEY)).toThrow('VAULT_LOCKED');
  expect([empty.trouble(), files()]).toEqual([null, []]);

  keystore.mode = 'usable';
  (await unlocked())._setSyncKey(KEY);
  const before = contents();
  for (const mode of ['locked', 'absent'] as const) {
    keystore.mode = mode;
    const vault = await launch();
    expect([vault._syncKey(), vault._keychainReady(), Object.keys(vault._loadSecrets())]).toEqual([
      null,
      false,
      ['sync-key'],
    ]);
    expect(() => vault._setSyncKey(Buffer.alloc(32))).toThrow('VAULT_LOCKED');
    expect(contents()).toEqual(before);
    keystore.mode = 'usable';
    await vault.unlock();
    expect(vault._syncKey()).toEqual(KEY);
  }
  // Its silence counts only once it has shown that it works.
  keystore.mode = 'mute';
  expect((await launch())._syncKey()).toEqual(KEY);
  expect(contents()).toEqual(before);
});

test('a parent is asked for the keystore’s password before the first secret, and again when they press something', async () => {
  const asked = vi.spyOn(keystore, 'set');
  await launch();
  expect(asked).not.toHaveBeenCalled();
  keystore.mode = 'refused';
  await expect((await launch()).unlock()).rejects.toThrow('got no password');
  expect(files()).toEqual([]);
  keystore.mode = 'usable';

  (await unlocked())._setSyncKey(KEY);
  keystore.mode = 'refused';
  const vault = await launch();
  expect([vault._syncKey(), vault.trouble(), keystore.pressed]).toEqual([null, 'refused', 2]);
  await expect(vault.unlock()).rejects.toThrow('got no password');
  keystore.mode = 'usable';
  await vault.unlock();
  expect([vault._syncKey(), vault.trouble(), keystore.pressed]).toEqual([KEY, null, 4]);
});

test('a key in a keystore that isn’t here gives way only to a parent who pairs the computer anew', async () => {
  (await unlocked())._setSyncKey(KEY);
  const before = contents();
  keystore.mode = 'absent';
  const vault = await launch();
  await expect(vault.unlock()).rejects.toThrow('Enter a code');
  expect([vault.trouble(), contents()]).toEqual(['none', before]);

  await vault.unlock(true);
  vault._setSyncKey(Buffer.alloc(32, 6));
  expect([vault.trouble(), (await launch())._syncKey()]).toEqual([null, Buffer.alloc(32, 6)]);
  expect(aside()).toEqual(['_machine.key.enc.unreadable-', '_secrets.enc.unreadable-']);
  expect(Object.values(contents())).toEqual(expect.arrayContaining(Object.values(before)));
});

test('a key that is gone leaves the vault under another name, readable again if the key returns', async () => {
  (await unlocked())._setSyncKey(KEY);
  const before = contents();
  cpSync(join(dir, 'keystore'), join(dir, 'kept'), { recursive: true });
  rmSync(join(dir, 'keystore'), { recursive: true });
  mkdirSync(join(dir, 'keystore'));

  const vault = await launch();
  expect([vault._syncKey(), aside()]).toEqual([
    null,
    ['_machine.key.enc.unreadable-', '_secrets.enc.unreadable-'],
  ]);
  expect(log.mock.calls.map(([kind]) => kind)).toEqual(['vault', 'vault']);
  vault._setSyncKey(Buffer.alloc(32, 6));
  expect((await launch())._syncKey()).toEqual(Buffer.alloc(32, 6));

  cpSync(join(dir, 'kept'), join(dir, 'keystore'), { recursive: true });
  for (const [name, content] of Object.entries(before)) {
    const kept = files().find((each) => each.startsWith(`${name}.unreadable-`))!;
    expect(readFileSync(join(dataDir, kept), 'latin1')).toBe(content);
    cpSync(join(dataDir, kept), join(dataDir, name));
  }
  expect((await launch())._syncKey()).toEqual(KEY);
});

test('damaged files are set aside whole and never written over', async () => {
  const [wrapped, plain, vault] = ['_machine.key.enc', '_machine.key', '_secrets.enc'];
  const cases: { damage: Record<string, string>; moved: string[] }[] = [
    { damage: { [vault]: '{"sync-key": {"label": "Fam' }, moved: [vault] },
    { damage: { [vault]: '' }, moved: [vault] },
    { damage: { [vault]: '["not a vault"]' }, moved: [vault] },
    { damage: { [wrapped]: '\0\0\0\0' }, moved: [wrapped, vault] },
    { damage: { [wrapped]: '{"v":1}' }, moved: [wrapped, vault] },
    { damage: { [plain]: 'a'.repeat(63) }, moved: [plain, vault] },
    { damage: {}, moved: [vault] },
  ];
  for (const { damage, moved } of cases) {
    rmSync(dataDir, { recursive: true, force: true });
    (await unlocked())._setSyncKey(KEY);
    if (!(vault in damage)) rmSync(join(dataDir, wrapped));
    for (const [name, content] of Object.entries(damage)) writeFileSync(join(dataDir, name), content);
    const before = contents();
    const opened = await launch();
    expect(opened._syncKey()).toBeNull();
    opened.writeSecret('relay-token', { username: 'a', password: 'new' });
    expect(aside()).toEqual(moved.map((name) => `${name}.unreadable-`));
    const kept = Object.entries(contents()).filter(([name]) => name.includes('.unreadable-'));
    expect(kept.map(([, content]) => content)).toEqual(moved.map((name) => before[name]));
  }
});

test('an entry of another key stays in a copy when it is replaced', async () => {
  (await unlocked())._setSyncKey(KEY);
  const foreign = readFileSync(join(dataDir, '_secrets.enc'), 'utf8');
  rmSync(dataDir, { recursive: true });
  const vault = await unlocked();
  writeFileSync(join(dataDir, '_secrets.enc'), foreign);
  expect(vault._syncKey()).toBeNull();
  vault._setSyncKey(Buffer.alloc(32, 6));
  expect(vault._syncKey()).toEqual(Buffer.alloc(32, 6));
  expect(
    readFileSync(
      join(
        dataDir,
        files().find((name) => name.includes('.unreadable-'))!,
      ),
      'utf8',
    ),
  ).toBe(foreign);
});
