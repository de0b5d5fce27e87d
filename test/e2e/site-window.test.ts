import { mkdirSync, mkdtempSync, readdirSync, rmSync, watch } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { findBrowser } from '../../src/shell/browser/find';
import { openSiteWindow } from '../../src/shell/browser/site-window';
import type { SiteWindow, SiteWindowOptions } from '../../src/shell/index';

const zip = Buffer.alloc(3_000_000, 'part');
const soon = { timeout: 20_000 };

/** Behind a sign-in, with every way in which a page can begin a download. */
const PAGE = `<title>Export</title>
  <a id="link" href="/part">Download</a>
  <a id="attribute" href="/part" download>Download</a>
  <a id="new window" href="/part" target="_blank">Download</a>
  <form method="post" action="/part"><button id="form">Download</button></form>
  <button id="script" onclick="location = '/part'">Download</button>
  <button id="frame" onclick="show('/part')">Download</button>
  <button id="frame of another site" onclick="show('http://127.0.0.1:' + location.port)">Download</button>
  <button id="opener" onclick="window.open('http://127.0.0.1/'); this.id = 'went-on'">New</button>
  <a id="second" href="/second" target="_blank">New</a>
  <script>
    function show(address) {
      const frame = document.body.appendChild(document.createElement('iframe'));
      frame.src = address;
    }
  </script>`;
const WAYS = [...PAGE.matchAll(/id="([^"]+)".*>Download</g)].map(([, id]) => id!);

async function site(): Promise<string> {
  const server = createServer(({ url, headers }, answer) => {
    const signedIn = headers.cookie?.includes('session=mia');
    const { pathname } = new URL(url!, 'http://site');
    answer.setHeader('content-type', 'text/html');
    if (headers.host!.startsWith('127') && pathname === '/')
      answer.end('<script>location = "/open/mine.zip"</script>');
    else if (pathname === '/') answer.setHeader('set-cookie', 'session=mia; Max-Age=600').end(PAGE);
    else if (pathname === '/part') answer.writeHead(302, { location: '/files/mine.zip?signed=1' }).end();
    else if (pathname === '/open/mine.zip' || (pathname.startsWith('/files/') && signedIn)) {
      const from = Number(/bytes=(\d+)-/.exec(headers.range ?? '')?.[1] ?? 0);
      answer.setHeader('content-type', 'application/zip').setHeader('content-length', zip.length - from);
      answer.writeHead(from ? 206 : 200).end(zip.subarray(from));
    } else answer.writeHead(pathname === '/second' ? 200 : 403).end('<p>Hi');
  });
  await new Promise<void>((done) => server.listen(0, done));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return `http://localhost:${(server.address() as AddressInfo).port}`;
}

interface Heard {
  refused: string[];
  downloads: Parameters<SiteWindowOptions['onDownload']>[0][];
  answers: string[];
}

async function open(home: string, storageDir: string | null): Promise<{ window: SiteWindow; heard: Heard }> {
  const heard: Heard = { refused: [], downloads: [], answers: [] };
  const window = await openSiteWindow(
    {
      storageDir,
      width: 1000,
      height: 800,
      title: 'Export',
      url: `${home}/`,
      allowNavigation(url, kind, topFrame) {
        const allowed = url.startsWith(`${home}/`) || !topFrame;
        if (!allowed) heard.refused.push(`${kind} ${url}`);
        return allowed;
      },
      onDownload: (download) => void heard.downloads.push(download),
      onTopResponse: (url, status) => void heard.answers.push(`${status} ${url.slice(home.length)}`),
      onLoad: () => undefined,
      onClosed: () => undefined,
    },
    { program: findBrowser()!, platform: process.platform, moreFlags: [], headless: true, testPort: false },
    () => () => undefined,
  );
  onTestFinished(() => window.close());
  await expect.poll(() => window.run('document.title'), soon).toBe('Export');
  return { window, heard };
}

function folder(): string {
  const dir = mkdtempSync(join(tmpdir(), 'kh-site-'));
  onTestFinished(() => rmSync(dir, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }));
  return dir;
}

const press = (id: string): string => `document.getElementById('${id}').click()`;

test('a site keeps its sign-in and its window, and is fetched from as the window would', async () => {
  const dir = folder();
  const home = await site();
  const { window, heard } = await open(home, join(dir, 'sign-in'));
  const fetched = async (): Promise<unknown[]> => {
    const { status, hops, finalUrl, body } = await window.request(`${home}/part`, { range: 1_000_000 });
    let length = 0;
    for await (const piece of body) length += piece.length;
    return [status, hops, finalUrl, length];
  };
  const whole = [206, 1, `${home}/files/mine.zip?signed=1`, 2_000_000];
  expect(await fetched()).toEqual(whole);
  await expect(window.request(home, { signal: AbortSignal.abort() })).rejects.toThrow('aborted');

  const elsewhere = `${home.replace('localhost', '127.0.0.1')}/second`;
  await window.run(`location.href = '${elsewhere}'`);
  const click = async (id: string): Promise<void> => {
    const { x, y } = (await window.run(
      `(({ x, y }) => ({ x: x + 3, y: y + 3 }))(document.querySelector('#${id}').getBoundingClientRect())`,
    )) as { x: number; y: number };
    await window.click(x, y);
  };
  await click('opener');
  await expect.poll(() => window.run(`!!document.querySelector('#went-on')`), soon).toBe(true);
  await click('second');
  await expect.poll(() => window.url(), soon).toBe(`${home}/second`);
  window.load('file:///');
  await expect
    .poll(() => heard.refused, soon)
    .toEqual([`navigation ${elsewhere}`, 'new-window http://127.0.0.1/', 'navigation file:///']);
  window.load(`${home}/expired`);
  await expect.poll(() => heard.answers, soon).toEqual(['200 /', '200 /second', '403 /expired']);

  await window.close();
  expect(await fetched()).toEqual(whole);
  window.forgetSignIn();
  expect((await fetched())[0]).toBe(403);
  expect(readdirSync(dir)).toEqual(['sign-in']);
});

test.each(['on the disk', 'in memory'])(
  'with its sign-in %s a site can ask for nothing and save nothing; its downloads are handed over',
  async (where) => {
    const dir = folder();
    const written: unknown[] = [];
    vi.stubEnv('HOME', dir);
    onTestFinished(() => void vi.unstubAllEnvs());
    mkdirSync(join(dir, 'Downloads'));
    const watcher = watch(join(dir, 'Downloads'), (_, name) => void written.push(name));
    onTestFinished(() => watcher.close());
    const home = await site();
    const { window, heard } = await open(home, where === 'in memory' ? null : join(dir, 'sign-in'));

    const file = { name: 'mine.zip', mime: 'application/zip', total: zip.length };
    const url = `${home}/files/mine.zip?signed=1`;
    const elsewhere = `${home.replace('localhost', '127.0.0.1')}/open/mine.zip`;
    for (const way of WAYS) {
      heard.downloads = [];
      await window.run(press(way));
      const chain = way === 'frame of another site' ? [elsewhere] : [`${home}/part`, url];
      await expect
        .poll(() => [way, heard.downloads], soon)
        .toEqual([way, [{ ...file, url: chain.at(-1), chain }]]);
    }
    expect(WAYS).toHaveLength(7);
    expect(
      await window.run(`Promise.all(['camera', 'geolocation', 'notifications', 'local-fonts']
      .map(async (name) => (await navigator.permissions.query({ name })).state))`),
    ).toEqual(Array(4).fill('denied'));
    expect(written).toEqual([]);
  },
);
