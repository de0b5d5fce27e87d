// A window for another site, with a sign-in of its own. It decides where the site may go, and hands over every download
// in place of saving it; the site's pages get nothing of the app.

import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { SiteWindow, SiteWindowOptions } from '../index';
import { launchBrowser, type LaunchOptions } from './launch';
import { SITE_PREFERENCES } from './site-profile';
import { cookiesFor, requestAs, type Cookie } from './site-request';
import { watchTraffic } from './site-traffic';

type Launch = Pick<LaunchOptions, 'program' | 'platform' | 'moreFlags' | 'headless' | 'testPort'>;

const WORLD = 'kinhaven-site';
/** A browser that hangs must not keep the app from ending. */
const PATIENCE = 1000;

export async function openSiteWindow(
  options: SiteWindowOptions,
  launch: Launch,
  opened: (close: () => Promise<void>) => () => void,
): Promise<SiteWindow> {
  const { storageDir } = options;
  const profileDir = storageDir ?? (await mkdtemp(join(tmpdir(), 'kinhaven-site-')));
  // Nothing that the site loads is kept: a file where the cache's folder should be is the only way to have none.
  const noCache = join(profileDir, 'no-cache');
  await mkdir(profileDir, { recursive: true });
  await writeFile(noCache, '');
  const browser = await launchBrowser({
    ...launch,
    profileDir,
    start: `data:text/html;charset=utf-8,<title>${encodeURIComponent(options.title)}</title>`,
    width: options.width,
    height: options.height,
    moreFlags: [...launch.moreFlags, `--disk-cache-dir=${noCache}`, ...(storageDir ? [] : ['--incognito'])],
    preferences: SITE_PREFERENCES,
  });
  const { devtools, page, pageId } = browser;
  let address = '';
  let isOpen = true;
  /** For requests after the window has closed; null once it is to be forgotten. */
  let signIn: Cookie[] | null = [];

  const closed = opened(end);
  void devtools.closed.then(isClosed);
  devtools.on('Target.detachedFromTarget', ({ targetId }) => {
    if (targetId === pageId) void isClosed();
  });
  let ended: Promise<void> | null = null;
  function end(): Promise<void> {
    return (ended ??= (async () => {
      await Promise.race([keepSignIn(), wait(PATIENCE, null, { ref: false })]);
      await browser.end();
      void isClosed();
      if (!storageDir)
        await rm(profileDir, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
      closed();
    })());
  }
  async function isClosed(): Promise<void> {
    if (!isOpen) return;
    isOpen = false;
    options.onClosed();
    await end();
  }

  /** Also after each page: a browser whose window a person closes may be gone before it answers. */
  async function keepSignIn(): Promise<void> {
    const { cookies } = await devtools.send('Storage.getCookies').catch(() => ({ cookies: null }));
    if (cookies) signIn &&= cookies;
  }

  page.on('Page.frameNavigated', ({ frame }) => moved(frame.id, frame.url));
  page.on('Page.navigatedWithinDocument', ({ frameId, url }) => moved(frameId, url));
  page.on('Page.loadEventFired', () => {
    void keepSignIn();
    options.onLoad();
  });
  function moved(frameId: string, url: string): void {
    if (frameId !== pageId) return;
    address = url;
    options.onLoad();
  }

  const window: SiteWindow = {
    url: () => address,
    async run(script) {
      const { executionContextId } = await page.send('Page.createIsolatedWorld', {
        frameId: pageId,
        worldName: WORLD,
      });
      const { result, exceptionDetails } = await page.send('Runtime.evaluate', {
        expression: script,
        contextId: executionContextId,
        awaitPromise: true,
        returnByValue: true,
      });
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      return result.value as unknown;
    },
    async click(x, y) {
      const at = { x, y, button: 'left', clickCount: 1 } as const;
      await page.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...at });
      await page.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...at });
    },
    load: (url) => void page.send('Page.navigate', { url }).catch(() => undefined),
    show() {
      const front = async (): Promise<void> => {
        const { windowId, bounds } = await devtools.send('Browser.getWindowForTarget', { targetId: pageId });
        if (bounds.windowState === 'minimized')
          await devtools.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
        await page.send('Page.bringToFront');
      };
      front().catch(() => undefined);
    },
    close: end,
    request: (url, how) =>
      requestAs(url, how, {
        userAgent,
        cookies: async (of) =>
          isOpen
            ? (await page.send('Network.getCookies', { urls: [of] })).cookies
            : cookiesFor(of, signIn ?? []),
      }),
    forgetSignIn: () => void (signIn = null),
  };

  const [{ userAgent }] = await Promise.all([
    devtools.send('Browser.getVersion'),
    watchTraffic(browser, options, (url) => window.load(url)),
  ]);
  window.load(options.url);
  return window;
}
