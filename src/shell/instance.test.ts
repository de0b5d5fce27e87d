import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { claimSingleInstance } from './instance';

test.skipIf(process.platform === 'win32')(
  'of two launches at once, after a copy that was killed, one runs and gets the other’s command line',
  async () => {
    const dir = mkdtempSync(join(tmpdir(), 'kh-one-'));
    onTestFinished(() => rmSync(dir, { recursive: true, force: true }));
    const socket = join(dir, 'instance.sock');
    const listen = 'require("node:net").createServer().listen(process.argv[1], () => console.log("up"))';
    const killed = spawn(process.execPath, ['-e', listen, socket]);
    await once(killed.stdout, 'data');
    killed.kill('SIGKILL');
    await once(killed, 'exit');
    expect(existsSync(socket)).toBe(true);

    const heard: string[][] = [];
    const claims = ['one', 'two'].map((name) =>
      claimSingleInstance(dir, [name], (argv) => void heard.push(argv)),
    );
    const runs = await Promise.all(claims);
    expect(runs.filter((each) => each).length).toBe(1);
    expect(heard).toEqual([[runs[0] ? 'two' : 'one']]);
  },
);
