import { mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test, vi } from 'vitest';
import { findBrowser } from '../../src/shell/browser/find';
import { emptyPage, launchBrowser } from '../../src/shell/browser/launch';
import { openMainWindow } from '../../src/shell/browser/main-window';
import { defaultSettings } from '../../src/shared/settings';
import type { Plain } from '../../src/shell/index';
import { root } from '../../tools/build.mjs';

/** The window by itself, with the test in the place of the host. */
async function open(
  handle: (channel: string, args: Plain[]) => Promise<Plain> = () => Promise.resolve(null),
  program = findBrowser()!,
  holdsClose = true,
) {
  const dir = mkdtempSync(join(tmpdir(), 'kh-window-'));
  const pageOf = (name: string) => pathToFileURL(join(root, 'dist', 'renderer', name)).href;
  const browser = await launchBrowser({
    program,
    profileDir: join(dir, 'window'),
    start: emptyPage('Kinhaven'),
    width: 1200,
    height: 800,
    platform: process.platform,
    headless: true,
    testPort: false,
    moreFlags: [],
  });
  onTestFinished(async () => {
    await browser.end();
    rmSync(dir, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
  });
  const asked = {
    loads: 0,
    failures: [] as string[],
    closes: 0,
    gone: 0,
    lines: [] as string[],
    answer: 'hide' as 'hide' | 'close',
  };
  const window = await openMainWindow(
    browser,
    {
      page: pageOf('index.html'),
      width: 1200,
      height: 800,
      minWidth: 900,
      minHeight: 600,
      bridge: {
        values: { platform: 'win32', version: '1.2.3', settings: { ...defaultSettings } },
        script: readFileSync(join(root, 'dist', 'preload.js'), 'utf8'),
        handle,
      },
      onConsole: (level, text) => void asked.lines.push(`${level}: ${text}`),
      onFailure: (what) => void asked.failures.push(what),
      onNewWindow: () => undefined,
      mayClose: 'globalThis.mayClose?.()',
      ask: 'askForHost',
      onCloseRequest: holdsClose
        ? () => {
            asked.closes++;
            return asked.answer;
          }
        : null,
      onLoaded: () => {
        asked.loads++;
      },
      onGone: () => {
        asked.gone++;
      },
    },
    { guards: readFileSync(join(root, 'dist', 'guards.js'), 'utf8'), transferDir: join(dir, 'to-page') },
  );
  await expect.poll(() => asked.loads).toBe(1);
  const evaluate = async (expression: string): Promise<unknown> => {
    const answer = await browser.page.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
    });
    return answer.exceptionDetails?.exception?.description ?? answer.result.value;
  };
  return { browser, window, asked, evaluate, dir };
}

test('a refused close hides the window and the page goes on; a reload is no close', async () => {
  const { browser, window, asked, evaluate } = await open();
  await evaluate('document.title = "before"');
  await browser.page.send('Page.close');
  await expect.poll(() => [asked.closes, window.isVisible()]).toEqual([1, false]);
  expect([await evaluate('document.title'), asked.gone]).toEqual(['before', 0]);
  await window.show();
  expect(window.isVisible()).toBe(true);

  // A long timeline that is being saved takes a slow computer its time.
  await evaluate(`
    addEventListener('beforeunload', () => { for (const end = Date.now() + 1500; Date.now() < end; ); }, { once: true });
    location.reload()`);
  await expect.poll(() => asked.loads).toBe(2);
  expect([asked.closes, await evaluate('document.title')]).toEqual([1, 'Kinhaven']);

  // Who quits from the tray sees what the page asks.
  await window.hide();
  await evaluate('globalThis.mayClose = () => new Promise((answer) => setTimeout(answer, 600, false))');
  expect([await window.mayClose(), window.isVisible()]).toEqual([false, true]);

  asked.answer = 'close';
  await browser.page.send('Page.close');
  await expect.poll(() => [asked.closes, asked.gone]).toEqual([2, 1]);
});

