import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { chromium } from 'playwright-core';
import sharp from 'sharp';
import { extractText, getDocumentProxy } from 'unpdf';
import { expect, onTestFinished, test, vi } from 'vitest';
import { findBrowser } from '../../src/shell/browser/find';
import { createDesktop } from '../../src/shell/desktop';
import { root } from '../../tools/build.mjs';
import { spawnHost } from './app';

function desktop() {
  const dir = mkdtempSync(join(tmpdir(), 'kh-desktop-'));
  const env = { ...process.env, KINHAVEN_USER_DATA: dir, KINHAVEN_HEADLESS: '1', KINHAVEN_TEST_PORT: '1' };
  let ended = (): void => undefined;
  const shell = createDesktop({ appDir: join(root, 'dist'), env, exit: () => ended() });
  onTestFinished(async () => {
    await new Promise<void>((exit) => {
      ended = exit;
      shell.quit();
    });
    rmSync(dir, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
  });
  return { shell, dir };
}

/** The desktop with its window open, and the page as a person has it before them. */
async function open({ shell, dir } = desktop()) {
  const pageOf = (name: string) => pathToFileURL(join(root, 'dist', 'renderer', name)).href;
  void shell.openMainWindow({
    page: pageOf('index.html'),
    width: 1200,
    height: 800,
    minWidth: 900,
    minHeight: 600,
    bridge: {
      values: { platform: 'linux', version: '1.2.3', settings: {} },
      script: readFileSync(join(root, 'dist', 'preload.js'), 'utf8'),
      handle: () => Promise.resolve(null),
    },
    onConsole: () => undefined,
    onFailure: () => undefined,
    onNewWindow: () => undefined,
    mayClose: 'globalThis.mayClose?.()',
    ask: 'askForHost',
    onCloseRequest: null,
    onLoaded: () => undefined,
    onGone: () => undefined,
  });
  const portFile = join(dir, 'window', 'DevToolsActivePort');
  const port = () => readFileSync(portFile, 'utf8').split('\n')[0];
  await expect.poll(port, { timeout: 20_000 }).toBeTruthy();
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port()}`);
  const [page] = browser.contexts()[0]!.pages();
  await page!.waitForURL(/index\.html/);
  await page!.waitForLoadState('load');
  return { shell, dir, page: page! };
}

test('a parent chooses files and drops them on the page', async () => {
  const { shell, dir, page } = await open();
  const files = ['Mia & Max #1.jpg', 'Größe.pdf'].map((name) => join(dir, name));
  for (const file of files) writeFileSync(file, 'x');

  const person = await page.context().newCDPSession(page);
  await person.send('Page.enable');
  await person.send('Page.setInterceptFileChooserDialog', { enabled: true });
  person.on('Page.fileChooserOpened', ({ backendNodeId }) => {
    void person.send('DOM.setFileInputFiles', { files, backendNodeId });
  });
  expect(await shell.pickFiles({ accept: ['.jpg', '.pdf'], multiple: true })).toEqual(files);

  await page.evaluate(() => {
    const heard: string[] = [];
    Object.assign(globalThis, { heard });
    document.body.addEventListener('dragover', (event) => event.preventDefault());
    document.body.addEventListener('drop', (event) => {
      event.preventDefault();
      for (const file of event.dataTransfer!.files) heard.push((file as File & { path: string }).path);
    });
  });
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await person.send('Input.dispatchDragEvent', {
      type,
      x: 300,
      y: 300,
      data: { items: [], files, dragOperationsMask: 1 },
    });
  await expect
    .poll(() => page.evaluate(() => (globalThis as unknown as { heard: string[] }).heard))
    .toEqual(files);

  await shell.clipboard.writeText('Größe\n“Mia”');
  expect([await shell.clipboard.readText(), await shell.clipboard.readImage()]).toEqual([
    'Größe\n“Mia”',
    null,
  ]);
  expect(await page.evaluate(() => Notification.permission)).toBe('denied');
  await shell.notify({ title: 'Kinhaven', body: 'Two new photos', onClick: () => undefined });
  expect(await shell.power.isOnBattery()).toBe(false);
});

/** Stands in for the system's message boxes, and notes in `said` what they show, and that they close before anybody reads them. */
function messages({ areRead = true } = {}) {
  const dir = mkdtempSync(join(tmpdir(), 'kh-start-'));
  onTestFinished(() => rmSync(dir, { recursive: true, force: true }));
  const said = join(dir, 'said');
  const show = `for each; do echo "$each"; done >>'${said}'`;
  const stay = `trap "echo closed >>'${said}'; exit" TERM\nwhile :; do /bin/sleep 0.1; done`;
  writeFileSync(join(dir, 'zenity'), `#!/bin/sh\n${show}\n${areRead ? '' : stay}\n`, { mode: 0o755 });
  writeFileSync(said, '');
  const all = (): string[] => readFileSync(said, 'utf8').split('--error').slice(1);
  return { dir, said, all };
}

