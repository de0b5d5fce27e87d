// The desktop as this computer offers it: an installed browser for the window, the system's own programs for the rest.

import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { MainWindow, MainWindowOptions, NoticeOptions, Shell, Tray, TrayOptions } from './index';
import { findBrowser } from './browser/find';
import { emptyPage, launchBrowser, type Browser } from './browser/launch';
import { openMainWindow } from './browser/main-window';
import { createPrinter } from './browser/print';
import { openSiteWindow } from './browser/site-window';
import { createWindowServices } from './browser/services';
import { createDialogs, pickFileOrFolder } from './dialogs';
import { claimSingleInstance } from './instance';
import { createKeystore } from './keystore';
import { createLifecycle } from './lifecycle';
import { connectBus, shareBus } from './linux/bus';
import { createNotices } from './linux/notices';
import { createStatusItem } from './linux/status-item';
import { createOpeners } from './openers';
import { createPower } from './power';
import { startAfterExit } from './relaunch';
import { createTrayHelper } from './tray-helper';
import { registerUrlScheme } from './url-scheme';
import { userFolders } from './user-folders';
import { userDataFolder } from './user-data';

export interface DesktopOptions {
  /** The folder of the built app. */
  appDir: string;
  platform?: NodeJS.Platform;
  env?: Readonly<Record<string, string | undefined>>;
  exit?: () => void;
}

/** The version of the browser that the page is built for. In an older one parts of it stay empty, without a word. */
const OLDEST = 120;
/** A window that takes longer to open is spoken of, in seconds. */
const LONG = 60;
/** A page that shows a question has no turn until it is answered. */
const TURN = 2000;

/** While this process is busy itself the time stands still: what came in meanwhile is heard first. */
async function patience(): Promise<void> {
  for (let left = TURN; left > 0; left -= 50) await wait(50, null, { ref: false });
}

