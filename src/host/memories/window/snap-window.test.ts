import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { WindowNews } from '../../../shared/bridge/snap-window';
import { defaultSettings } from '../../../shared/settings';
import type { SiteWindow, SiteWindowOptions } from '../../../shell/index';
import type { WindowEngine } from './engine-side';
import { createSnapWindow } from './snap-window';

const [RUN, OTHER] = ['sr-abc-0123abcd', 'sr-abd-0123abcd'];
const SIGNED = `https://${defaultSettings.snapchat.storageHost}/exports/part?x-goog-signature=secret`;

/** The window with a browser that only notes what is asked of it. */
function scene() {
  const partitions = join(mkdtempSync(join(tmpdir(), 'kh-snap-')), 'Partitions');
  onTestFinished(() => rmSync(join(partitions, '..'), { recursive: true, force: true }));
  const browser = { starts: true };
  const opened: SiteWindowOptions[] = [];
  const news: WindowNews[] = [];
  const heard: string[] = [];
  let answer: ReturnType<WindowEngine['click']> | Error = {
    ok: true,
    num: 2,
    label: 'a',
    verdict: 'starting',
  };
  const engine: WindowEngine = {
    click(_, { name }) {
      heard.push(name);
      if (answer instanceof Error) throw answer;
      return answer;
    },
    windowClosed: (run) => void heard.push(`closed ${run}`),
    autoWant: () => null,
    autoListed: () => undefined,
    autoPressed: () => undefined,
    autoRefused: () => undefined,
    autoBusy: () => undefined,
    autoStopped: () => undefined,
    autoResumed: () => undefined,
  };
  const window = createSnapWindow({
    settings: defaultSettings,
    now: Date.now,
    log: (_, line) => void heard.push(String(line)),
    emit: (event) => void news.push(event),
    partitionsDir: partitions,
    engine,
    env: {},
    openSiteWindow(options) {
      if (!browser.starts) return Promise.reject(new Error('It ended.'));
      const number = opened.push(options);
      if (options.storageDir) mkdirSync(options.storageDir, { recursive: true });
      let isOpen = true;
      const site: Partial<SiteWindow> = {
        url: () => options.url,
        run: () => Promise.resolve(null),
        show: () => void heard.push(`show ${number}`),
        load: (url) => void heard.push(`load ${url}`),
        close() {
          if (isOpen) options.onClosed();
          isOpen = false;
          return Promise.resolve();
        },
        forgetSignIn: () => void heard.push(`forget ${number}`),
        request: () =>
          Promise.reject(Object.assign(new Error(`no way to ${SIGNED}`), { code: 'ECONNRESET', at: SIGNED })),
      };
      return Promise.resolve(site as SiteWindow);
    },
  });
  return {
    window,
    browser,
    partitions,
    opened,
    news,
    heard,
    answers: (next: typeof answer) => void (answer = next),
    download: (name: string, more: Partial<Parameters<SiteWindowOptions['onDownload']>[0]> = {}) =>
      opened
        .at(-1)!
        .onDownload({ url: SIGNED, chain: [SIGNED], name, mime: 'application/zip', total: 5, ...more }),
  };
}

test('every download ends as one line that says what became of it, and its link goes to the run alone', async () => {
  const { window, download, answers, opened, news, heard } = scene();
  await window.open(RUN);
  download('mydata~1-2.zip');
  download('');
  download('photo.jpg', { url: 'https://elsewhere.example/p', mime: 'image/jpeg' });
  download('mydata~1-3.zip', { mime: 'application/xml' });
  answers({ ok: false });
  download('mydata~1-4.zip');
  answers(new Error(`can’t take ${SIGNED}`));
  download('mydata~1-5.zip', { total: 0 });
  opened[0]!.onTopResponse(SIGNED, 403);
  opened[0]!.onTopResponse(SIGNED, 200);
  opened[0]!.onTopResponse('https://www.snapchat.com/', 500);

  const { clicks, parts, needsClick, lastClick } = window.status();
  expect(clicks.map(({ n, name, part, st, reason, total }) => [n, name, part, st, reason, total])).toEqual([
    [1, 'mydata~1-2.zip', 2, 'starting', null, 5],
    [2, 'part.zip', 2, 'starting', null, 5],
    [3, 'photo.jpg', null, 'refused', 'not-a-part', 5],
    [4, 'mydata~1-3.zip', null, 'needs-click', 'expired-link', 5],
    [5, 'mydata~1-4.zip', null, 'error', 'not-queued', 5],
    [6, 'mydata~1-5.zip', null, 'error', `can’t take <link to ${defaultSettings.snapchat.storageHost}>`, 0],
    [7, 'link', null, 'needs-click', 'expired-link', 0],
  ]);
  expect([parts.clicked, needsClick.map(({ n }) => n), lastClick?.n]).toEqual([6, [4, 7], 7]);
  expect(news.map((event) => [event.type, 'status' in event ? event.status : null])).toEqual([
    ['opened', null],
    ['click', null],
    ['click', null],
    ['click', null],
    ['needs-click', null],
    ['click', null],
    ['click', null],
    ['needs-click', 403],
  ]);
  await expect(window.openPart(SIGNED)).rejects.toMatchObject({ code: 'ECONNRESET' });
  const failure = await window.openPart(SIGNED).catch((error: unknown) => error);
  expect(
    JSON.stringify([news, heard, window.status(), String(failure), { ...(failure as object) }]),
  ).not.toContain('secret');

  // Of another run's clicks nobody wants to hear.
  await window.close();
  expect(window.status().clicks).toHaveLength(7);
  await window.open(OTHER);
  expect(window.status()).toMatchObject({ clicks: [], lastClick: null, needsClick: [] });
});

