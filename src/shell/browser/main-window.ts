// The app's one window: its page, bridge and guards, and what happens when it is closed, hidden or made too small.

import { setTimeout as wait } from 'node:timers/promises';
import type { MainWindow, MainWindowOptions, Plain } from '../index';
import type { ServiceNote } from '../page-start';
import { isSameFile, openBridge } from './bridge';
import { forwardConsole } from './console';
import { guardWindow } from './guards';
import type { Browser } from './launch';

export interface WindowParts {
  /** The built script of `shell/page/guards.ts`. */
  guards: string;
  /** A folder that large messages to the page pass through. */
  transferDir: string;
  onServiceNote?: (note: ServiceNote) => void;
  /** Somebody closes the window: settles once it is decided whether it goes. */
  onCloseAsked?: (decided: Promise<unknown>) => void;
  /** The window is about to close; what its page saves may take a while. */
  onClosing?: () => void;
}

/** The window's colour until its page is there. */
const DARK = { r: 10, g: 11, b: 12 };
/** How often the window is led to the app's page. */
const TRIES = 5;
/** A page that crashes again this soon is loaded after a pause, which grows each time: it may do so whenever it loads. */
const STEADY = 60_000;
const CRASH_PAUSE = 2_000;
/** A page that answers later than this is asking a parent, who must see the window. */
const AT_ONCE = 300;
/** How long a closing window waits for its page, and how many times as long while something is still on its way. */
const PATIENCE = 5000;
const ROUNDS = 6;