export function createDesktop({
  appDir,
  platform = process.platform,
  env = process.env,
  exit,
}: DesktopOptions): Shell {
  const userDataDir = userDataFolder(platform, env);
  const { opened, sessionEnds, activated, isQuitting, ...lifecycle } = createLifecycle(exit);
  let current: Browser | null = null;
  let mainWindow: MainWindow | null = null;
  /** Settles once the browser of a closing window has ended, and the app with it when there is no other window. */
  let windowEnds: Promise<void> = Promise.resolve();
  /** Whether a window that somebody closes goes. Where it asks first, its question is in sight. */
  let closeDecided: Promise<unknown> = Promise.resolve();
  let isOpening = false;
  /** Closes what was said of a window that takes long to open. */
  let late: AbortController | null = null;

  const installed = () => {
    const program = findBrowser(platform, env);
    if (!program)
      throw new Error(
        'Kinhaven opens its window with an installed browser: install Chromium, Google Chrome or Microsoft Edge.',
      );
    const moreFlags = env.KINHAVEN_BROWSER_FLAGS?.split(/\s+/).filter((flag) => !!flag) ?? [];
    return { program, platform, moreFlags };
  };
  const window = (): Browser => {
    if (!current) throw new Error('Kinhaven has no window open.');
    return current;
  };

  const icon = join(appDir, 'assets', 'icon.png');
  const headless = env.KINHAVEN_HEADLESS === '1';
  const bus = shareBus();
  const services = createWindowServices(window, (onBattery) => tellPower(onBattery ? 'battery' : 'mains'));
  const { tell: tellPower, ...power } = createPower({ platform, isOnBattery: services.isOnBattery });
  const dialogs = createDialogs(platform);
  const showOnDesktop = createNotices(bus, icon);

  const ask: Shell['ask'] = async (question) => {
    if (!mainWindow) throw new Error('Kinhaven has no window open.');
    return mainWindow.ask(question);
  };

  /** The browser's own notices serve where the desktop has none for other programs. */
  async function notify(notice: NoticeOptions): Promise<void> {
    if (platform === 'linux' && !headless)
      try {
        return await showOnDesktop(notice);
      } catch {
        // Its bus or the program that shows notices is missing.
      }
    await services.showNotice(notice);
  }

  /** A browser that is only slow may still open: whoever ended it would never see the window. */
  function tellLate(): void {
    late ??= new AbortController();
    void dialogs.alert(
      'Kinhaven’s window hasn’t opened yet',
      'The browser that shows it doesn’t answer. On a busy computer it may still open. If it doesn’t, restart the computer and open Kinhaven again.',
      late.signal,
    );
  }

  async function openWindow(options: MainWindowOptions): Promise<MainWindow> {
    const { moreFlags, ...program } = installed();
    const browser = await launchBrowser({
      ...program,
      // The browser keeps no secret of the app's page, and would ask for the keyring's password all the same.
      moreFlags: ['--password-store=basic', ...moreFlags],
      profileDir: join(userDataDir, 'window'),
      start: emptyPage('Kinhaven'),
      width: options.width,
      height: options.height,
      headless,
      testPort: env.KINHAVEN_TEST_PORT === '1',
    });
    const { product } = await browser.devtools.send('Browser.getVersion').catch(() => ({ product: '' }));
    if (Number(/\/(\d+)/.exec(product)?.[1]) < OLDEST) {
      await browser.end();
      throw new Error(
        `The browser that shows Kinhaven’s window is too old (${program.program}). Update it, and open Kinhaven again.`,
      );
    }
    current = browser;
    let close = browser.end;
    const ended = browser.devtools.closed.then(browser.end).then(opened(() => close()));
    // There the window belongs to an app of its own, whose "Quit" a person takes for this one's.
    if (platform === 'darwin') void browser.devtools.closed.then(lifecycle.quit);
    const window = await openMainWindow(
      browser,
      {
        ...options,
        onGone() {
          if (current === browser) current = mainWindow = null;
          options.onGone();
          windowEnds = ended;
          // The browser can outlive its last window.
          void browser.end();
        },
      },
      {
        guards: readFileSync(join(appDir, 'guards.js'), 'utf8'),
        transferDir: join(userDataDir, 'to-page'),
        onServiceNote: services.heard,
        onCloseAsked: (decided) => void (closeDecided = decided),
        onClosing: () => void (windowEnds = ended),
      },
    );
    close = window.close;
    mainWindow = window;
    return window;
  }

  return {
    userDataDir,
    packaged: !existsSync(join(appDir, '..', 'src')),
    development: env.KINHAVEN_DEV === '1',
    ...lifecycle,
    mayQuit: async () => (await mainWindow?.mayClose()) ?? true,
    claimSingleInstance: (onSecond) =>
      claimSingleInstance(
        userDataDir,
        process.argv,
        async (argv) => {
          // That the window is being closed is heard once its page has had a turn.
          const evaluated = current?.page.send('Runtime.evaluate', { expression: '0' });
          const turn = Promise.resolve(evaluated).catch(() => undefined);
          const stays = async (): Promise<boolean> => {
            await Promise.race([turn.then(() => closeDecided), patience()]).catch(() => undefined);
            await windowEnds;
            return !isQuitting();
          };
          if (!(await stays())) return false;
          onSecond(argv);
          if (isOpening) {
            if (late) tellLate();
            return true;
          }
          activated();
          // A page that was too busy to say so may be closing all the same.
          await turn;
          return stays();
        },
        platform,
      ),

    async openMainWindow(options) {
      isOpening = true;
      // Each second counts by itself: none passes while the computer sleeps.
      let left = LONG;
      const seconds = setInterval(() => --left || tellLate(), 1000);
      try {
        return await openWindow(options);
      } catch (error) {
        await windowEnds;
        // Closed before its page was there, it takes the app with it, and that is no trouble to speak of.
        if (isQuitting()) return await new Promise<never>(() => undefined);
        throw error;
      } finally {
        clearInterval(seconds);
        late?.abort();
        late = null;
        isOpening = false;
      }
    },

    pickFiles: services.pickFiles,
    ask,
    clipboard: services.clipboard,
    notify,
    createTray: showTray,
    ...dialogs,
    pickFileOrFolder: (options) => pickFileOrFolder({ ...services, ...dialogs, ask }, options),
    userFolders: () => userFolders(platform, env),
    ...createPrinter(installed, opened),
    ...createOpeners(platform, bus),
    power,
    keystore: createKeystore({ userDataDir, platform, env }),

    async registerUrlScheme(scheme, command) {
      if (!headless) await registerUrlScheme(scheme, command, { platform, env, icon });
    },
    relaunchAfterExit: (command = [process.execPath, ...process.argv.slice(1, 2)]) => startAfterExit(command),
    openSiteWindow: (options) =>
      openSiteWindow(options, { ...installed(), headless, testPort: env.KINHAVEN_TEST_PORT === '1' }, opened),
  };

  async function showTray(tray: TrayOptions): Promise<Tray> {
    if (headless) return { balloon: () => undefined };
    if (platform === 'linux') return createStatusItem(tray, connectBus);
    return createTrayHelper(tray, platform, sessionEnds);
  }
}
