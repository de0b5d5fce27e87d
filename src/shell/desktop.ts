// The desktop as this computer offers it: an installed browser for the window, the system's own programs for the rest.

import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { NoticeOptions, Shell } from './index';
import { pathsOf } from './browser/files';
import { findBrowser } from './browser/find';
import { launchBrowser, type Browser } from './browser/launch';
import { openMainWindow } from './browser/main-window';
import { callPage } from './browser/own-world';
import { createPrinter } from './browser/print';
import { createDialogs } from './dialogs';
import { claimSingleInstance } from './instance';
import { createKeystore } from './keystore';
import { createLifecycle } from './lifecycle';
import { createOpeners } from './openers';
import { createPower } from './power';
import { userDataFolder } from './user-data';

export interface DesktopOptions {
  /** The folder of the built app. */
  appDir: string;
  platform?: NodeJS.Platform;
  env?: Readonly<Record<string, string | undefined>>;
  exit?: () => void;
}

export function createDesktop({
  appDir,
  platform = process.platform,
  env = process.env,
  exit,
}: DesktopOptions): Shell {
  const userDataDir = userDataFolder(platform, env);
  const { opened, ...lifecycle } = createLifecycle(exit);
  let current: Browser | null = null;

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

  const { tell: tellPower, ...power } = createPower({
    platform,
    isOnBattery: async () => (await callPage(window(), 'isOnBattery', [])).value === true,
  });

  return {
    userDataDir,
    packaged: !existsSync(join(appDir, '..', 'src')),
    development: env.KINHAVEN_DEV === '1',
    ...lifecycle,
    claimSingleInstance: (onSecond) => claimSingleInstance(userDataDir, process.argv, onSecond, platform),

    async openMainWindow(options) {
      const browser = await launchBrowser({
        ...installed(),
        profileDir: join(userDataDir, 'window'),
        start: options.start,
        width: options.width,
        height: options.height,
        headless: env.KINHAVEN_HEADLESS === '1',
        testPort: env.KINHAVEN_TEST_PORT === '1',
      });
      current = browser;
      const closed = opened(browser.end);
      // There the window belongs to an app of its own, whose "Quit" a person takes for this one's.
      if (platform === 'darwin') void browser.devtools.closed.then(lifecycle.quit);
      return openMainWindow(
        browser,
        {
          ...options,
          onGone() {
            if (current === browser) current = null;
            options.onGone();
            // The browser can outlive its last window.
            void browser.end().then(closed);
          },
        },
        {
          guards: readFileSync(join(appDir, 'guards.js'), 'utf8'),
          transferDir: join(userDataDir, 'to-page'),
          onBattery: (onBattery) => tellPower(onBattery ? 'battery' : 'mains'),
        },
      );
    },

    async pickFiles({ accept = [], multiple = false }) {
      const browser = window();
      const { objectId } = await callPage(browser, 'chooseFiles', [accept.join(), multiple], false);
      return objectId ? pathsOf(browser.page, objectId) : [];
    },
    ask: async (question) => Number((await callPage(window(), 'ask', [question])).value),
    ...createDialogs(platform),
    ...createPrinter(installed),
    ...createOpeners(platform),
    power,
    keystore: createKeystore({ userDataDir, platform, env }),
    ...notYetHere,
  };
}

/** What this desktop can't do. Each says so to whoever asks, and none stops the app. */
const notYetHere = {
  registerUrlScheme: missing('Registering links'),
  relaunchAfterExit: () => {
    throw new Error('Starting afresh is not available on this computer.');
  },
  openSiteWindow: missing('A window for other sites'),
  createTray: missing('An icon beside the clock'),
  notify: ({ onFail }: NoticeOptions) => onFail(new Error('A notice is not available on this computer.')),
  clipboard: {
    readText: missing('The clipboard'),
    writeText: missing('The clipboard'),
    readImage: missing('The clipboard'),
  },
} satisfies Partial<Shell>;

function missing(what: string): () => Promise<never> {
  return () => Promise.reject(new Error(`${what} is not available on this computer.`));
}