test('what the host asks shows in the app’s own box, and no key of somebody who is writing answers it', async () => {
  const { browser, window, evaluate } = await open();
  const question = {
    title: 'Update ready',
    message: 'Restart now?',
    buttons: ['Restart', 'Later', 'Never'],
    default: 0,
    cancel: 1,
  };
  const shown = () => evaluate('document.querySelector(".dialog .question")?.textContent');
  const type = async (key: string, text = '') => {
    for (const kind of ['keyDown', 'keyUp'] as const)
      await browser.page.send('Input.dispatchKeyEvent', {
        type: kind,
        key,
        code: key,
        ...(kind === 'keyDown' && text && { text }),
      });
  };
  const answers: number[] = [];
  for (const give of [
    () => evaluate('[...document.querySelectorAll(".dialog .end button")].at(-1).click()'),
    () => type('Escape'),
    () => evaluate('document.querySelector(".dialog [data-answer=\\"2\\"]").click()'),
  ]) {
    const answer = window.ask(question);
    await expect.poll(shown).toBe('Restart now?');
    await type('Enter', '\r');
    await type('Space', ' ');
    expect(await shown()).toBe('Restart now?');
    await give();
    answers.push(await answer);
  }
  expect(answers).toEqual([0, 1, 2]);
});

test('a page that crashed comes back by itself, and hears what the host told meanwhile', async () => {
  const { browser, window, asked, evaluate } = await open((channel) =>
    Promise.resolve(/damaged|aside/.test(channel) ? [] : null),
  );
  browser.page.send('Page.crash').catch(() => undefined);
  await expect.poll(() => window.isLoading()).toBe(true);
  window.emit('app:link', 'kinhaven://join?invite=0123456789abcdef');
  await expect.poll(() => asked.loads).toBe(2);
  await expect.poll(() => evaluate('joinInviteId.value')).toBe('0123456789abcdef');
  // A jump to a place in the page loads nothing, and keeps nothing from it.
  await evaluate("location.hash = 'top'");
  expect(window.isLoading()).toBe(false);
  // One that crashes again at once isn't left with the browser's own page about it.
  browser.page.send('Page.crash').catch(() => undefined);
  await expect.poll(() => asked.loads).toBe(3);
  const crashes = asked.failures.filter((what) => what.includes('crashed'));
  expect([asked.gone, crashes.length]).toEqual([0, 2]);

  // The page itself hears no more than that there was an error.
  await evaluate("document.body.dataset.do = 'nonsense'; document.body.click()");
  await expect
    .poll(() => asked.failures.at(-1))
    .toMatch(/Nothing answers the action "nonsense" @ file:.*:\d+$/);
});

test('no browser opens beside the app, as its own keys would have it', async () => {
  const { browser, asked } = await open();
  const { devtools } = browser;
  await devtools.send('Target.createTarget', { url: 'chrome://settings/clearBrowserData', newWindow: true });
  const pages = async () => {
    const { targetInfos } = await devtools.send('Target.getTargets');
    return targetInfos.flatMap(({ type, targetId }) => (type === 'page' ? targetId : []));
  };
  await expect.poll(pages).toEqual([browser.pageId]);
  expect(asked.gone).toBe(0);
});

test.each(['reload', 'close', 'quit'])(
  'a timeline saved right before a %s reaches the host, and so does the page’s last word',
  async (how) => {
    const saved: number[] = [];
    const handle = (channel: string, args: Plain[]): Promise<Plain> => {
      if (channel === 'storage:set' && args[0] === 'events') saved.push((args[1] as Plain[]).length);
      return Promise.resolve(true);
    };
    const { browser, window, asked, evaluate } = await open(handle, undefined, false);
    await evaluate(`
      const save = (length) => void kinhaven.storage.set('events', Array(length).fill({ text: 'x'.repeat(200) }));
      addEventListener('beforeunload', () => save(20_000), { once: true });
      ${how === 'close' ? '' : 'save(30_000);'}
      ${how === 'reload' ? 'location.reload()' : ''}`);
    if (how === 'close') await browser.page.send('Page.close');
    if (how === 'quit') await window.close();
    await expect.poll(() => [asked.loads, asked.gone]).toEqual(how === 'reload' ? [2, 0] : [1, 1]);
    expect(saved).toEqual(how === 'close' ? [20_000] : [30_000, 20_000]);
  },
);

test('the app’s page shows although the browser opened its window late', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'kh-late-'));
  onTestFinished(() => rmSync(dir, { recursive: true, force: true }));
  const late = join(dir, 'late.mjs');
  const script = `#!${process.execPath}
    import { spawn } from 'node:child_process';
    import { Socket } from 'node:net';
    const [start] = process.argv.filter((each) => each.startsWith('--app='));
    const others = process.argv.slice(2).filter((each) => each !== start);
    const stdio = ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'];
    const browser = spawn(${JSON.stringify(findBrowser())}, [...others, '--no-startup-window'], { stdio });
    const open = { id: 1e9, method: 'Target.createTarget', params: { url: start.slice('--app='.length) } };
    browser.stdio[4].once('data', () => browser.stdio[3].write(JSON.stringify(open) + '\\0'));
    browser.stdio[4].pipe(new Socket({ fd: 4 }));
    new Socket({ fd: 3 }).pipe(browser.stdio[3]);
    browser.on('exit', () => process.exit());`;
  writeFileSync(late, script, { mode: 0o755 });
  const { evaluate } = await open(undefined, late);
  expect(await evaluate('location.pathname')).toMatch(/index\.html$/);
});

