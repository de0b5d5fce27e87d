// How long the app takes from its start to a painted main screen, what the number of moments adds to it, and whether the page
// answers from then on: the moments of many years are still being read.

import { spawn } from 'node:child_process';
import { appendFileSync, cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { writeFamily } from './bench-page';

const ROUNDS = 7;

/**
 * Runs in the page before its own scripts. Tells when the main screen has been on screen for a frame, and how long the page
 * stood still at most in the second after it.
 */
const watch = `
;(() => {
  const look = () =>
    document.getElementById('s-main')?.classList.contains('active')
      ? requestAnimationFrame(() => requestAnimationFrame(painted))
      : requestAnimationFrame(look);
  const painted = () => {
    const at = Date.now();
    const end = performance.now() + 1000;
    let [last, still] = [performance.now(), 0];
    const beat = () => {
      const now = performance.now();
      still = Math.max(still, now - last);
      last = now;
      if (now < end) setTimeout(beat);
      else console.log('painted', at, Math.round(still));
    };
    setTimeout(beat);
  };
  look();
})();`;

interface Start {
  time: number;
  still: number;
}

export default async function bench(): Promise<{ name: string; value: string }[]> {
  const app = watchedApp();
  const dir = mkdtempSync(join(tmpdir(), 'kh-bench-'));
  const families = [20, 200, 100_000].map((moments) => {
    const userData = join(dir, String(moments));
    writeFamily(userData, moments);
    return { moments, userData, starts: [] as Start[] };
  });
  for (let round = 0; round <= ROUNDS; round++)
    for (const { userData, starts } of families) {
      const start = await timeToMainScreen(app, userData);
      // The first start makes the window's profile.
      if (round > 0) starts.push(start);
    }
  rmSync(dir, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
  const median = (starts: readonly Start[], name: keyof Start): number =>
    starts.map((each) => each[name]).toSorted((a, b) => a - b)[ROUNDS >> 1]!;
  const medians = families.map(({ starts }) => median(starts, 'time'));
  return [
    ...families.map(({ moments }, i) => ({
      name: `start to painted main screen, ${moments.toLocaleString('en-AU')} moments`,
      value: `${medians[i]} ms`,
    })),
    {
      name: 'times as long with the most as with the fewest (at most 1.5)',
      value: (medians.at(-1)! / medians[0]!).toFixed(2),
    },
    {
      name: 'longest standstill of the page in the second after, with the most',
      value: `${median(families.at(-1)!.starts, 'still')} ms (at most 50)`,
    },
  ];
}

function watchedApp(): string {
  const app = join('dist', 'bench', 'app');
  for (const part of ['main.js', 'preload.js', 'guards.js', 'renderer', 'assets'])
    cpSync(join('dist', part), join(app, part), { recursive: true });
  // It reads its version beside its folder, as it does when it is built.
  cpSync('package.json', join(app, '..', 'package.json'));
  appendFileSync(join(app, 'preload.js'), watch);
  return join(app, 'main.js');
}

function timeToMainScreen(app: string, userData: string): Promise<Start> {
  return new Promise((resolve, reject) => {
    const start = Date.now();
    let found: Start | null = null;
    const host = spawn(process.execPath, [app], {
      stdio: ['ignore', 'pipe', 'ignore'],
      env: { ...process.env, KINHAVEN_USER_DATA: userData, KINHAVEN_HEADLESS: '1' },
    });
    const limit = setTimeout(() => host.kill('SIGKILL'), 60_000);
    host.stdout.setEncoding('utf8').on('data', (text: string) => {
      const [, at, still] = /painted (\d+) (\d+)/.exec(text) ?? [];
      if (!at || found) return;
      found = { time: Number(at) - start, still: Number(still) };
      host.kill('SIGTERM');
    });
    host.on('exit', () => {
      clearTimeout(limit);
      if (found) resolve(found);
      else reject(new Error('The main screen never came.'));
    });
  });
}
