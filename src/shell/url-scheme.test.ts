import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { Run } from './run';
import { registerUrlScheme } from './url-scheme';

function recorded(platform: NodeJS.Platform) {
  const home = mkdtempSync(join(tmpdir(), 'kh-scheme-'));
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  const calls: string[][] = [];
  const run: Run = (program, args) => {
    calls.push([program, ...args]);
    return Promise.resolve({ code: 0, output: '', complaint: '' });
  };
  const register = (...command: string[]) =>
    registerUrlScheme('kinhaven', command, { platform, env: {}, home, icon: '/i.png', run });
  return { home, calls, register };
}

test('a Linux desktop opens links with the app, wherever it lies, and is told only once', async () => {
  const { home, calls, register } = recorded('linux');
  for (let start = 0; start < 2; start++) await register('/usr/bin/node', '/home/ana/My "50%" $apps/main.js');
  const file = readFileSync(join(home, '.local/share/applications/kinhaven.desktop'), 'utf8');
  expect(file).toContain('Exec=/usr/bin/node "/home/ana/My \\\\"50%%\\\\" \\\\$apps/main.js" %u\n');
  expect(calls).toEqual([['xdg-mime', 'default', 'kinhaven.desktop', 'x-scheme-handler/kinhaven']]);
});

test('Windows opens links with the app', async () => {
  const { calls, register } = recorded('win32');
  await register('C:\\Program Files\\Kinhaven\\node.exe', 'C:\\main.js');
  expect(calls.at(-1)).toContain('"C:\\Program Files\\Kinhaven\\node.exe" "C:\\main.js" "%1"');
});

test('on macOS a small app hands links on, as they are', async () => {
  const { home, calls, register } = recorded('darwin');
  const odd = join(home, "Ana’s $(touch x) 'apps'");
  mkdirSync(odd);
  writeFileSync(join(odd, 'show'), '#!/bin/sh\nprintf "%s|" "$@"\n', { mode: 0o755 });
  await register(join(odd, 'show'), 'main.js');
  const opener = join(
    home,
    'Library/Application Support/Kinhaven/Kinhaven Links.app/Contents/Resources/open-link',
  );
  const link = "kinhaven://join?name='Mia & Max'";
  expect(spawnSync(opener, [link], { encoding: 'utf8' }).stdout).toBe(`main.js|${link}|`);
  const done = calls.length;
  await register(join(odd, 'show'), 'main.js');
  expect(calls.length).toBe(done);
});
