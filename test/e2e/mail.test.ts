// Mail as a family gets it, and as somebody with bad intentions would write it.

import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { Moment } from '../../src/shared/document';
import { findBrowser } from '../../src/shell/browser/find';
import { testCertificate } from '../../tools/relay/certificate';
import type { IncomingMail } from '../../tools/relay/mail';
import { startRelay, type LocalRelay } from '../../tools/relay/server';
import { samplePhoto } from '../../tools/sample-photos';
import { launch } from './app';

const config = {
  setupComplete: true,
  folders: [{ id: 'f_school', name: 'School', type: 'custom', icon: '🎓' }],
};
const family = [
  { id: 'theo', name: 'Theo', dob: '2021-05-09' },
  { id: 'ava', name: 'Ava', dob: '2018-03-02' },
];

async function openInbox(mail: IncomingMail, env?: Record<string, string>, given?: LocalRelay) {
  const relay = given ?? (await startRelay());
  onTestFinished(() => relay.close());
  const app = await launch({ relay, data: { config, family }, env });
  const { page } = app;
  await page.getByText('synced · relay · live').waitFor();
  await relay.receive({ trusted: true, ...mail });
  await page.locator('#nav-inbox').click();
  await page.getByRole('button', { name: 'Check mail' }).first().click();
  return { relay, app, page };
}

test('two clicks file an e-mail with its files under a child, here and at the relay', async () => {
  const { relay, app, page } = await openInbox({
    from: 'ms.okafor@hillview.example',
    subject: 'Excursion to the museum',
    text: 'Year 3 visits the museum on 12 June 2099 at 8:45 am.',
    attachments: [
      { name: 'slip.pdf', type: 'application/pdf', bytes: Buffer.from('%PDF-1.4') },
      {
        name: 'garden.jpg',
        type: 'image/jpeg',
        bytes: await samplePhoto('garden', 90, { width: 300, height: 200 }),
      },
    ],
  });
  await page.getByRole('button', { name: '✨ Suggest' }).click();
  const mail = page.locator('#emailViewVeil');
  await mail.getByRole('button', { name: 'Enlarge: garden.jpg' }).click();
  await page.locator('.mail-picture img').click();
  await mail.getByLabel('File under').selectOption('Ava');
  await mail.locator('#fileFolderSelect').selectOption('School');
  await mail.getByRole('button', { name: '📥 File under Ava' }).click();
  await page.getByText('Filed in 🎓 School').first().waitFor();
  await expect.poll(() => [...relay.account().mail.values()].map(({ deleted }) => deleted)).toEqual([true]);

  await page.getByRole('button', { name: 'Filed & done' }).click();
  await page.getByRole('button', { name: 'Open folder' }).click();
  const folder = page.locator('#folder-content-f_school');
  await folder.getByText('(slip.pdf)').waitFor();
  const photo = folder.locator('img');
  await expect.poll(() => photo.evaluate((img: HTMLImageElement) => img.naturalWidth)).toBeGreaterThan(100);

  await app.restart();
  const events = await app.page.evaluate(() => kinhaven.storage.get('events'));
  expect(events as Moment[]).toMatchObject([
    { type: 'document', kidId: 'ava', folderId: 'f_school', from: 'ms.okafor' },
    { type: 'photo', kidId: 'ava', folderId: 'f_school' },
  ]);
  const calendar = await app.page.evaluate(() => kinhaven.calendar.get());
  expect(calendar).toMatchObject({ events: [{ date: '2099-06-12', time: '08:45', kidId: 'ava' }] });

  // The next e-mail of its sender needs no choice: two clicks.
  await relay.receive({ from: 'ms.okafor@hillview.example', subject: 'Photo day', text: 'On 19 June 2099.' });
  await app.page.locator('#nav-inbox').click();
  await app.page.getByRole('button', { name: 'Check mail' }).first().click();
  await app.page.getByRole('button', { name: '✨ Suggest' }).click();
  await app.page.getByRole('button', { name: '📥 File under Ava' }).click();
  await app.page.getByText('Filed in 🎓 School').first().waitFor();
});

