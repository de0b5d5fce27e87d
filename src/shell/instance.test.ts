import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, statSync } from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { claimSingleInstance } from './instance';

afterEach(() => void vi.unstubAllEnvs());

/** What stands where another copy runs: it listens, and answers nobody. */
const listen = 'require("node:net").createServer().listen("instance.sock", () => console.log("up"))';

test.skipIf(process.platform === 'win32').each([
  ['of the usual kind', ''],
  ['whose path is longer than the address of a socket may be', 'x'.repeat(120)],
])(
  'of two launches at once, after a copy that was killed, one runs and gets the other’s command line, in a folder %s',
  async (_, name) => {
    const home = mkdtempSync(join(tmpdir(), 'kh-one-'));
    onTestFinished(() => rmSync(home, { recursive: true, force: true }));
    vi.stubEnv('TMPDIR', home);
    const dir = join(home, `family${name}`);
    mkdirSync(dir, { mode: 0o755 });
    const killed = spawn(process.execPath, ['-e', listen], { cwd: dir });
    await once(killed.stdout, 'data');
    killed.kill('SIGKILL');
    await once(killed, 'exit');
    expect(existsSync(join(dir, 'instance.sock'))).toBe(true);

    const heard: string[][] = [];
    const claims = ['one', 'two'].map((each) =>
      claimSingleInstance(dir, [each], (argv) => heard.push(argv) > 0),
    );
    const runs = await Promise.all(claims);
    expect(runs.filter((each) => each).length).toBe(1);
    expect(heard).toEqual([[runs[0] ? 'two' : 'one']]);
    // Nobody else on this computer gets at the family's records, nor at the socket beside them.
    expect(statSync(dir).mode & 0o77).toBe(0);
    expect([readdirSync(home), readdirSync(dir)]).toEqual([[`family${name}`], ['instance.sock']]);
  },
);

test.skipIf(process.platform === 'win32')(
  'a launch that meets a copy which is ending waits for it and takes its place',
  async () => {
    const dir = mkdtempSync(join(tmpdir(), 'kh-next-'));
    onTestFinished(() => rmSync(dir, { recursive: true, force: true }));
    const standIn = `const server = require("node:net").createServer((socket) =>
      socket.once("data", () => socket.write("ending", () => console.log("asked"))));
      server.listen("instance.sock", () => console.log("up"))`;
    const ending = spawn(process.execPath, ['-e', standIn], { cwd: dir });
    await once(ending.stdout, 'data');
    const claim = claimSingleInstance(dir, ['next'], () => false);
    await once(ending.stdout, 'data');
    ending.kill('SIGKILL');
    expect(await claim).toBe(true);

    const later = connect(join(dir, 'instance.sock'));
    later.write('["later"]\n');
    expect(String(await once(later, 'data'))).toBe('ending');
    later.destroy();
  },
);

test.skipIf(process.platform === 'win32')(
  'a launch that meets a copy which hangs says so after a minute, and never runs beside it',
  async () => {
    const dir = mkdtempSync(join(tmpdir(), 'kh-hangs-'));
    onTestFinished(() => rmSync(dir, { recursive: true, force: true }));
    const hanging = spawn(process.execPath, ['-e', listen], { cwd: dir });
    onTestFinished(() => void hanging.kill());
    await once(hanging.stdout, 'data');
    vi.useFakeTimers({ toFake: ['setTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    const claim = expect(claimSingleInstance(dir, ['next'], () => true)).rejects.toThrow('doesn’t answer');
    await expect.poll(() => vi.getTimerCount()).toBe(1);
    vi.advanceTimersByTime(60_000);
    await claim;
    expect(existsSync(join(dir, 'instance.sock'))).toBe(true);
  },
);
