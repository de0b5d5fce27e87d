import { spawn } from 'node:child_process';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { startAfterExit } from './relaunch';

test('the next program starts once the one before it has ended', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'kh-relaunch-'));
  onTestFinished(() => rmSync(dir, { recursive: true, force: true }));
  const app = spawn(process.execPath, ['-e', 'setInterval(() => 0, 1000)']);
  const started = join(dir, 'It’s "started"');
  const script = 'require("node:fs").writeFileSync(process.argv[1], "")';
  startAfterExit([process.execPath, '-e', script, started], app.pid);
  await wait(700);
  expect(existsSync(started)).toBe(false);
  app.kill();
  await expect.poll(() => existsSync(started)).toBe(true);
});