test('a hostile e-mail runs nothing, reaches nothing on this computer, and its links leave the app', async () => {
  const asked: string[] = [];
  const server = createServer((request, answer) => {
    asked.push(request.url!);
    answer.end();
  });
  server.on('connection', () => asked.push('a connection'));
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  onTestFinished(() => void server.close());
  const here = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const bin = mkdtempSync(join(tmpdir(), 'kh-mail-'));
  onTestFinished(() => rmSync(bin, { recursive: true, force: true }));
  const opened = join(bin, 'opened');
  writeFileSync(join(bin, 'xdg-open'), `#!/bin/sh\necho "$1" >> '${opened}'\n`);
  chmodSync(join(bin, 'xdg-open'), 0o755);

  /** Another service of this computer, whose certificate the browser trusts. */
  const relay = await startRelay();
  const trusted = `https://localhost:${new URL(relay.url).port}`;

  const run = 'parent.wasRun=1;top.wasRun=1';
  const markup = `<base href="${here}/" target="_self"><meta http-equiv="refresh" content="0;url=${here}/refresh">
    <script>${run}</script><img src=x onerror="${run}"><svg onload="${run}"><image href="${here}/svg"/></svg>
    <img src="${here}/img"><img src='//${here.slice(7)}/rebased'><img srcset="${here}/srcset 1x"><img src="file:///etc/hostname">
    <img src="${relay.url}/seen"><img srcset="${trusted}/seen 1x"><link rel="preconnect" href="${here}">
    <style>@import url(${here}/import);p{background:url(${here}/css)}</style><link rel="stylesheet" href="${here}/link">
    <link rel="prefetch" href="${here}/prefetch"><iframe src="${here}/frame"></iframe><object data="${here}/object"></object>
    <video src="${here}/video" poster="${here}/poster" autoplay></video><p>text</p>
    <form action="${here}/form"><button>Send</button></form>
    <a href="https://a.example/own" target="_self">own</a> <a href="https://a.example/top" target="_top">top</a>
    <a href="${here}/local" target="_self">local</a> <a href="javascript:${run}">script</a>
    <svg width="40" height="20"><a href="${here}/drawn"><rect id="drawn" width="40" height="20"/></a></svg>`;
  const { page } = await openInbox(
    {
      from: 'prize@bad.example',
      subject: '<img src=x onerror="wasRun=1">',
      text: '<script>wasRun=1</script> From: Nana <nana@mail.example>',
      html: markup,
      attachments: [
        { name: '"><img src=x onerror="wasRun=1">.html', type: 'text/html', bytes: Buffer.from(markup) },
        { name: '../../../start.sh', type: 'image/png', bytes: Buffer.from('#!/bin/sh') },
      ],
    },
    { PATH: `${bin}${delimiter}${process.env.PATH}` },
    relay,
  );
  const home = page.url();
  await page.getByRole('button', { name: '✨ Suggest' }).click();
  await page.locator('#emailViewFrom').getByText('prize@bad.example', { exact: true }).waitFor();
  const frame = page.frameLocator('#emailViewHtml iframe');
  for (const name of ['own', 'top', 'local', 'script', 'Send'])
    await frame.getByText(name, { exact: true }).dispatchEvent('click');
  await frame.locator('#drawn').dispatchEvent('click');
  await expect
    .poll(() => existsSync(opened) && readFileSync(opened, 'utf8').trim().split('\n').toSorted())
    .toEqual([`${here}/drawn`, `${here}/local`, 'https://a.example/own', 'https://a.example/top']);
  await frame.getByText('own', { exact: true }).waitFor();

  const view = page.locator('#emailViewVeil').getByRole('button', { name: /^👁 View/ });
  await view.first().click();
  await page.getByText('Could not open: Kinhaven opens documents and pictures only.').waitFor();
  await page.locator('#emailViewVeil').getByRole('button', { name: '📥 File under everyone' }).click();
  await page.getByText('Filed in').first().waitFor();
  const files = ((await page.evaluate(() => kinhaven.storage.get('events'))) as Moment[]).map(
    ({ photo }) => photo,
  );
  expect(files).toEqual([
    expect.stringMatching(/\/archive\/folders\//),
    expect.stringMatching(/\/archive\/folders\//),
  ]);
  expect([page.url(), page.context().pages().length]).toEqual([home, 1]);
  expect(await page.evaluate(() => 'wasRun' in window)).toBe(false);
  expect([...asked, ...relay.calls.filter(({ path }) => path === '/seen')]).toEqual([]);
});

/** Runs in the host before the app. The web is this test: `here.` says so openly, the others have public addresses. */
const internet = (port: number): string => `
  import dns from 'node:dns';
  import { syncBuiltinESMExports } from 'node:module';
  import net from 'node:net';
  import tls from 'node:tls';
  const { lookup } = dns;
  dns.lookup = (name, options, found) =>
    name.endsWith('.com')
      ? found(null, [name.startsWith('here.') ? { address: '::ffff:127.0.0.1', family: 6 } : { address: '203.0.113.7', family: 4 }])
      : lookup(name, options, found);
  syncBuiltinESMExports();
  tls.checkServerIdentity = () => undefined;
  const { connect } = net.Socket.prototype;
  net.Socket.prototype.connect = function (...args) {
    const [options] = Array.isArray(args[0]) ? args[0] : args;
    const { lookup } = options;
    if (lookup && options.port === 443) {
      options.port = ${port};
      options.lookup = (name, how, found) =>
        lookup(name, how, (error, ...answer) => error ? found(error) : found(null, ...JSON.parse(JSON.stringify(answer).replaceAll('203.0.113.7', '127.0.0.1'))));
    }
    return connect.apply(this, args);
  };`;

test('a newsletter shows its pictures, and none of them leads to this computer by a name of the web', async () => {
  const { certificate, key } = await testCertificate();
  const picture = await samplePhoto('garden', 90, { width: 300, height: 200 });
  const asked: string[] = [];
  let show = () => {};
  const isRead = new Promise<void>((done) => (show = done));
  const server = createSecureServer({ cert: certificate, key }, ({ headers, url }, answer) => {
    asked.push(`${headers.host}${url}`);
    const location = 'https://here.school.com/redirected';
    void isRead.then(() =>
      url === '/redirect'
        ? answer.writeHead(302, { location }).end()
        : answer.writeHead(200, { 'content-type': 'image/jpeg' }).end(picture),
    );
  });
  server.on('connection', () => asked.push('a connection'));
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  const bin = mkdtempSync(join(tmpdir(), 'kh-mail-'));
  onTestFinished(() => rmSync(bin, { recursive: true, force: true }));
  const browser = join(bin, 'browser');
  const rules = `--host-resolver-rules=MAP *.school.com 127.0.0.1:${port}`;
  writeFileSync(browser, `#!/bin/sh\nexec '${findBrowser()}' '${rules}' "$@"\n`, { mode: 0o755 });

  const { page } = await openInbox(
    {
      from: 'news@school.example',
      subject: 'Newsletter',
      text: 'Our garden',
      html: `<p><a href="https://here.school.com/link">Read more</a></p><img id="garden" src="https://img.school.com/garden"><p style="background:url(https://here.school.com/css)">Hi</p>
        <img src="https://here.school.com/img"><img srcset="https://here.school.com/set 1x"><img src="https://img.school.com/redirect">
        <video src="https://here.school.com/film" autoplay></video><link rel="preconnect" href="https://here.school.com"><p style="height:3000px">`,
    },
    {
      NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(internet(port))}`,
      KINHAVEN_BROWSER: browser,
    },
  );
  await page.getByRole('button', { name: '👁 View' }).click();
  const layout = page.frameLocator('#emailViewHtml iframe');
  await page.locator('#emailViewHtml iframe').hover();
  const place = () => layout.locator('html').evaluate(({ scrollTop }) => scrollTop);
  await expect.poll(() => page.mouse.wheel(0, 300).then(place)).toBeGreaterThan(0);
  show();
  await expect
    .poll(() => layout.locator('#garden').evaluate((img: HTMLImageElement) => img.naturalWidth))
    .toBe(300);
  // Its pictures don't lead a reader back to its start.
  await expect.poll(place).toBeGreaterThan(0);
  // Once it is clicked it opens elsewhere.
  await layout.getByText('Read more').hover();
  await page.mouse.down();
  await page.waitForTimeout(300);

  expect(asked.toSorted()).toEqual([
    'a connection',
    'a connection',
    'img.school.com/garden',
    'img.school.com/redirect',
  ]);
});
