// Turns a page of markup into a PDF or a picture, in a browser of its own that nobody sees and that ends with the
// request.

import { once } from 'node:events';
import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn, setTimeout as wait } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import type { PdfOptions, Shell } from '../index';
import type { WindowLife } from '../lifecycle';
import { isSameFile } from './bridge';
import type { Session } from './devtools';
import { launchBrowser, type Browser, type LaunchOptions } from './launch';

type Printer = Pick<Shell, 'htmlToPdf' | 'htmlToPng'>;

/** A picture on the web that doesn't arrive is left out after this long. */
const PATIENCE = 15_000;
/** How long an app that ends waits for a page that is being printed. */
const LAST_PAGE = 30_000;
const MM_PER_INCH = 25.4;
const [HIGH, WIDE] = [0.79 * MM_PER_INCH, 0.59 * MM_PER_INCH];
/** Its folders name the app's process: whatever ended that one, the next start finds what is left. */
const FOLDER = 'kinhaven-print-';
const usualMargin = { top: HIGH, right: WIDE, bottom: HIGH, left: WIDE };

export function createPrinter(
  launch: () => Pick<LaunchOptions, 'program' | 'platform' | 'moreFlags'>,
  opened: WindowLife['opened'],
): Printer {
  void clearLeftovers();

  /** Who exports a newsletter and closes the app finds it, and nothing of it stays behind elsewhere. */
  function withPage<T>(html: string, size: [number, number], use: (page: Session) => Promise<T>): Promise<T> {
    const end = new AbortController();
    const made = print(end.signal, html, size, use);
    // By the next turn whoever asked has put it on disk.
    const kept = made.then(nextTurn, nextTurn);
    const closed = opened(async () => {
      await Promise.race([kept, wait(LAST_PAGE)]);
      end.abort();
      await kept;
    });
    void kept.then(closed);
    return made;
  }

  async function print<T>(
    signal: AbortSignal,
    html: string,
    [width, height]: [number, number],
    use: (page: Session) => Promise<T>,
  ): Promise<T> {
    const profileDir = await mkdtemp(join(tmpdir(), `${FOLDER}${process.pid}-`));
    const file = join(profileDir, 'page.html');
    try {
      const browser = await launchBrowser({
        ...launch(),
        profileDir,
        start: 'about:blank',
        width,
        height,
        headless: true,
        testPort: false,
      });
      const draw = async ({ page }: Browser): Promise<T> => {
        await page.send('Emulation.setScrollbarsHidden', { hidden: true });
        await sizeTo(page, width, height);
        // The mark at its start says how it is encoded, whatever the page does.
        await writeFile(file, `\uFEFF${html}`, { mode: 0o600 });
        await open(page, file);
        await rm(file);
        await page.send('Runtime.evaluate', { expression: settled, awaitPromise: true });
        return use(page);
      };
      try {
        signal.throwIfAborted();
        const stopped = once(signal, 'abort').then(() => Promise.reject(signal.reason as Error));
        return await Promise.race([draw(browser), stopped]);
      } finally {
        await browser.end();
      }
    } finally {
      await rm(profileDir, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
    }
  }

  return {
    htmlToPdf: (html, { landscape = false, margin }: PdfOptions) =>
      withPage(html, [794, 1123], async (page) => {
        const { top, right, bottom, left } = margin ?? usualMargin;
        const { stream } = await page.send('Page.printToPDF', {
          landscape,
          paperWidth: 210 / MM_PER_INCH,
          paperHeight: 297 / MM_PER_INCH,
          marginTop: top / MM_PER_INCH,
          marginRight: right / MM_PER_INCH,
          marginBottom: bottom / MM_PER_INCH,
          marginLeft: left / MM_PER_INCH,
          printBackground: true,
          transferMode: 'ReturnAsStream',
        });
        return readStream(page, stream!);
      }),

    htmlToPng: (html, { width, minHeight, maxHeight }) =>
      withPage(html, [width, minHeight], async (page) => {
        const { result } = await page.send('Runtime.evaluate', { expression: wholeHeight });
        const height = Math.max(Math.ceil(Number(result.value) || 1000), minHeight);
        // A page that is higher than the picture may be is drawn smaller, and not cut off.
        await sizeTo(page, width, height, Math.min(1, maxHeight / height));
        await page.send('Runtime.evaluate', { expression: settled, awaitPromise: true });
        const { data } = await page.send('Page.captureScreenshot', { format: 'png' });
        return Buffer.from(data, 'base64');
      }),
  };
}

/** What an app that was killed while it printed has left. */
async function clearLeftovers(): Promise<void> {
  for (const name of await readdir(tmpdir()).catch(() => [])) {
    const pid = name.startsWith(FOLDER) && Number(name.slice(FOLDER.length).split('-')[0]);
    if (pid && !isRunning(pid))
      await rm(join(tmpdir(), name), { recursive: true, force: true }).catch(() => undefined);
  }
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

/**
 * Opened as a file, a page may be of any size, and show the archive's photos from where they lie. The browser may still be
 * on its way to its first page; this journey takes the place of that one.
 */
async function open(page: Session, file: string): Promise<void> {
  const address = pathToFileURL(file).href;
  const isThere = new Promise<void>((resolve) =>
    page.on('Page.frameNavigated', ({ frame }) => {
      if (isSameFile(frame.url, address)) page.on('Page.domContentEventFired', () => resolve());
    }),
  );
  await page.send('Page.enable');
  await page.send('Page.navigate', { url: address });
  await isThere;
}

/** The body's own height leaves out the margins that stand beyond it. */
const wholeHeight = 'Math.max(document.documentElement.scrollHeight, document.body.scrollHeight)';

async function sizeTo(page: Session, width: number, height: number, scale = 1): Promise<void> {
  await page.send('Emulation.setDeviceMetricsOverride', {
    width,
    height,
    deviceScaleFactor: scale,
    mobile: false,
  });
}

/** Every picture and letter is there, and the layout has followed. */
const settled = `Promise.race([
  new Promise((done) => setTimeout(done, ${PATIENCE})),
  Promise.all([document.fonts.ready, ...[...document.images].map((image) => image.decode().catch(() => null))]),
]).then(() => new Promise((done) => requestAnimationFrame(() => setTimeout(done))))`;

async function readStream(page: Session, handle: string): Promise<Uint8Array> {
  const parts: Buffer[] = [];
  for (;;) {
    const { data, base64Encoded, eof } = await page.send('IO.read', { handle, size: 4 * 1024 * 1024 });
    parts.push(Buffer.from(data, base64Encoded ? 'base64' : 'utf8'));
    if (eof) return Buffer.concat(parts);
  }
}