test('a parent reads why the app can’t start', async () => {
  const { dir, said, all } = messages();
  for (const userData of [join(dir, 'data'), join(said, 'data')]) {
    const host = spawnHost(userData, { env: { PATH: dir, KINHAVEN_BROWSER: '' } });
    expect(await once(host, 'exit')).toEqual([1, null]);
  }
  const [browser, folder] = all();
  expect(browser).toContain('install Chromium, Google Chrome or Microsoft Edge');
  expect(folder).toContain(`keeps your family’s records:\n${join(said, 'data')}`);
});

test('a launch begins anew while the box of one that failed still stands', async () => {
  const { dir, all } = messages({ areRead: false });
  const start = () => spawnHost(join(dir, 'data'), { env: { PATH: dir, KINHAVEN_BROWSER: '' } });
  const first = start();
  await expect.poll(all).toHaveLength(1);
  const second = start();
  expect(await once(first, 'exit')).toEqual([1, null]);
  await expect.poll(all).toHaveLength(2);
  await expect.poll(() => all().join()).toContain('closed');
  second.kill();
  await once(second, 'exit');
});

test('a parent reads after a minute, and at each further click, that there is no window yet; a slow one still opens', async () => {
  const { dir, all } = messages({ areRead: false });
  const browser = join(dir, 'browser');
  const wakes = join(dir, 'wakes');
  const slow = `until [ -e '${wakes}' ]; do sleep 0.1; done; exec '${findBrowser()}' "$@"`;
  writeFileSync(browser, `#!/bin/sh\n${slow}\n`, { mode: 0o755 });
  vi.stubEnv('PATH', `${dir}${delimiter}${process.env['PATH']}`);
  vi.stubEnv('KINHAVEN_BROWSER', browser);
  onTestFinished(() => void vi.unstubAllEnvs());
  const app = desktop();
  await app.shell.claimSingleInstance(() => undefined);
  const click = async () => expect(await once(spawnHost(app.dir), 'exit')).toEqual([0, null]);

  vi.useFakeTimers({ toFake: ['setInterval'] });
  const opened = open(app);
  await click();
  expect(all()).toEqual([]);
  vi.advanceTimersByTime(60_000);
  vi.useRealTimers();
  await expect.poll(all).toEqual([expect.stringContaining('hasn’t opened yet')]);
  await click();
  await expect.poll(all).toHaveLength(2);

  writeFileSync(wakes, '');
  await opened;
  await expect.poll(() => all().at(-1)).toMatch(/closed\s+closed/);
  await click();
  expect(all()).toHaveLength(2);
});

test('a newsletter of 20 MB with its pictures inside becomes a PDF and a picture, and leaves nothing behind', async () => {
  const { shell, dir } = desktop();
  vi.stubEnv('TMPDIR', dir);
  onTestFinished(() => void vi.unstubAllEnvs());
  const noise = { type: 'gaussian' as const, mean: 128, sigma: 60 };
  const photo = await sharp({ create: { width: 1100, height: 900, channels: 3, background: '#000', noise } })
    .jpeg({ quality: 90 })
    .toBuffer();
  const picture = `<p><img width="400" src="data:image/jpeg;base64,${photo.toString('base64')}"></p>`;
  const end = '<div style="height: 50px; background: #c9a96e">The end</div>';
  const html = `<!doctype html><body><h1>June</h1>${picture.repeat(Math.ceil(20_000_000 / picture.length))}${end}`;
  const tall = `<!doctype html><body style="margin: 0"><div style="height: 15950px"></div>${end}`;

  const [printed, drawn, short, small] = await Promise.all([
    shell.htmlToPdf(html, {}),
    ...(
      [
        [html, 760],
        ['<p>Hi', 430],
        [tall, 760],
      ] as const
    ).map(([markup, width]) => shell.htmlToPng(markup, { width, minHeight: 400, maxHeight: 8000 })),
  ]);
  const pdf = await getDocumentProxy(new Uint8Array(printed));
  const { totalPages, text } = await extractText(pdf, { mergePages: true });
  expect([totalPages > 5, text]).toEqual([true, expect.stringMatching(/^June\s+The end/)]);

  for (const [picture, wide, high] of [
    [drawn, 760, 5000],
    [small, 380, 7999],
  ] as const) {
    const png = sharp(picture);
    const { width, height } = await png.metadata();
    expect([width, height > high, height <= 8000]).toEqual([wide, true, true]);
    const last = await png
      .extract({ left: wide - 60, top: height - 20, width: 1, height: 1 })
      .removeAlpha()
      .raw()
      .toBuffer();
    expect([...last]).toEqual([0xc9, 0xa9, 0x6e]);
  }

  expect(await sharp(short).metadata()).toMatchObject({ width: 430, height: 400 });
  expect(readdirSync(dir)).toEqual([]);
});
