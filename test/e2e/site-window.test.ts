import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { findBrowser } from '../../src/shell/browser/find';
import { openSiteWindow } from '../../src/shell/browser/site-window';

const zip = Buffer.alloc(300_000, 'part');

/** A site with a sign-in, whose export is behind a redirect. */
async function site(): Promise<number> {
  const server = createServer((request, answer) => {
    const signedIn = request.headers.cookie?.includes('session=mia');
    const { pathname } = new URL(request.url!, 'http://site');
    if (pathname === '/') {
      answer.setHeader('set-cookie', 'session=mia; Max-Age=600').setHeader('content-type', 'text/html');
      answer.end(`<title>Export</title><a id="part" href="/part">Download</a>
        <a id="new" href="/second" target="_blank">New</a><a id="blob" download="b.txt">Blob</a>`);
    } else if (pathname === '/part') answer.writeHead(302, { location: '/files/mine.zip?signed=1' }).end();
    else if (pathname.startsWith('/files/') && signedIn) {
      const from = Number(/bytes=(\d+)-/.exec(request.headers.range ?? '')?.[1] ?? 0);
      const headers = {
        'content-type': 'application/zip',
        'content-disposition': 'attachment; filename="mine.zip"',
      };
      answer
        .writeHead(from ? 206 : 200, { ...headers, 'content-length': zip.length - from })
        .end(zip.subarray(from));
    } else answer.writeHead(pathname === '/second' ? 200 : 403, { 'content-type': 'text/html' }).end('<p>Hi');
  });
  await new Promise<void>((done) => server.listen(0, 'localhost', done));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return (server.address() as AddressInfo).port;
}

test('a site keeps its sign-in and its window, saves nothing, and its downloads are handed over', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'kh-site-'));
  const port = await site();
  const home = `http://localhost:${port}`;
  const heard = { refused: [] as string[], downloads: [] as object[], answers: [] as string[] };
  let closed = (): void => undefined;
  const gone = new Promise<void>((resolve) => void (closed = resolve));
  const window = await openSiteWindow(
    {
      storageDir: join(dir, 'sign-in'),
      width: 1000,
      height: 800,
      title: 'Export',
      url: `${home}/`,
      allowNavigation(url, kind, topFrame) {
        const allowed = url.startsWith(`${home}/`);
        if (!allowed) heard.refused.push(`${kind} ${url} ${topFrame}`);
        return allowed;
      },
      onDownload: (download) => void heard.downloads.push(download),
      onTopResponse: (url, status) => void heard.answers.push(`${status} ${url.slice(home.length)}`),
      onLoad: () => undefined,
      onClosed: () => undefined,
    },
    { program: findBrowser()!, platform: process.platform, moreFlags: [], headless: true, testPort: false },
    () => closed,
  );
  onTestFinished(async () => {
    window.close();
    await gone;
    rmSync(dir, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
  });
  const soon = { timeout: 20_000 };
  await expect.poll(() => window.run('document.title'), soon).toBe('Export');

  await window.run('document.querySelector("#part").click()');
  await expect
    .poll(() => heard.downloads, soon)
    .toEqual([
      {
        url: `${home}/files/mine.zip?signed=1`,
        chain: [`${home}/part`, `${home}/files/mine.zip?signed=1`],
        name: 'mine.zip',
        mime: 'application/zip',
        total: zip.length,
      },
    ]);
  const part = await window.request(`${home}/part`, { range: 100_000 });
  const pieces: Uint8Array[] = [];
  for await (const piece of part.body) pieces.push(piece);
  expect([part.status, part.hops, part.finalUrl, Buffer.concat(pieces).length]).toEqual([
    206,
    1,
    `${home}/files/mine.zip?signed=1`,
    200_000,
  ]);
  await expect(window.request(home, { signal: AbortSignal.abort() })).rejects.toThrow('aborted');

  await window.run(`location.href = 'http://127.0.0.1:${port}/second'`);
  const { x, y } = (await window.run(
    `(({ x, y }) => ({ x: x + 3, y: y + 3 }))(document.querySelector('#new').getBoundingClientRect())`,
  )) as { x: number; y: number };
  await window.click(x, y);
  await expect.poll(() => window.url(), soon).toBe(`${home}/second`);
  window.load(`${home}/expired`);
  await expect.poll(() => heard.answers, soon).toContain('403 /expired');
  expect(heard.refused).toEqual([`navigation http://127.0.0.1:${port}/second true`]);
  expect(heard.answers.filter((each) => each.includes('second'))).toEqual(['200 /second']);
  expect(readdirSync(dir)).toEqual(['sign-in']);
});