test('the window keeps to the service’s hosts; its frames may go elsewhere', async () => {
  const { window, opened, news, heard } = scene();
  await window.open(RUN);
  const { allowNavigation, url } = opened[0]!;
  expect(allowNavigation(url, 'navigation', true)).toBe(true);
  const plain = `http://accounts.snapchat.com/${'a'.repeat(50)}`;
  expect(allowNavigation(`${plain}?token=secret`, 'redirect', true)).toBe(false);
  expect(allowNavigation('https://elsewhere.example/?token=secret', 'new-window', true)).toBe(false);
  expect(allowNavigation('https://elsewhere.example/?token=secret', 'navigation', false)).toBe(true);
  const blocked = [
    { host: plain.slice(0, 60), kind: 'redirect' },
    { host: 'elsewhere.example', kind: 'new-window' },
  ];
  expect(window.status().blockedHosts).toMatchObject(blocked);
  expect(news.slice(1)).toMatchObject(blocked);
  expect(heard).toContain('snap-window: sub-frame on an off-list host: elsewhere.example');
  expect(JSON.stringify([news, heard])).not.toContain('secret');
});

test('a run keeps its sign-in until it ends; without a live one it is kept in memory only', async () => {
  const { window, partitions, opened, heard } = scene();
  expect(await window.open()).toEqual({ ok: false, error: 'no run' });
  await expect(window.openPart(SIGNED)).rejects.toMatchObject({ code: 'NO_SESSION' });
  const [first, second] = await Promise.all([window.open(RUN), window.open(OTHER)]);
  expect(first).toEqual({ ok: true, runId: RUN, partition: `persist:snap-${RUN}`, persistent: true });
  expect(second).toEqual({ ok: true, runId: RUN, reused: true });
  await window.close();
  expect([window.status().open, heard.at(-1), readdirSync(partitions)]).toEqual([
    false,
    `closed ${RUN}`,
    [`snap-${RUN}`],
  ]);
  await window.open(RUN);
  expect(opened[1]!.storageDir).toBe(opened[0]!.storageDir);

  await window.runEnded(OTHER, 'done');
  await window.runEnded(RUN, 'paused');
  expect(window.status().open).toBe(true);
  await window.runEnded(RUN, 'held');
  expect([window.status().open, heard.at(-1), readdirSync(partitions)]).toEqual([false, 'forget 2', []]);

  await window.open(RUN, false);
  expect([opened[2]!.storageDir, window.status().partition]).toEqual([
    null,
    expect.stringMatching(/^snap-[\da-f]{16}$/),
  ]);
  expect(await window.endSignIn(RUN)).toBe(false);
  await window.open('../../home');
  expect(opened[3]!.storageDir).toBeNull();
});

test('only folders that hold the sign-in of a run are ever deleted', async () => {
  const { window, partitions } = scene();
  const own = join(partitions, `snap-${OTHER}`);
  const stranger = join(partitions, 'snap-other');
  for (const folder of [own, stranger]) mkdirSync(folder, { recursive: true });
  await window.open(RUN);
  expect(await window.forgetPartition('other')).toBe(false);
  expect(await window.forgetPartition(`../Partitions/snap-${OTHER}`)).toBe(false);
  expect(await window.forgetPartition(OTHER)).toBe(true);
  expect([existsSync(own), existsSync(stranger), window.status().open]).toEqual([false, true, true]);
  expect(await window.forgetPartition(RUN)).toBe(true);
  expect([readdirSync(partitions), window.status().open]).toEqual([['snap-other'], false]);
});

test('stopped or without https, nothing is fetched', async () => {
  const { window } = scene();
  await window.open(RUN);
  await expect(window.openPart(SIGNED.replace('https', 'http'))).rejects.toMatchObject({ code: 'BAD_URL' });
  await expect(window.openPart(SIGNED, { signal: AbortSignal.abort() })).rejects.toMatchObject({
    code: 'SR_STOPPED',
  });
});

test('a window that doesn’t open leaves its run as a closed one does', async () => {
  const { window, browser, heard } = scene();
  browser.starts = false;
  expect(await window.open(RUN)).toEqual({
    ok: false,
    error: 'The Snapchat window didn’t open. Try again in a moment.',
  });
  expect([window.status().open, heard.at(-1)]).toEqual([false, `closed ${RUN}`]);
  browser.starts = true;
  expect(await window.open(RUN)).toMatchObject({ ok: true, persistent: true });
});