export async function openMainWindow(
  browser: Browser,
  options: MainWindowOptions,
  { guards, transferDir, onServiceNote = () => undefined, onCloseAsked, onClosing }: WindowParts,
): Promise<MainWindow> {
  const { devtools, page, pageId } = browser;
  let visible = true;
  let isMaximized = false;
  /** Where the page is about to go, and whether everybody has agreed. */
  let journey: string | null = null;
  let isAgreed = false;
  let started = false;
  let loading = true;
  let gone = false;
  /** What the host told while no page was there to hear it. */
  const untold: [channel: string, payload: Plain][] = [];

  const bridge = openBridge(page, pageId, options, transferDir);
  forwardConsole(page, options, (text) => bridge.isOwnLine(text));

  const isGone = (): void => {
    if (gone) return;
    gone = true;
    options.onGone();
  };
  devtools.on('Target.detachedFromTarget', ({ targetId }) => {
    if (targetId === pageId) isGone();
  });
  void devtools.closed.then(isGone);

  // A reload asks the same question as a close; only the navigation that has begun tells them apart. One that is refused never
  // begins, and the page can take its time: a parent's whole timeline may be on its way.
  for (const event of ['Page.frameRequestedNavigation', 'Page.frameStartedNavigating'] as const)
    page.on(event, ({ frameId, url }) => {
      if (frameId === pageId) journey = url;
    });
  for (const event of ['Page.frameStoppedLoading', 'Page.navigatedWithinDocument'] as const)
    page.on(event, ({ frameId }) => {
      if (frameId === pageId) journey = null;
    });
  page.on('Page.frameNavigated', ({ frame }) => {
    if (frame.id !== pageId) return;
    journey = null;
    isAgreed = false;
    started ||= isSameFile(frame.url, options.page);
  });
  page.on('Page.javascriptDialogOpening', ({ type, hasBrowserHandler }) => {
    const answer = (accept: boolean): void =>
      void page.send('Page.handleJavaScriptDialog', { accept }).catch(() => undefined);
    if (type !== 'beforeunload') return hasBrowserHandler ? undefined : answer(true);
    const to = journey;
    journey = null;
    if (to !== null) {
      answer(isAgreed);
      if (!isAgreed) void travel(to).catch(() => undefined);
      return;
    }
    answer(false);
    const request = options.onCloseRequest?.();
    if (request === 'hide') void window.hide();
    // Whoever quits was asked before, and the end of a log-on waits for nobody.
    else if (request === 'close') void window.close();
    else leave();
  });

  function leave(): void {
    const decided = mayClose().then((may) => void (may && window.close()));
    onCloseAsked?.(decided);
  }

  async function travel(to: string): Promise<void> {
    if (!(await mayClose())) return;
    await settled();
    isAgreed = true;
    // With the place in the page that a link led to, it would only scroll there.
    await page.send('Page.navigate', { url: to.replace(/#.*/, '') });
  }

  let asked: Promise<boolean> | null = null;
  const mayClose = (): Promise<boolean> => (asked ??= askPage().finally(() => (asked = null)));

  /** A page that is gone, or that answers nothing any more, holds nobody up. */
  async function askPage(): Promise<boolean> {
    const evaluate = (expression: string): Promise<unknown> =>
      page.send('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true }).then(
        ({ result }) => result.value,
        () => undefined,
      );
    const answer = evaluate(options.mayClose).then((value) => value !== false);
    const within = (ms: number, what: Promise<unknown>): Promise<boolean> =>
      Promise.race([what.then(() => true), wait(ms, false, { ref: false })]);
    if (!(await within(AT_ONCE, answer)) && !visible) await window.show();
    while (!(await within(PATIENCE, answer))) if (!(await within(PATIENCE, evaluate('0')))) return true;
    return answer;
  }

  const isThere = (): void => {
    loading = false;
    for (const event of untold.splice(0)) bridge.emit(...event);
  };
  page.on('Page.frameStartedLoading', ({ frameId }) => {
    if (frameId === pageId) loading = true;
  });
  // A link to a place in the page begins like a journey, too.
  page.on('Page.navigatedWithinDocument', ({ frameId }) => {
    if (frameId === pageId) isThere();
  });
  page.on('Page.loadEventFired', () => {
    // The empty page before the app's own may still be loading.
    if (!started) return;
    isThere();
    // Going back to the empty page would show nothing.
    page.send('Page.resetNavigationHistory').catch(() => undefined);
    // The browser only asks before closing once a person has used the page.
    page.send('Runtime.evaluate', { expression: '0', userGesture: true }).catch(() => undefined);
    options.onLoaded();
  });

  // Sync and imports run in the page: out of sight, nobody would see that they stopped.
  let crashedAt = -Infinity;
  let pause = 0;
  page.on('Inspector.targetCrashed', () => {
    options.onFailure('The page crashed, and is loaded anew.');
    const isSteady = performance.now() - crashedAt > STEADY + pause;
    crashedAt = performance.now();
    pause = isSteady ? 0 : Math.min(pause * 2 || CRASH_PAUSE, STEADY);
    loading = true;
    void comeBack();
  });

  async function comeBack(): Promise<void> {
    if (pause) await wait(pause, null, { ref: false });
    // A parent may have pressed the browser's own button meanwhile.
    if (loading && !gone) await page.send('Page.navigate', { url: options.page }).catch(() => undefined);
  }

  // A check follows every change, also one that comes while the last is still being looked at.
  let waiting = false;
  let checked = Promise.resolve();
  page.on('Page.frameResized', () => {
    if (waiting) return;
    waiting = true;
    checked = checked
      .then(() => {
        waiting = false;
        return keepSize();
      })
      .catch(() => undefined);
  });
  async function keepSize(): Promise<void> {
    const { windowId, bounds } = await devtools.send('Browser.getWindowForTarget', { targetId: pageId });
    if (bounds.windowState !== 'minimized') isMaximized = bounds.windowState === 'maximized';
    if (bounds.windowState !== 'normal') return;
    const width = Math.max(bounds.width ?? 0, options.minWidth);
    const height = Math.max(bounds.height ?? 0, options.minHeight);
    if (width === bounds.width && height === bounds.height) return;
    await devtools.send('Browser.setWindowBounds', { windowId, bounds: { width, height } });
  }

  /** A save that was made right before the page goes still reaches the host. */
  async function settled(): Promise<void> {
    const through = bridge.settled().then(
      () => true,
      () => true,
    );
    for (let round = 0; round < ROUNDS; round++) {
      const isThrough = await Promise.race([through, wait(PATIENCE, false, { ref: false })]);
      // A slow computer takes its time over a family's whole timeline.
      if (isThrough || !bridge.isTaking()) return;
    }
  }

  async function setState(...states: ('normal' | 'minimized' | 'maximized')[]): Promise<void> {
    const { windowId } = await devtools.send('Browser.getWindowForTarget', { targetId: pageId });
    for (const windowState of states)
      await devtools.send('Browser.setWindowBounds', { windowId, bounds: { windowState } });
  }

  const window: MainWindow = {
    emit: (channel, payload) =>
      loading ? void untold.push([channel, payload]) : bridge.emit(channel, payload),
    async show() {
      const { bounds } = await devtools.send('Browser.getWindowForTarget', { targetId: pageId });
      // The browser maximises a window only from its normal size.
      if (bounds.windowState === 'minimized')
        await setState('normal', ...(isMaximized ? ['maximized' as const] : []));
      await page.send('Page.bringToFront');
      visible = true;
    },
    async hide() {
      visible = false;
      await setState('minimized');
    },
    isVisible: () => visible && !gone,
    isLoading: () => loading,
    async openDevTools() {
      await devtools.send('Target.openDevTools', { targetId: pageId });
    },
    mayClose,
    async ask(question) {
      while (loading && !gone) await wait(AT_ONCE, null, { ref: false });
      const expression = `${options.ask}(${JSON.stringify(question)})`;
      const asking = { expression, awaitPromise: true, returnByValue: true };
      const { result, exceptionDetails } = await page.send('Runtime.evaluate', asking);
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      return Number(result.value);
    },
    async close() {
      onClosing?.();
      await settled();
      await browser.end();
    },
  };

  await Promise.all([
    page.send('Emulation.setDefaultBackgroundColorOverride', { color: DARK }),
    page.send('Page.enable'),
    page.send('Runtime.enable'),
    page.send('Inspector.enable'),
    bridge.ready,
    guardWindow(browser, {
      script: guards,
      holdClose: options.onCloseRequest !== null,
      onNewWindow: options.onNewWindow,
      onVisible: (now) => void (visible = now),
      onServiceNote,
    }),
  ]);
  for (let left = TRIES; ; left--) {
    const { errorText } = await page.send('Page.navigate', { url: options.page });
    if (!errorText) return window;
    // The empty page before the app's own can be on its way still, and cut this one off.
    if (left <= 1) throw new Error(`The window can’t show its page: ${errorText}`);
  }
}
