// The app's one window: its page, bridge and guards, and what happens when it is hidden or made too small.

import { setTimeout as wait } from 'node:timers/promises';
import type { MainWindow, MainWindowOptions, Plain } from '../index';
import type { ServiceNote } from '../page-start';
import { isSameFile, openBridge } from './bridge';
import { askBeforeClosing } from './closing';
import { forwardConsole } from './console';
import { comeBackAfterCrashes } from './crashes';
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
/** A page that is still loading is asked again after this. */
const SOON = 300;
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

  page.on('Page.frameNavigated', ({ frame }) => {
    if (frame.id === pageId) started ||= isSameFile(frame.url, options.page);
  });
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

  const frame: Omit<MainWindow, 'mayClose'> = {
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
    async ask(question) {
      while (loading && !gone) await wait(SOON, null, { ref: false });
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
  const mayClose = askBeforeClosing(browser, options, {
    ...frame,
    isHidden: () => !visible,
    settled,
    onCloseAsked,
  });
  comeBackAfterCrashes(browser, options, {
    onCrash: () => void (loading = true),
    isLost: () => loading && !gone,
  });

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
    if (!errorText) return { ...frame, mayClose };
    // The empty page before the app's own can be on its way still, and cut this one off.
    if (left <= 1) throw new Error(`The window can’t show its page: ${errorText}`);
  }
}
