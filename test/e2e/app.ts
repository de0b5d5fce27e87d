// Drives the running app as a person would: the built host with a real browser, without a display.

import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { onTestFinished } from 'vitest';
import type { Settings } from '../../src/shared/settings';
import { root } from '../../tools/build.mjs';
import { driveComputer, hasEnded, portFile, type Driven } from '../../tools/demo-computer';

export interface LaunchOptions {
  /** Records by storage key (`config`, `events`, …), written before the app starts. */
  data?: Record<string, unknown>;
  /** An existing folder to start on; else the app gets a fresh one, removed after the test. */
  userData?: string;
  env?: Record<string, string>;
  settings?: Partial<Settings>;
  /** A local relay (`tools/relay/server.ts`) that host and page trust, and that new families register with. */
  relay?: { url: string; certificateFile: string; spki: string };
  /** More of the command line, a link for instance. */
  args?: string[];
  /** What starts the app; else Node on the built host. */
  program?: string[];
}

export interface App {
  /** The app's page; a new one after each `restart`. */
  readonly page: Page;
  readonly userData: string;
  readonly dataDir: string;
  /** All lines that the host has printed, the page's console among them. */
  readonly logs: string[];
  /** Ends the app as a person would and starts it again on the same data. */
  restart(): Promise<void>;
  /** Follows the app when it has ended by itself to start anew. */
  reopened(): Promise<void>;
  /** Ends the host at once, as a power cut would. */
  kill(): Promise<void>;
  /** Settles with the exit code once the app has ended. */
  close(): Promise<number | null>;
}

/** Starts the app and waits for its page. It ends with the test at the latest. */
export async function launch(options: LaunchOptions = {}): Promise<App> {
  const userData = options.userData ?? mkdtempSync(join(tmpdir(), 'kh-app-'));
  const dataDir = join(userData, 'kinhaven-data');
  const logs: string[] = [];
  mkdirSync(dataDir, { recursive: true });
  for (const [key, value] of Object.entries(options.data ?? {}))
    writeFileSync(join(dataDir, `${key}.json`), JSON.stringify(value, null, 2));

  let running = await start(userData, options, logs);
  const end = async (signal: NodeJS.Signals): Promise<number | null> => {
    const { host, browser } = running;
    if (!host) {
      // It was started by the app itself, and goes with its window. The browser's mark of its profile names its process.
      const pid = Number(/\d+$/.exec(readlinkSync(join(userData, 'window', 'SingletonLock')))?.[0]);
      const session = await browser.newBrowserCDPSession();
      await session.send('Browser.close').catch(() => undefined);
      while (existsSync(`/proc/${pid}`)) await wait(25);
      return null;
    }
    if (!hasEnded(host)) {
      const ended = once(host, 'exit');
      host.kill(signal);
      await ended;
    }
    await browser.close().catch(() => undefined);
    return host.exitCode;
  };
  onTestFinished(async () => {
    await end('SIGTERM');
    if (!options.userData)
      rmSync(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
  });

  return {
    get page() {
      return running.page;
    },
    userData,
    dataDir,
    logs,
    async restart() {
      await end('SIGTERM');
      running = await start(userData, options, logs);
    },
    async reopened() {
      const { host, browser } = running;
      if (host && !hasEnded(host)) await once(host, 'exit');
      await browser.close().catch(() => undefined);
      running = await attach(userData, null, logs, running.port);
    },
    async kill() {
      await end('SIGKILL');
    },
    close: () => end('SIGTERM'),
  };
}

interface Running extends Driven {
  /** Null when the app has started itself. */
  host: ChildProcess | null;
}

async function start(userData: string, options: LaunchOptions, logs: string[]): Promise<Running> {
  rmSync(portFile(userData), { force: true });
  return attach(userData, spawnHost(userData, options, logs), logs);
}

async function attach(
  userData: string,
  host: ChildProcess | null,
  logs: string[],
  before?: string,
): Promise<Running> {
  const driven = await driveComputer(host, { userData }, before).catch((cause: unknown) => {
    throw new Error(`The app showed no page. It printed:\n${logs.join('\n')}`, { cause });
  });
  const { page } = driven;
  // Whether the page may go is the host's to answer: gone before it did, the page would lose what it is saving.
  page.on('dialog', () => undefined);
  await page.waitForLoadState('load');
  return { host, ...driven };
}

/**
 * Plays the system's dialog, in which a parent says where the file goes, and notes what is opened outside: the
 * environment of an app that finds both.
 */
export function saveDialog(dir: string, answer: string, opened = '/dev/null'): { PATH: string } {
  const programs = join(dir, 'programs');
  mkdirSync(programs);
  writeFileSync(join(programs, 'zenity'), `#!/bin/sh\necho '${answer}'\n`, { mode: 0o755 });
  writeFileSync(join(programs, 'xdg-open'), `#!/bin/sh\necho "$1" >'${opened}'\n`, { mode: 0o755 });
  return { PATH: `${programs}${delimiter}${process.env['PATH']}` };
}

/** Waits until the app has said so. On a busy computer the line can be out of sight again before anyone looks, but its words stay. */
export async function said(page: Page, words: string): Promise<void> {
  const line = page.locator('#toast');
  await line.filter({ hasText: words }).waitFor({ state: 'attached' });
  // The next one may say the same.
  await line.evaluate((shown) => void (shown.textContent = ''));
}

/** Presses the button that does what the app asks about. */
export function sure(page: Page): Promise<void> {
  return page.locator('.question ~ .end [data-ok]').click();
}

/** Starts the built host and nothing else, for launches that never show a window. */
export function spawnHost(userData: string, options: LaunchOptions = {}, logs: string[] = []): ChildProcess {
  const { relay } = options;
  const settings = { ...(relay && { defaultRelay: relay.url, shareHost: relay.url }), ...options.settings };
  const [program, ...args] = options.program ?? [process.execPath, join(root, 'dist', 'main.js')];
  const host = spawn(program!, [...args, ...(options.args ?? [])], {
    stdio: ['ignore', 'pipe', 'pipe'],
    env: {
      ...process.env,
      KINHAVEN_USER_DATA: userData,
      KINHAVEN_HEADLESS: '1',
      KINHAVEN_TEST_PORT: '1',
      KINHAVEN_SETTINGS: JSON.stringify(settings),
      ...(relay && {
        NODE_EXTRA_CA_CERTS: relay.certificateFile,
        KINHAVEN_BROWSER_FLAGS: `--ignore-certificate-errors-spki-list=${relay.spki}`,
      }),
      ...options.env,
    },
  });
  for (const stream of [host.stdout, host.stderr])
    stream.setEncoding('utf8').on('data', (text: string) => logs.push(...text.trimEnd().split('\n')));
  return host;
}
