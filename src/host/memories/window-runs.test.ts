import { existsSync, mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { SnapWindowAnswer } from '../../shared/bridge/snap-window';
import type { SiteWindow, SiteWindowOptions } from '../../shell/index';
import { phone, relay } from '../relay/test-relay';
import { archiveOf } from './test-memories';

const DAY = 24 * 60 * 60 * 1000;
const soon = { timeout: 20_000 };

const PART = {
  url: 'https://storage.example/part?signature=secret',
  chain: [],
  name: 'mydata~17.zip',
  mime: 'application/zip',
  total: 5,
};

/** An archive computer whose browser only keeps a folder for each sign-in. */
async function scene() {
  const opened: SiteWindowOptions[] = [];
  const browser = { starts: true };
  let time = Date.now();
  async function openSiteWindow(options: SiteWindowOptions) {
    if (!browser.starts) throw new Error('no browser');
    opened.push(options);
    if (options.storageDir) mkdirSync(options.storageDir, { recursive: true });
    let isOpen = true;
    const site: Partial<SiteWindow> = {
      url: () => options.url,
      run: async () => null,
      show: () => undefined,
      async close() {
        if (isOpen) options.onClosed();
        isOpen = false;
      },
      forgetSignIn: () => undefined,
    };
    return site as SiteWindow;
  }
  const start = async (dir?: string) => {
    const mac = await archiveOf(relay, phone, { dir, openSiteWindow, now: () => time });
    const open = async (runId?: string) => {
      const answer = await mac.channels['snap:window-open']({ runId });
      return answer as SnapWindowAnswer;
    };
    const status = async (runId: string) => {
      const run = await mac.channels['snap:run-status']({ runId });
      return 'state' in run ? [run.state, run.windowOpen] : run;
    };
    return { ...mac, open, status };
  };
  const pass = (days: number) => void (time += days * DAY);
  return { start, opened, browser, pass };
}

test('the window goes on with the run that it was opened for, as long as its sign-in may be kept', async () => {
  const { start, opened, pass } = await scene();
  const mac = await start();
  const none = await mac.channels['snap:window-retry']({ n: 1 });
  expect(none).toMatchObject({ ok: true, run: null, window: { open: false, runId: null, clicks: [] } });

  // Two clicks in a row are one wish.
  const [{ window, run }, again] = await Promise.all([mac.open(), mac.open()]);
  const runId = window.runId!;
  expect([window.open, again.window.runId, opened.length]).toEqual([true, runId, 1]);
  expect(run).toMatchObject({ runId, source: 'window', mode: 'stream', windowOpen: true });
  const partitions = join(mac.dir, 'Partitions');
  expect(readdirSync(partitions)).toEqual([`snap-${runId}`]);
  opened[0]!.onDownload(PART);
  // The link leads nowhere.
  await expect.poll(() => mac.status(runId), soon).toEqual(['awaiting-parts', true]);

  // The app is closed, and its window with it.
  mac.shell.tell('onQuitBegin');
  opened[0]!.onClosed();
  expect(await mac.status(runId)).toEqual(['awaiting-parts', true]);
  pass(2);
  const second = await start(mac.dir);
  // Also before this computer has heard of its family.
  expect(await second.channels['snap:run-status']({})).toMatchObject({
    runs: [{ state: 'interrupted', windowOpen: false }],
  });
  expect((await second.open()).window).toMatchObject({ runId, persistent: true });
  opened[1]!.onClosed();
  await expect.poll(() => second.status(runId)).toEqual(['needs-click', false]);

  pass(6);
  const other = (await second.open()).window.runId!;
  expect(other).not.toBe(runId);
  expect(readdirSync(partitions)).toEqual([`snap-${other}`]);
  await second.channels['snap:window-close']();
  expect((await second.open(runId)).window).toMatchObject({ runId, persistent: false });
  expect(mac.written() + second.written()).not.toContain('secret');
});

test('a parent who has all that they wanted ends the sign-in, once', async () => {
  const { start, browser, opened, pass } = await scene();
  const mac = await start();
  browser.starts = false;
  expect(await mac.open()).toMatchObject({ ok: false });
  browser.starts = true;
  const runId = (await mac.open()).window.runId!;
  await mac.channels['snap:window-close']();
  expect(existsSync(opened[0]!.storageDir!)).toBe(false);
  await expect.poll(() => mac.status(runId)).toEqual(['done', false]);
  const ended = /"signInEndedAt":\d+/.exec(mac.written())![0];
  pass(1);
  await mac.channels['snap:window-close']();
  expect(mac.written()).toContain(ended);
  // It is over: the next click begins a new one.
  expect((await mac.open(runId)).window.runId).not.toBe(runId);
  const files = mac.put('a.zip', 'x');
  const { runId: filesRun } = await mac.create(files);
  await mac.channels['snap:window-close']();
  expect(await mac.open(filesRun)).toEqual({ ok: false, error: 'no such window run' });
});

test('a pause of a parent’s holds also when they say that this was every file', async () => {
  const { start, opened } = await scene();
  const mac = await start();
  const runId = (await mac.open()).window.runId!;
  opened[0]!.onDownload(PART);
  await expect.poll(() => mac.status(runId), soon).toEqual(['awaiting-parts', true]);
  await mac.channels['snap:run-pause']({ runId });
  await mac.channels['snap:window-close']();
  expect(await mac.status(runId)).toEqual(['paused', false]);
  await mac.channels['snap:run-continue']({ runId, retryHeld: true });
  expect(await mac.status(runId)).toEqual(['needs-click', false]);
});

test('a parent who has closed what got stuck begins with a new export, also after a restart', async () => {
  const { start, opened } = await scene();
  const mac = await start();
  const runId = (await mac.open()).window.runId!;
  opened[0]!.onDownload(PART);
  await expect.poll(() => mac.status(runId), soon).toEqual(['awaiting-parts', true]);
  opened[0]!.onClosed();
  await expect.poll(() => mac.status(runId)).toEqual(['needs-click', false]);
  expect(await mac.channels['snap:run-close']({ runId })).toMatchObject({ closed: true, stands: 'ended' });
  const later = await start(mac.dir);
  expect(await later.channels['snap:run-status']({ runId })).toMatchObject({ closed: true });
  expect((await later.open()).window.runId).not.toBe(runId);
});
