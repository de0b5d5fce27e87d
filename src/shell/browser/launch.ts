// Starts the installed browser as the app's window: its own profile, no browser frame, and a pipe that only this
// process holds.

import { spawn, type ChildProcess } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readlinkSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { hostname, tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Readable, Writable } from 'node:stream';
import { connectDevTools, type DevTools, type Session } from './devtools';

export interface LaunchOptions {
  program: string;
  profileDir: string;
  /** The first page's address. */
  start: string;
  width: number;
  height: number;
  platform: NodeJS.Platform;
  headless: boolean;
  /** Opens a port beside the pipe, through which any program of this computer can drive the page: for tests only. */
  testPort: boolean;
  moreFlags: string[];
  /** The browser's own settings, for a profile that is new. */
  preferences?: object;
}

/**
 * What a window begins with. Until its own page is there the browser names it after this part of the address, and of a file it
 * would show the whole path.
 */
export function emptyPage(title: string): string {
  return `data:${encodeURIComponent(title)}?,`;
}

export interface Browser {
  readonly devtools: DevTools;
  readonly page: Session;
  /** The first page's target; its main frame carries the same id. */
  readonly pageId: string;
  /** Ends the browser as a person would, so that it keeps what the page stored. */
  readonly end: () => Promise<void>;
}

/** How often a browser that ends at once is started again: the one before it may still hold the profile. */
const TRIES = 10;
/** When the browser may connect to places where nobody has gone yet. */
const NEVER = 2;

export async function launchBrowser(options: LaunchOptions): Promise<Browser> {
  keepToItself(options);
  clearForeignLock(options.profileDir);
  for (let left = TRIES; ; left--) {
    const browser = await tryLaunch(options);
    if (browser) return browser;
    const { DISPLAY, WAYLAND_DISPLAY } = process.env;
    if (options.platform === 'linux' && !options.headless && !DISPLAY && !WAYLAND_DISPLAY)
      throw new Error(
        'There is no screen to open Kinhaven’s window on. Open it on the computer’s own desktop.',
      );
    if (left <= 1)
      throw new Error(
        `The browser that shows Kinhaven’s window ended at once (${options.program}). Restart the computer and try again. If that doesn’t help, install Google Chrome anew: Kinhaven uses it before any other.`,
      );
    await wait(200);
  }
}

/** Otherwise the browser connects to where a link of a mail leads as soon as it is pressed. */
function keepToItself({ profileDir, preferences }: LaunchOptions): void {
  const folder = join(profileDir, 'Default');
  const file = join(folder, 'Preferences');
  mkdirSync(folder, { recursive: true });
  // Later they are the browser's own to write.
  if (existsSync(file)) return;
  const twin = `${file}.tmp`;
  writeFileSync(twin, JSON.stringify({ net: { network_prediction_options: NEVER }, ...preferences }));
  renameSync(twin, file);
}

/**
 * After a power cut the browser's lock still stands. Had the computer another name then, or was its disk moved into a new
 * one, the browser would take the profile for one in use elsewhere, and open no window.
 */
function clearForeignLock(profileDir: string): void {
  const lock = join(profileDir, 'SingletonLock');
  try {
    if (!readlinkSync(lock).startsWith(`${hostname()}-`)) rmSync(lock);
  } catch {
    // There is none.
  }
}

/** What the browser needs for its socket and the like, and others may take from the disk's last room meanwhile. */
const TEMPORARY = 1024 * 1024;

/**
 * A folder for what the browser writes beside its profile, without which it ends at once. On a full disk that is the memory
 * which Linux shows as a folder. Throws what the disk says where nothing takes it.
 */
function temporaryFolder(platform: NodeJS.Platform): string {
  let refusal: unknown;
  for (const folder of [tmpdir(), ...(platform === 'linux' ? ['/dev/shm'] : [])]) {
    let trial = '';
    try {
      trial = mkdtempSync(join(folder, 'kinhaven-'));
      writeFileSync(join(trial, 'room'), Buffer.alloc(TEMPORARY));
      return folder;
    } catch (error) {
      refusal ??= error;
    } finally {
      if (trial) rmSync(trial, { recursive: true, force: true });
    }
  }
  throw refusal;
}

async function tryLaunch(options: LaunchOptions): Promise<Browser | null> {
  const { platform } = options;
  const child = spawn(options.program, flags(options), {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    env: {
      ...process.env,
      ...(platform !== 'win32' && { TMPDIR: temporaryFolder(platform) }),
      // The frame takes the system theme's colour until the page paints; this one is not white.
      ...(platform === 'linux' && { GTK_THEME: 'Adwaita:dark' }),
    },
  });
  const failed = new Promise<never>((_, reject) =>
    child.once('error', (cause) =>
      reject(new Error(`The browser that shows Kinhaven’s window can’t be started: ${cause.message}`)),
    ),
  );
  const devtools = connectDevTools(child.stdio[3] as Writable, child.stdio[4] as Readable);
  const firstPage = new Promise<{ id: string; session: Session }>((found) =>
    devtools.on('Target.attachedToTarget', ({ sessionId, targetInfo, waitingForDebugger }) => {
      if (targetInfo.type !== 'page') return;
      const session = devtools.session(sessionId);
      // Most of the time the page is there before anybody asks. One that came later waits, and would never go anywhere.
      if (waitingForDebugger) session.send('Runtime.runIfWaitingForDebugger').catch(() => undefined);
      found({ id: targetInfo.targetId, session });
    }),
  );
  devtools
    .send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true })
    .catch(() => undefined);
  const page = await Promise.race([firstPage, devtools.closed, failed]);
  if (!page) return null;
  return { devtools, page: page.session, pageId: page.id, end: () => end(child, devtools) };
}

async function end(child: ChildProcess, devtools: DevTools): Promise<void> {
  const ended = new Promise((done) => (hasEnded(child) ? done(null) : child.once('exit', done)));
  devtools.send('Browser.close').catch(() => undefined);
  const timer = setTimeout(() => child.kill('SIGKILL'), 5000);
  await ended;
  clearTimeout(timer);
}

function hasEnded(child: ChildProcess): boolean {
  return child.exitCode !== null || child.signalCode !== null;
}

function flags({
  profileDir,
  start,
  width,
  height,
  platform,
  headless,
  testPort,
  moreFlags,
}: LaunchOptions): string[] {
  return [
    '--remote-debugging-pipe',
    `--user-data-dir=${profileDir}`,
    `--app=${start}`,
    `--window-size=${width},${height}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    '--disable-quic',
    '--hide-crash-restore-bubble',
    // After a power cut it would ask the family to sign out of the browser and in again.
    '--noerrdialogs',
    // Sync and imports go on while the window is out of sight.
    '--disable-background-timer-throttling',
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    '--disable-features=IntensiveWakeUpThrottling,CalculateNativeWinOcclusion,Translate',
    // Date and time fields are written the page's way, whatever the browser's own language.
    '--enable-features=LangAttributeAwareFormControlUI',
    ...(platform === 'linux' ? ['--class=Kinhaven'] : []),
    // The browser's sandbox refuses to run for root.
    ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
    ...(headless ? ['--headless=new', '--disable-gpu', '--password-store=basic'] : []),
    ...(testPort ? ['--remote-debugging-port=0'] : []),
    ...moreFlags,
  ];
}
