import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { globalAgent } from 'node:https';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { CaughtDownload, WindowEngine } from '../../src/host/memories/window/engine-side';
import { createSnapWindow, type SnapWindow } from '../../src/host/memories/window/snap-window';
import type { WindowNews } from '../../src/shared/bridge/snap-window';
import { defaultSettings } from '../../src/shared/settings';
import { findBrowser } from '../../src/shell/browser/find';
import { openSiteWindow } from '../../src/shell/browser/site-window';
import type { SiteWindow } from '../../src/shell/index';
import { signInAsParent } from '../../tools/memories-service/parent';
import { startMemoriesService, type MemoriesService } from '../../tools/memories-service/server';

const RUN = 'sr-abc123-0123abcd';
const soon = { timeout: 20_000 };
const parts = ['', '-2', '-3'].map((number, at) => ({
  name: `mydata~1767225600000${number}.zip`,
  bytes: Buffer.alloc(400_000 + at, `part ${at}`),
}));

interface Scene {
  service: MemoriesService;
  window: SnapWindow;
  /** What the run was handed, the oldest first. */
  caught: CaughtDownload[];
  news: WindowNews[];
  /** All that left the window, as one text. */
  said: () => string;
  partitions: string;
  /** The window as the parent in front of it has it. */
  person: () => SiteWindow;
  signIn: () => Promise<void>;
}

/** A run that wants one part after the other, and the window that serves it. */
async function scene(served = parts): Promise<Scene> {
  const service = await startMemoriesService({ parts: served });
  const folder = mkdtempSync(join(tmpdir(), 'kh-window-'));
  const partitions = join(folder, 'Partitions');
  const caught: CaughtDownload[] = [];
  const news: WindowNews[] = [];
  const logged: string[] = [];
  const listed: string[] = [];
  let site: SiteWindow;
  const { ca } = globalAgent.options;
  globalAgent.options.ca = service.certificate;

  const engine: WindowEngine = {
    click(_, download) {
      caught.push(download);
      return { ok: true, num: caught.length, label: download.name, verdict: 'starting' };
    },
    windowClosed: () => undefined,
    autoWant() {
      const at = listed.findIndex((name) => !caught.some((each) => each.name === name));
      return at < 0 ? null : { label: listed[at]!, n: at + 1, reason: 'not-yet', recent: [] };
    },
    autoListed: (_, rows) => void listed.splice(0, listed.length, ...rows.map(({ name }) => name)),
    autoPressed: () => undefined,
    autoRefused: () => undefined,
    autoBusy: () => undefined,
    autoStopped: () => undefined,
    autoResumed: () => undefined,
  };
  const window = createSnapWindow({
    settings: { ...defaultSettings, ...service.settings },
    now: Date.now,
    log: (_, line) => void logged.push(String(line)),
    emit: (event) => void news.push(event),
    partitionsDir: partitions,
    engine,
    env: {
      KINHAVEN_SNAP_PRESS_GAP_MS: '0',
      KINHAVEN_SNAP_PRESS_POLL_MS: '200',
      KINHAVEN_SNAP_PRESS_WAIT_MS: '2000',
      KINHAVEN_SNAP_PRESS_RELOAD_MS: '500',
    },
    openSiteWindow: async (options) =>
      (site = await openSiteWindow(
        options,
        {
          program: findBrowser()!,
          platform: process.platform,
          moreFlags: [`--ignore-certificate-errors-spki-list=${service.spki}`],
          headless: true,
          testPort: true,
        },
        () => () => undefined,
      )),
  });
  onTestFinished(async () => {
    await window.close();
    await service.close();
    globalAgent.options.ca = ca;
    rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
  });
  return {
    service,
    window,
    caught,
    news,
    said: () => JSON.stringify([news, logged, window.status()]),
    partitions,
    person: () => site,
    async signIn() {
      await expect.poll(() => site.run('document.title'), soon).toBe('Log in');
      await site.run(
        `document.querySelector('[type=password]').value = 'secret'; document.forms[0].submit()`,
      );
    },
  };
}

async function read(body: AsyncIterable<Uint8Array>): Promise<Buffer> {
  const pieces: Uint8Array[] = [];
  for await (const piece of body) pieces.push(piece);
  return Buffer.concat(pieces);
}

