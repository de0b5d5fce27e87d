import { build } from 'esbuild';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { createFakeKeystore, type FakeKeystore } from '../../shell/keystore-fake';
import { createVault } from './vault';

let dir: string;
/**
 * Writes secrets into a vault, in a process of its own. `KILL_AT` ends it in front of its nth change of the disk, where
 * no clean-up can run.
 */
let writer: string;

beforeAll(async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  dir = mkdtempSync(join(tmpdir(), 'kh-vault-kill-'));
  writer = join(dir, 'writer.mjs');
  await build({
    stdin: {
      resolveDir: import.meta.dirname,
      contents: `
        import fs from 'node:fs';
        import { syncBuiltinESMExports } from 'node:module';
        import { createFakeKeystore } from '../../shell/keystore-fake';
        import { createVault } from './vault';
        const [home, mode, prefix, count, killAt] = process.argv.slice(2);
        const keystore = createFakeKeystore(home + '/keystore', mode);
        let left = Number(killAt);
        for (const name of ['openSync', 'writeFileSync', 'renameSync', 'rmSync']) {
          const real = fs[name];
          fs[name] = (...args) => {
            if (--left === 0) process.kill(process.pid, 'SIGKILL');
            return real(...args);
          };
        }
        syncBuiltinESMExports();
        const vault = createVault({ dataDir: home + '/data', log: () => {}, now: Date.now, keystore });
        await vault.opened();
        await vault.unlock();
        for (let i = 0; i < Number(count); i++)
          vault.writeSecret(prefix + i, { username: 'u', password: prefix + i });`,
    },
    outfile: writer,
    bundle: true,
    platform: 'node',
    format: 'esm',
  });
});
afterAll(() => {
  vi.restoreAllMocks();
  rmSync(dir, { recursive: true, force: true });
});

async function write(home: string, mode: FakeKeystore['mode'], prefix: string, count: number, killAt = 0) {
  const args = [writer, home, mode, prefix, String(count), String(killAt)];
  const child = spawn(process.execPath, args, { stdio: ['ignore', 'ignore', 'inherit'] });
  const [code] = (await once(child, 'exit')) as [number | null];
  return code;
}

async function open(home: string, mode: FakeKeystore['mode']) {
  const keystore = createFakeKeystore(join(home, 'keystore'), mode);
  const vault = createVault({ dataDir: join(home, 'data'), log: () => undefined, now: Date.now, keystore });
  await vault.unlock();
  const read = (service: string) => vault.readSecret(service)?.password ?? null;
  return { vault, read };
}

test('a crash in front of any change of the disk loses no secret that was there', async () => {
  const plain = join(dir, 'plain');
  expect(await write(plain, 'absent', 'old', 1)).toBe(0);
  const rounds = [
    // A keystore has come, and the plain key moves into it.
    { from: plain, mode: 'usable', kept: 'old0' },
    // The first key of all, with a keystore and without.
    { from: null, mode: 'usable', kept: null },
    { from: null, mode: 'absent', kept: null },
  ] as const;

  async function crash(from: string | null, mode: FakeKeystore['mode'], kept: string | null, killAt: number) {
    const home = mkdtempSync(join(dir, 'home-'));
    if (from) cpSync(from, home, { recursive: true });
    const code = await write(home, mode, 'new', 1, killAt);
    const { vault, read } = await open(home, mode);
    expect([read('old0'), read('new0') ?? 'not yet']).toEqual([
      kept,
      code === 0 ? 'new0' : expect.stringMatching(/^(new0|not yet)$/),
    ]);
    expect(readdirSync(join(home, 'data')).filter((name) => name.includes('.unreadable-'))).toEqual([]);
    // It goes on from there, also after the next start.
    vault.writeSecret('next', { username: 'u', password: 'next' });
    const later = await open(home, mode);
    expect([later.read('old0'), later.read('next')]).toEqual([kept, 'next']);
    return code === 0;
  }

  for (const { from, mode, kept } of rounds) {
    let survived: boolean[] = [];
    for (let first = 1; first < 60 && !survived.includes(true); first += 8) {
      const batch = Array.from({ length: 8 }, (_, more) => crash(from, mode, kept, first + more));
      survived = [...survived, ...(await Promise.all(batch))];
    }
    expect(survived.indexOf(true)).toBeGreaterThan(5);
  }
});
