import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startRelay } from '../../tools/relay/server';
import { launch, spawnHost } from './app';

const family = {
  config: { setupComplete: true },
  family: [{ id: 'k1', name: 'Mia', dob: '2019-04-02' }],
  events: [],
};

test('an empty data folder greets; saved records open the main screen, after a reload and a fresh start too', async () => {
  const app = await launch();
  const shown = (id: string) => app.page.locator(`#${id}.active`).waitFor({ timeout: 20_000 });
  await shown('s-welcome');
  // The page saves its first settings as it starts; what the test saves must come after them.
  await expect.poll(() => app.page.evaluate(() => kinhaven.storage.get('config'))).not.toBeNull();
  await app.page.evaluate(async (records) => {
    for (const [key, value] of Object.entries(records))
      if (!(await kinhaven.storage.set(key, value))) throw new Error(`${key} was not saved`);
  }, family);
  await app.page.reload();
  await shown('s-main');
  await app.restart();
  await shown('s-main');
  expect(await app.page.evaluate(() => kinhaven.storage.get('family'))).toEqual(family.family);

  // A damaged record reads as none, whatever its size, and is kept.
  writeFileSync(join(app.dataDir, 'people.json'), '[{"id":"cut');
  writeFileSync(join(app.dataDir, 'events.json'), `["${'x'.repeat(200_000)}`);
  expect(
    await app.page.evaluate(async () => [
      await kinhaven.storage.get('people'),
      await kinhaven.storage.get('events'),
      await kinhaven.storage.damaged(),
    ]),
  ).toEqual([null, null, ['people', 'events']]);
  expect(readdirSync(app.dataDir).filter((name) => name.includes('.unreadable-')).length).toBe(2);
  expect(await app.close()).toBe(0);
});

test('a second launch hands its link to the running app and ends', async () => {
  const app = await launch({ data: family });
  await app.page.evaluate(() => {
    const links: string[] = [];
    Object.assign(globalThis, { links });
    kinhaven.onProtocolLink((link) => links.push(link));
  });
  const second = spawnHost(app.userData, { args: ['kinhaven://join?invite=AbC'] });
  expect(await once(second, 'exit')).toEqual([0, null]);
  await app.page.waitForFunction(() => (globalThis as unknown as { links: string[] }).links.length > 0);
  expect(await app.page.evaluate(() => (globalThis as unknown as { links: string[] }).links)).toEqual([
    'kinhaven://join?invite=AbC',
  ]);
  // A copy that was killed leaves its mark behind; the next start must not take it for a running one.
  await app.kill();
  await app.restart();
  expect(await app.page.evaluate(() => kinhaven.platform)).toBe(process.platform);
});

test('a launch while the window is still saving waits for that and opens the app anew', async () => {
  const app = await launch({ data: family });
  const first = await app.page.context().newCDPSession(app.page);
  await app.page.evaluate(() => {
    const events = Array(150_000).fill({ text: 'x'.repeat(200) }) as never[];
    addEventListener('beforeunload', () => void kinhaven.storage.set('events', events), { once: true });
  });
  void first.send('Page.close').catch(() => undefined);
  const next = await launch({ userData: app.userData });
  expect(
    await next.page.evaluate(async () => ((await kinhaven.storage.get('events')) as unknown[]).length),
  ).toBe(150_000);
});

/** Starts the app with a browser that has opened its window and then runs this script. */
async function withBrowser(script: string): Promise<{ exit: unknown; logs: string[] }> {
  const userData = mkdtempSync(join(tmpdir(), 'kh-app-'));
  onTestFinished(() => rmSync(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }));
  const browser = join(userData, 'browser');
  const opened = {
    method: 'Target.attachedToTarget',
    params: { sessionId: 'a', targetInfo: { type: 'page', targetId: 'b' } },
  };
  const say = `const say = (message) => require('node:fs').writeSync(4, JSON.stringify(message) + '\\0');`;
  writeFileSync(browser, `#!${process.execPath}\n${say} say(${JSON.stringify(opened)}); ${script}`, {
    mode: 0o755,
  });
  const logs: string[] = [];
  const env = { KINHAVEN_BROWSER: browser, DISPLAY: '' };
  return { exit: await once(spawnHost(userData, { env }, logs), 'exit'), logs };
}

test('a window that is closed while it opens ends the app without a complaint', async () => {
  expect(await withBrowser('')).toEqual({ exit: [0, null], logs: [] });
});

test('a browser that is too old for the page is called so', async () => {
  const { exit, logs } = await withBrowser(`
    require('node:fs').createReadStream('', { fd: 3, encoding: 'utf8' }).on('data', (text) => {
      for (const { id, method } of text.split('\\0').filter((each) => each).map((each) => JSON.parse(each)))
        if (method === 'Browser.close') process.exit();
        else say({ id, result: { product: 'Chrome/109.0.5414.119' } });
    });`);
  expect([exit, logs.join('\n')]).toEqual([[1, null], expect.stringContaining('is too old')]);
});

test('a PDF that is being made when the app closes is still written, and nothing of it stays elsewhere', async () => {
  const temporary = mkdtempSync(join(tmpdir(), 'kh-print-'));
  onTestFinished(() => rmSync(temporary, { recursive: true, force: true }));
  const app = await launch({ data: family, env: { TMPDIR: temporary } });
  const outputPath = join(app.userData, 'July.pdf');
  const printed = (): string[] => readdirSync(temporary).filter((name) => name.startsWith('kinhaven-print-'));
  await app.page.evaluate((path) => {
    void kinhaven.pdf.generate({ html: '<p>July</p>'.repeat(5000), outputPath: path });
  }, outputPath);
  await expect.poll(printed).toHaveLength(1);
  expect(await app.close()).toBe(0);
  expect([readFileSync(outputPath, 'latin1').slice(0, 5), printed()]).toEqual(['%PDF-', []]);
});

test('the page can ask the family’s relay', async () => {
  const relay = await startRelay();
  onTestFinished(() => relay.close());
  const { page } = await launch({ relay });
  expect(
    await page.evaluate(async () => {
      const headers = { authorization: 'Bearer nobody' };
      return (await fetch(`${kinhavenSettings.defaultRelay}/v1/email/inbox`, { headers })).status;
    }),
  ).toBe(401);
});
