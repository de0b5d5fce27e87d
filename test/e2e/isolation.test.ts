import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Frame, Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { launch } from './app';

/** What a page or frame can reach of the host: the object itself and any function that was left behind. */
const reach = (at: Page | Frame) =>
  at.evaluate(() => {
    const left = Object.getOwnPropertyNames(globalThis).filter((name) =>
      /kinhaven|^(send|tell)[0-9a-f]+$/.test(name),
    );
    let above: string;
    try {
      above = typeof (parent as unknown as { kinhaven: unknown }).kinhaven;
    } catch {
      above = 'refused';
    }
    return [left, above];
  });

function folder(): string {
  const dir = mkdtempSync(join(tmpdir(), 'kh-other-'));
  onTestFinished(() => rmSync(dir, { recursive: true, force: true }));
  return dir;
}

test('only the app’s own page reaches the host', async () => {
  const other = join(folder(), 'index.html');
  writeFileSync(other, '<title>other</title>');
  const server = createServer((_, answer) =>
    answer.setHeader('content-type', 'text/html').end('<title>local</title>'),
  );
  await new Promise<void>((done) => server.listen(0, 'localhost', done));
  onTestFinished(() => void server.close());

  const app = await launch();
  const { page } = app;
  expect(await reach(page)).toEqual([['kinhaven', 'kinhavenSettings'], 'object']);
  expect(
    await page.evaluate(() => {
      const mine = kinhaven;
      const changed = [
        Reflect.set(globalThis, 'kinhaven', null),
        Reflect.deleteProperty(globalThis, 'kinhaven'),
        Reflect.set(kinhaven, 'storage', null),
        Reflect.set(kinhaven.storage, 'get', null),
      ];
      return [...changed, kinhaven === mine];
    }),
  ).toEqual([false, false, false, false, true]);

  for (const sandbox of ['', 'allow-scripts']) {
    await page.evaluate((allowed) => {
      const frame = document.createElement('iframe');
      frame.setAttribute('sandbox', allowed);
      frame.srcdoc = '<title>mail</title>';
      const loaded = new Promise((done) => frame.addEventListener('load', done));
      document.body.append(frame);
      return loaded;
    }, sandbox);
    expect(await reach(page.frames().at(-1)!)).toEqual([[], 'refused']);
  }

  const wasRun = await page.evaluate(async () => {
    const run = 'top.wasRun = 1';
    const blob = URL.createObjectURL(new Blob([run], { type: 'text/javascript' }));
    const frame = document.createElement('iframe');
    frame.srcdoc = `<script>${run}</script><script src="data:text/javascript,${run}"></script><script src="${blob}"></script>`;
    const loaded = new Promise((done) => frame.addEventListener('load', done));
    document.body.append(frame);
    await loaded;
    return 'wasRun' in window;
  });
  expect(wasRun).toBe(false);

  for (const address of [
    pathToFileURL(other).href,
    `http://localhost:${(server.address() as AddressInfo).port}/`,
  ]) {
    await page.evaluate((url) => void (location.href = url), address);
    await page.waitForURL(address);
    expect(await reach(page)).toEqual([[], 'undefined']);
  }
});

test('the window stays on the app’s pages and opens no other; web links open outside', async () => {
  const bin = folder();
  const opened = join(bin, 'opened');
  writeFileSync(join(bin, 'xdg-open'), `#!/bin/sh\necho "$1" >> '${opened}'\n`);
  chmodSync(join(bin, 'xdg-open'), 0o755);
  const app = await launch({ env: { PATH: `${bin}${delimiter}${process.env.PATH}` } });
  const { page } = app;
  const home = page.url();

  for (const address of [
    'https://example.com/',
    'http://localhost.example.com/',
    'about:blank',
    'data:text/html,x',
  ])
    await page.evaluate((url) => void (location.href = url), address);
  await page.evaluate(() => {
    document.body.innerHTML = `
      <a id="web" target="_blank" href="https://a.example/?q=1">web</a>
      <a id="plain" href="#here">plain</a>
      <a id="file" target="_blank" href="file:///etc/hostname">file</a>
      <iframe id="mail" sandbox="allow-popups" srcdoc="<base target=_blank><a href='mailto:ana@example.com'>mail</a>"></iframe>`;
  });
  await page.click('#web');
  await page.click('#file');
  await page.click('#plain', { modifiers: ['Control'] });
  await page.frameLocator('#mail').locator('a').click();
  expect(await page.evaluate(() => window.open('https://b.example/'))).toBeNull();
  await expect
    .poll(() => existsSync(opened) && readFileSync(opened, 'utf8').split('\n').toSorted())
    .toEqual(['', 'https://a.example/?q=1', 'https://b.example/', 'mailto:ana@example.com']);
  expect([page.url(), page.context().pages().length]).toEqual([home, 1]);

  expect(
    await page.evaluate(() =>
      Promise.all(
        ['microphone', 'notifications', 'geolocation'].map(
          async (name) => (await navigator.permissions.query({ name: name as PermissionName })).state,
        ),
      ),
    ),
  ).toEqual(['granted', 'denied', 'denied']);
});
