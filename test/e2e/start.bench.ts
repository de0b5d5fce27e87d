// How long the app takes from its start to a painted main screen, and what the number of moments adds to it.

import { spawn } from 'node:child_process';
import { appendFileSync, cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { sampleFamily } from '../../tools/sample-family';

const ROUNDS = 7;

/** Runs in the page before its own scripts, and tells when the main screen has been on screen for a frame. */
const watch = `
;(() => {
  const look = () =>
    document.getElementById('s-main')?.classList.contains('active')
      ? requestAnimationFrame(() => requestAnimationFrame(() => console.log('painted', Date.now())))
      : requestAnimationFrame(look);
  look();
})();`;

export default async function bench(): Promise<{ name: string; value: string }[]> {
  const app = await buildWatchedApp();
  const dir = mkdtempSync(join(tmpdir(), 'kh-bench-'));
  const families = [20, 20_000].map((moments) => {
    const userData = join(dir, String(moments));
    const dataDir = join(userData, 'kinhaven-data');
    mkdirSync(dataDir, { recursive: true });
    for (const [key, value] of Object.entries(sampleFamily(new Date(), moments, dataDir)))
      writeFileSync(join(dataDir, `${key}.json`), JSON.stringify(value, null, 2));
    return { moments, userData, times: [] as number[] };
  });
  for (let round = 0; round <= ROUNDS; round++)
    for (const { userData, times } of families) {
      const time = await timeToMainScreen(app, userData);
      // The first start makes the window's profile.
      if (round > 0) times.push(time);
    }
  rmSync(dir, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
  const [few, many] = families.map(({ times }) => times.toSorted((a, b) => a - b)[ROUNDS >> 1]!);
  return [
    { name: 'start to painted main screen, 20 moments', value: `${few} ms` },
    { name: 'start to painted main screen, 20,000 moments', value: `${many} ms` },
    { name: 'times as long (at most 1.5)', value: (many! / few!).toFixed(2) },
  ];
}

async function buildWatchedApp(): Promise<string> {
  const tools = pathToFileURL(join(process.cwd(), 'tools', 'build.mjs')).href;
  await ((await import(tools)) as { build: () => Promise<void> }).build();
  const app = join('dist', 'bench', 'app');
  for (const part of ['main.js', 'preload.js', 'guards.js', 'renderer', 'assets'])
    cpSync(join('dist', part), join(app, part), { recursive: true });
  // It reads its version beside its folder, as it does when it is built.
  cpSync('package.json', join(app, '..', 'package.json'));
  appendFileSync(join(app, 'preload.js'), watch);
  return join(app, 'main.js');
}

function timeToMainScreen(app: string, userData: string): Promise<number> {
  return new Promise((resolve, reject) => {
    const start = Date.now();
    let painted = 0;
    const host = spawn(process.execPath, [app], {
      stdio: ['ignore', 'pipe', 'ignore'],
      env: { ...process.env, KINHAVEN_USER_DATA: userData, KINHAVEN_HEADLESS: '1' },
    });
    const limit = setTimeout(() => host.kill('SIGKILL'), 60_000);
    host.stdout.setEncoding('utf8').on('data', (text: string) => {
      const at = /painted (\d+)/.exec(text)?.[1];
      if (!at || painted) return;
      painted = Number(at);
      host.kill('SIGTERM');
    });
    host.on('exit', () => {
      clearTimeout(limit);
      if (painted) resolve(painted - start);
      else reject(new Error('The main screen never came.'));
    });
  });
}
