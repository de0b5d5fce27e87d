import { build } from 'esbuild';
import { spawnSync } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { QuestionClosed } from './index';
import { createKeystore, type Command, type Outcome } from './keystore';

let dir: string;
beforeEach(() => void (dir = mkdtempSync(join(tmpdir(), 'kh-keystore-'))));
afterEach(() => rmSync(dir, { recursive: true, force: true }));

/** A system's programs as a list of answers; what was asked of them stands in `asked`. */
function recorded(platform: NodeJS.Platform, ...answers: (Partial<Outcome> | Error)[]) {
  const asked: Command[] = [];
  const keystore = createKeystore({
    userDataDir: dir,
    platform,
    env: { DBUS_SESSION_BUS_ADDRESS: 'unix:path=/bus' },
    run: (command) => {
      asked.push(command);
      const answer = answers.shift() ?? {};
      return answer instanceof Error
        ? Promise.reject(answer)
        : Promise.resolve({ code: 0, stdout: '', stderr: '', ...answer });
    },
  });
  return { keystore, asked };
}

test('a value never stands on a command line', async () => {
  for (const platform of ['linux', 'darwin', 'win32'] as const) {
    const { keystore, asked } = recorded(platform, { stdout: 'c2VhbGVk' });
    await keystore.set('machine-key-1', 'S3cretValue=');
    const sent = asked[0]!.input!;
    expect(sent + Buffer.from(sent, 'base64').toString()).toContain('S3cretValue=');
    expect(asked[0]!.args.join(' ')).not.toMatch(/S3cret|UzNjcmV0/);
  }
  await expect(recorded('darwin').keystore.set('name', 'a"\nquit')).rejects.toThrow(TypeError);
});

test("tells a missing key from one that can't be had now", async () => {
  const locked = { stdout: '[/1]\nlabel = Kinhaven\n', stderr: 'Cannot get secret of a locked object' };
  const cases: [NodeJS.Platform, (Partial<Outcome> | Error)[], string | null | undefined][] = [
    ['linux', [{ stdout: '' }], null],
    ['linux', [{ stdout: '[/1]\nlabel = Kinhaven\nsecret = abc=\ncreated = …\n' }], 'abc='],
    ['linux', [locked, { stdout: 'abc=' }], 'abc='],
    ['linux', [locked, { code: 1 }], undefined],
    ['linux', [{ code: 1, stderr: 'Could not connect' }], undefined],
    ['linux', [{ code: null }], undefined],
    ['darwin', [{ code: 44 }], null],
    ['darwin', [{ stdout: 'abc=\n' }], 'abc='],
    ['darwin', [{ code: 36 }], undefined],
    ['win32', [], null],
  ];
  for (const [platform, answers, expected] of cases) {
    const answer = recorded(platform, ...answers).keystore.get('k');
    if (expected === undefined) await expect(answer).rejects.toThrow();
    else expect(await answer).toBe(expected);
  }
  const missing = Object.assign(new Error('spawn secret-tool ENOENT'), { code: 'ENOENT' });
  const unknown = 'The name org.freedesktop.secrets was not provided by any .service files';
  const available = [{}, { code: 1, stderr: 'busy' }, { code: 1, stderr: unknown }, missing].map((answer) =>
    recorded('linux', answer).keystore.available(),
  );
  expect(await Promise.all(available)).toEqual([true, true, false, false]);
  expect(await createKeystore({ userDataDir: dir, platform: 'linux', env: {} }).available()).toBe(false);
});

test("a parent who closed the keyring's question hears it again only when they press something", async () => {
  for (const [platform, refused] of [
    ['linux', { code: 1 }],
    ['darwin', { code: 128 }],
  ] as const) {
    const { keystore, asked } = recorded(platform, refused, {});
    for (let turn = 0; turn < 2; turn++) await expect(keystore.set('k', 'v')).rejects.toThrow(QuestionClosed);
    expect(asked.length).toBe(1);
    keystore.askAgain();
    await keystore.set('k', 'v');
    expect(asked.length).toBe(2);
  }
});