test('a parent signs in once, and every part is pressed, handed over and fetched with that sign-in', async () => {
  const { service, window, caught, news, said, partitions } = await scene();
  expect(await window.open(RUN)).toMatchObject({ ok: true, persistent: true });
  await signInAsParent(partitions);
  await expect.poll(() => caught.length, soon).toBe(3);

  for (const [at, { name, url, total, chain }] of caught.entries()) {
    expect([name, total, chain.map((hop) => new URL(hop).hostname)]).toEqual([
      parts[at]!.name,
      parts[at]!.bytes.length,
      ['localhost', '127.0.0.1'],
    ]);
    const whole = await window.openPart(url);
    expect([whole.status, (await read(whole.body)).equals(parts[at]!.bytes)]).toEqual([200, true]);
  }
  // By its first address, which asks for the sign-in, a part gets a fresh link.
  const [, { chain }] = caught as [CaughtDownload, CaughtDownload];
  const rest = await window.openPart(chain[0]!, { range: 100_000 });
  expect([rest.status, rest.hops, rest.headers['content-range']]).toEqual([
    206,
    1,
    'bytes 100000-400000/400001',
  ]);
  expect((await read(rest.body)).equals(parts[1]!.bytes.subarray(100_000))).toBe(true);
  service.next(2, { cutAt: 100_000 });
  const cut = await window.openPart(chain[1]!);
  await expect(read(cut.body)).rejects.toMatchObject({ code: 'DROPPED' });

  expect(window.status().auto).toMatchObject({ phase: 'ready', parts: 3, presses: 3, stopped: null });
  expect(news.filter(({ type }) => type === 'click')).toHaveLength(3);
  expect(readdirSync(partitions)).toEqual([`snap-${RUN}`]);
  await window.close({ end: true });
  expect(readdirSync(partitions)).toEqual([]);
  expect((await window.openPart(chain[1]!)).status).toBe(200);
  expect((await read((await window.openPart(chain[0]!)).body)).includes('Log in')).toBe(true);
  expect(said()).not.toMatch(/x-goog|session=|horse|\/exports\//);
});

test.each(['in a new window', 'in a frame', 'mouse'] as const)(
  'a part is caught wherever its "Download" opens: %s',
  async (opens) => {
    const { service, window, caught, signIn } = await scene(parts.slice(0, 1));
    service.page = { opens, folded: true };
    await window.open(RUN, false);
    await signIn();
    await expect.poll(() => caught.length, soon).toBe(1);
    expect(window.status().auto.log.map(({ how }) => how)).toEqual([opens === 'mouse' ? 'input' : 'click']);
  },
);

test('a service that is busy for a while needs nobody to do anything', async () => {
  const { service, window, caught, news, signIn } = await scene();
  // The link behind the press holds, and the run goes on with it.
  service.next(1, { status: 503, inWindow: true });
  let errors = 3;
  service.failsWith = (path) =>
    caught.length === 1 && (path.endsWith('/part') || errors < 3) && errors-- > 0 ? 429 : null;
  await window.open(RUN);
  await signIn();
  await expect.poll(() => caught.length, soon).toBe(3);
  expect(caught.map(({ name }) => name)).toEqual(parts.map(({ name }) => name));
  expect((await window.openPart(caught[0]!.url)).status).toBe(200);
  expect([window.status().auto.stopped, window.status().needsClick]).toEqual([null, []]);
  expect(news.map(({ window: { auto } }) => auto.phase)).toContain('busy');
});

test('after a link that brings nothing, a lost sign-in and a check it carries on by itself once the parent is through', async () => {
  const { service, window, caught, news, person, signIn } = await scene();
  service.next(1, { status: 403, inWindow: true });
  await window.open(RUN);
  await signIn();
  await expect.poll(() => window.status().auto.log[0]?.outcome, soon).toBe('refused');
  service.signOut();
  service.check = true;
  await expect.poll(() => window.status().auto.stopped?.reason, soon).toBe('signed-out');

  person().load(`https://${service.settings.snapchat.accountHost}/v2/download-my-data`);
  await signIn();
  await expect.poll(() => person().run('document.title'), soon).toBe('One moment');
  await person().run('document.forms[0].submit()');
  await expect.poll(() => caught.length, soon).toBe(3);
  const types = news.map(({ type }) => type).filter((type) => type !== 'click');
  expect([types, window.status().needsClick]).toEqual([['opened', 'auto', 'auto'], []]);
});
