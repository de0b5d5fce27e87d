// How long the app takes from its start to a painted main screen, and what the number of moments adds to it.

import { spawn } from 'node:child_process';
import { appendFileSync, cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildApp, writeFamily } from './bench-page';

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
  const families = [20, 200, 100_000].map((moments) => {
    const userData = join(dir, String(moments));
    writeFamily(userData, moments);
    return { moments, userData, times: [] as number[] };
  });
  for (let round = 0; round <= ROUNDS; round++)
    for (const { userData, times } of families) {
      const time = await timeToMainScreen(app, userData);
      // The first start makes the window's profile.
      if (round > 0) times.push(time);
    }
  rmSync(dir, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
  const medians = families.map(({ times }) => times.toSorted((a, b) => a - b)[ROUNDS >> 1]!);
  return [
    ...families.map(({ moments }, i) => ({
      name: `start to painted main screen, ${moments.toLocaleString('en-AU')} moments`,
      value: `${medians[i]} ms`,
    })),
    {
      name: 'times as long with the most as with the fewest (at most 1.5)',
      value: (medians.at(-1)! / medians[0]!).toFixed(2),
    },
  ];
}

async function buildWatchedApp(): Promise<string> {
  await buildApp();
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