test('Windows keeps each key in a file that only its account can open', async () => {
  const { keystore } = recorded(
    'win32',
    { stdout: 'c2VhbGVk' },
    { stdout: Buffer.from('the key').toString('base64') },
    { code: 44 },
    { code: 1, stderr: 'no PowerShell today' },
  );
  await keystore.set('machine-key-1', 'the key');
  expect(readdirSync(join(dir, 'keystore'))).toEqual(['machine-key-1.dpapi']);
  expect(readFileSync(join(dir, 'keystore', 'machine-key-1.dpapi'), 'utf8')).toBe('c2VhbGVk');
  expect([await keystore.get('machine-key-1'), await keystore.get('machine-key-1')]).toEqual([
    'the key',
    null,
  ]);
  await expect(keystore.get('machine-key-1')).rejects.toThrow('no PowerShell today');
});

const programs = ['dbus-run-session', 'gnome-keyring-daemon', 'secret-tool', 'dbus-send'];
const hasKeyring = programs.every((program) => spawnSync('which', [program]).status === 0);

test.skipIf(!hasKeyring)(
  'the vault lives with a real keyring: empty, in use, locked and open again',
  async () => {
    const script = join(dir, 'session.mjs');
    await build({
      stdin: {
        resolveDir: import.meta.dirname,
        contents: `
        import { execSync } from 'node:child_process';
        import { createVault } from '../host/core/vault';
        import { createKeystore } from './keystore';
        const unlock = () => execSync('gnome-keyring-daemon --replace --unlock --components=secrets', { input: 'pw', stdio: 'pipe' });
        let time = 0;
        const launch = async () => {
          const vault = createVault({
            dataDir: 'data', log: (kind, detail) => console.error(kind, detail), now: () => (time += 10_000),
            keystore: createKeystore({ userDataDir: '.', platform: 'linux' }),
          });
          await vault.opened();
          return vault;
        };
        const seen = [];
        unlock();
        let vault = await launch();
        await vault.unlock();
        vault._setSyncKey(Buffer.alloc(32, 5));
        seen.push(vault._keychainReady(), (await launch())._syncKey()?.length);
        execSync('dbus-send --session --print-reply --dest=org.freedesktop.secrets /org/freedesktop/secrets ' +
          'org.freedesktop.Secret.Service.Lock array:objpath:/org/freedesktop/secrets/collection/login', { stdio: 'pipe' });
        vault = await launch();
        seen.push(vault._keychainReady(), vault._syncKey());
        // Nobody can see the keyring's question here, and it ends by itself. One that was still open would go with its daemon.
        while (vault.trouble() !== 'refused') await new Promise((done) => setTimeout(done, 50));
        unlock();
        while (!vault._syncKey()) await new Promise((done) => setTimeout(done, 50));
        seen.push(vault._syncKey().length);
        console.log(JSON.stringify(seen));
        process.exit(0);`,
      },
      outfile: script,
      bundle: true,
      platform: 'node',
      format: 'esm',
    });
    const env = {
      ...process.env,
      HOME: dir,
      XDG_RUNTIME_DIR: dir,
      XDG_DATA_HOME: dir,
      DISPLAY: '',
      WAYLAND_DISPLAY: '',
    };
    const session = spawnSync('dbus-run-session', ['--', process.execPath, script], {
      cwd: dir,
      env,
      encoding: 'utf8',
      timeout: 55_000,
    });
    // A keyring that takes the place of another also says where it listens.
    expect(session.stdout.trim().split('\n').at(-1), session.stderr).toBe('[true,32,false,null,32]');
    expect(readdirSync(join(dir, 'data')).toSorted()).toEqual(['_machine.key.enc', '_secrets.enc', 'logs']);
  },
);
