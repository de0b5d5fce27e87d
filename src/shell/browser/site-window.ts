// A window for another site, with a sign-in of its own. It decides where the site may go, and hands over every download
// in place of saving it; the site's pages get nothing of the app.

import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { SiteWindow, SiteWindowOptions } from '../index';
import type { Session } from './devtools';
import { launchBrowser, type LaunchOptions } from './launch';
import { requestAs } from './site-request';

type Launch = Pick<LaunchOptions, 'program' | 'platform' | 'moreFlags' | 'headless' | 'testPort'>;

/** What was heard of an address before it became a download. */
interface Heard {
  chain: string[];
  mime: string;
  total: number;
}

/** So many requests are remembered; a download begins right after its own. */
const REMEMBERED = 500;
const WORLD = 'kinhaven-site';

export async function openSiteWindow(
  options: SiteWindowOptions,
  launch: Launch,
  opened: (close: () => Promise<void>) => () => void,
): Promise<SiteWindow> {
  const { storageDir, allowNavigation } = options;
  const profileDir = storageDir ?? (await mkdtemp(join(tmpdir(), 'kinhaven-site-')));
  const browser = await launchBrowser({
    ...launch,
    profileDir,
    start: 'about:blank',
    width: options.width,
    height: options.height,
    moreFlags: [...launch.moreFlags, '--disk-cache-size=1', ...(storageDir ? [] : ['--incognito'])],
  });
  const { devtools, page, pageId } = browser;
  const chains = new Map<string, string[]>();
  const heard = new Map<string, Heard>();
  let address = '';
  let isOpen = true;

  const closed = opened(browser.end);
  void devtools.closed.then(isClosed);
  devtools.on('Target.detachedFromTarget', ({ targetId }) => {
    if (targetId === pageId) void isClosed();
  });
  async function isClosed(): Promise<void> {
    if (!isOpen) return;
    isOpen = false;
    options.onClosed();
    await browser.end();
    if (!storageDir) await rm(profileDir, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
    closed();
  }

  /** Frames of other sites run in processes of their own, each with its own session. */
  async function watch(session: Session): Promise<void> {
    session.on('Fetch.requestPaused', (paused) => {
      const { requestId, request, frameId, resourceType, redirectedRequestId = '' } = paused;
      const onTop = frameId === pageId && resourceType === 'Document';
      const goOn = (): void =>
        void session.send('Fetch.continueRequest', { requestId }).catch(() => undefined);

      if (paused.responseStatusCode === undefined && !paused.responseErrorReason) {
        const kind = redirectedRequestId ? 'redirect' : 'navigation';
        if (allowNavigation(request.url, kind, onTop)) return goOn();
        session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }).catch(() => undefined);
        return;
      }
      const chain = [...(chains.get(redirectedRequestId) ?? []), request.url];
      remember(chains, requestId, chain);
      const status = paused.responseStatusCode ?? 0;
      const header = (name: string): string =>
        paused.responseHeaders?.find((each) => each.name.toLowerCase() === name)?.value ?? '';
      if (status < 300 || status >= 400) {
        const total = Number(header('content-length')) || 0;
        remember(heard, request.url, { chain, mime: header('content-type'), total });
        if (onTop && status) options.onTopResponse(request.url, status);
      }
      goOn();
    });
    session.on('Page.windowOpen', ({ url }) => {
      if (allowNavigation(url, 'new-window', true)) window.load(url);
    });
    session.on('Target.attachedToTarget', ({ sessionId }) => {
      const frame = devtools.session(sessionId);
      watch(frame)
        .then(() => frame.send('Runtime.runIfWaitingForDebugger'))
        .catch(() => undefined);
    });
    await Promise.all([
      session.send('Page.enable'),
      session.send('Fetch.enable', {
        patterns: [
          { urlPattern: '*', resourceType: 'Document', requestStage: 'Request' },
          { urlPattern: '*', requestStage: 'Response' },
        ],
      }),
      session.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'iframe' }],
      }),
    ]);
  }

  // No second window ever opens: what one asks for loads here or nowhere.
  devtools.on(
    'Target.attachedToTarget',
    ({ sessionId, targetInfo: { type, targetId }, waitingForDebugger }) => {
      if (type === 'page' && targetId !== pageId)
        devtools.send('Target.closeTarget', { targetId }).catch(() => undefined);
      if (waitingForDebugger)
        devtools
          .session(sessionId)
          .send('Runtime.runIfWaitingForDebugger')
          .catch(() => undefined);
    },
  );
  devtools.on('Browser.downloadWillBegin', ({ url, suggestedFilename: name }) => {
    const { chain, mime, total } = heard.get(url) ?? { chain: [url], mime: '', total: 0 };
    options.onDownload({ url, chain, name, mime, total });
  });
  page.on('Page.frameNavigated', ({ frame }) => moved(frame.id, frame.url));
  page.on('Page.navigatedWithinDocument', ({ frameId, url }) => moved(frameId, url));
  page.on('Page.loadEventFired', () => options.onLoad());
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
        const { windowId } = await devtools.send('Browser.getWindowForTarget', { targetId: pageId });
        await devtools.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
        await page.send('Page.bringToFront');
      };
      front().catch(() => undefined);
    },
    close: () => void browser.end(),
    request: (url, how) =>
      requestAs(url, how, {
        userAgent,
        // Once the window has closed only links that need no sign-in still work.
        cookies: async (urls) => (isOpen ? (await page.send('Network.getCookies', { urls })).cookies : []),
      }),
  };

  const [{ userAgent }] = await Promise.all([
    devtools.send('Browser.getVersion'),
    devtools.send('Browser.setDownloadBehavior', { behavior: 'deny', eventsEnabled: true }),
    // An empty list refuses everything without asking.
    devtools.send('Browser.grantPermissions', { permissions: [] }),
    watch(page),
  ]);
  window.load(options.url);
  return window;
}

function remember<T>(map: Map<string, T>, key: string, value: T): void {
  map.delete(key);
  map.set(key, value);
  if (map.size > REMEMBERED) map.delete(map.keys().next().value!);
}