test.skipIf(process.platform === 'win32')(
  'the window opens after a power cut, also when the computer had another name then, and with no room for temporary files',
  async () => {
    const dir = mkdtempSync(join(tmpdir(), 'kh-lock-'));
    symlinkSync('old-laptop-4711', join(dir, 'SingletonLock'));
    if (process.platform === 'linux') vi.stubEnv('TMPDIR', join(dir, 'none'));
    onTestFinished(() => void vi.unstubAllEnvs());
    const browser = await launchBrowser({
      program: findBrowser()!,
      profileDir: dir,
      start: 'about:blank',
      width: 900,
      height: 600,
      platform: process.platform,
      headless: true,
      testPort: false,
      moreFlags: [],
    });
    onTestFinished(async () => {
      await browser.end();
      rmSync(dir, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
    });
    expect(await browser.page.send('Page.enable')).toEqual({});
  },
);

test('a date field begins with the day', async () => {
  const { browser, evaluate } = await open();
  await evaluate(`document.body.innerHTML = '<input type="date" />'`);
  const { nodes } = await browser.page.send('Accessibility.getFullAXTree');
  const parts = nodes
    .filter(({ role }) => role?.value === 'spinbutton')
    .map(({ name }) => String(name?.value));
  expect(parts.map((each) => each.split(' ')[0])).toEqual(['Day', 'Month', 'Year']);
});

test('the window never stays smaller than it may be', async () => {
  const { browser } = await open();
  const { windowId } = await browser.devtools.send('Browser.getWindowForTarget', {
    targetId: browser.pageId,
  });
  const size = async () => {
    const { bounds } = await browser.devtools.send('Browser.getWindowBounds', { windowId });
    return [bounds.width, bounds.height];
  };
  await browser.devtools.send('Browser.setWindowBounds', { windowId, bounds: { width: 1000, height: 400 } });
  await expect.poll(size).toEqual([1000, 600]);
  await browser.devtools.send('Browser.setWindowBounds', { windowId, bounds: { width: 500, height: 700 } });
  await expect.poll(size).toEqual([900, 700]);
});

test('bytes and large records cross in both directions, in the order in which they were sent; the console is heard', async () => {
  const order: string[] = [];
  const { window, asked, evaluate, dir } = await open((channel, args) => {
    if (channel === 'storage:set') {
      order.push(args[0] as string);
      return Promise.resolve((args[1] as Uint8Array | string).length);
    }
    if (channel === 'storage:get') return Promise.resolve(new Uint8Array(3_000_000).fill(7));
    return Promise.reject(new Error('The disk is full.'));
  });
  expect(
    await evaluate(`(async () => {
      const sizes = await Promise.all([
        kinhaven.storage.set('large', 'é'.repeat(2_000_000)),
        kinhaven.storage.set('bytes', new Uint8Array(5_000_000)),
        kinhaven.storage.set('small', 'x'),
      ]);
      const bytes = await kinhaven.storage.get('any');
      const sum = bytes.reduce((all, each) => all + each, 0);
      return [...sizes, bytes instanceof Uint8Array, sum, await kinhaven.storage.clearAll().catch((e) => e.message)];
    })()`),
  ).toEqual([2_000_000, 5_000_000, 1, true, 21_000_000, 'The disk is full.']);
  expect(order).toEqual(['large', 'bytes', 'small']);

  await evaluate('globalThis.heard = []; kinhaven.onProtocolLink((link) => heard.push(link.length))');
  for (const length of [1_000_000, 5]) window.emit('app:link', 'x'.repeat(length));
  await expect.poll(() => evaluate('heard.join()')).toBe('1000000,5');
  await evaluate(
    `console.log('saved', { a: 1, b: [2] }, ['x', null], undefined); setTimeout(() => { throw 7 })`,
  );
  await expect
    .poll(() => asked.lines.slice(-2))
    .toEqual(['info: saved {a: 1, b: Array(1)} [x, null] undefined', 'error: 7']);
  // Nothing of the family stays behind in the folder that large messages pass through.
  expect(readdirSync(join(dir, 'to-page'))).toEqual([]);
});
