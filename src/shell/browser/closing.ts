// Closing and reloading the window, and quitting, ask the page first: something that a parent has written may not be kept yet.

import { setTimeout as wait } from 'node:timers/promises';
import type { MainWindow, MainWindowOptions } from '../index';
import type { Browser } from './launch';

interface Closing extends Pick<MainWindow, 'show' | 'hide' | 'close'> {
  isHidden(): boolean;
  /** Once what the page has saved last is with the host. */
  settled(): Promise<void>;
  /** Somebody closes the window: settles once it is decided whether it goes. */
  onCloseAsked: ((decided: Promise<unknown>) => void) | undefined;
}

/** A page that answers later than this is asking a parent, who must see the window. */
const AT_ONCE = 300;
/** A page that gives no sign for this long answers nothing any more. */
const PATIENCE = 5000;

/** Answers what asks the page whether the window may go. */
export function askBeforeClosing(
  { page, pageId }: Browser,
  options: Pick<MainWindowOptions, 'mayClose' | 'onCloseRequest'>,
  window: Closing,
): () => Promise<boolean> {
  /** Where the page is about to go, and whether everybody has agreed. */
  let journey: string | null = null;
  let isAgreed = false;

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
    window.onCloseAsked?.(decided);
  }

  async function travel(to: string): Promise<void> {
    if (!(await mayClose())) return;
    await window.settled();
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
    if (!(await within(AT_ONCE, answer)) && window.isHidden()) await window.show();
    while (!(await within(PATIENCE, answer))) if (!(await within(PATIENCE, evaluate('0')))) return true;
    return answer;
  }

  return mayClose;
}
