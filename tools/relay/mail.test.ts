import { readFileSync, readdirSync, rmSync, mkdtempSync, writeFileSync } from 'node:fs';
import { request } from 'node:https';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { createFamily, type Phone } from '../phone';
import { watchPost } from './post-folder';
import { readMail } from './raw-mail';
import { startRelay, type LocalRelay } from './server';

let relay: LocalRelay;
let phone: Phone;
beforeAll(async () => {
  relay = await startRelay();
  phone = await createFamily(relay);
});
afterAll(() => relay.close());

const RAW = `From: "Oakfield Primary" <Office@oakfield.example>
Subject: =?utf-8?q?Re:_Caf=C3=A9?=
Message-ID: <1@oakfield.example>
In-Reply-To: <0@kinhaven.example>
Content-Type: multipart/related; boundary=x

--x
Content-Type: text/html

<p>See <img src="cid:map"></p>
--x
Content-Type: image/png; name="map.png"
Content-ID: <map>
Content-Transfer-Encoding: base64

bWFw
--x--
`;

test('any mail file can be handed over and reaches the family in its parts', async () => {
  const mail = await readMail(Buffer.from(RAW));
  expect(await relay.receive(mail)).toBeNull();
  const id = await relay.receive({ ...mail, trusted: true });
  const { emails } = await (await phone.call('GET', '/v1/email/inbox?limit=1')).json();
  expect(emails).toMatchObject([
    {
      id,
      from: 'office@oakfield.example',
      subject: 'Re: Café',
      text: '',
      html: expect.stringContaining('<img src="data:image/png;base64,bWFw">'),
      messageId: '<1@oakfield.example>',
      isReply: true,
      attachments: [{ name: 'map.png', type: 'image/png', size: 3 }],
    },
  ]);
});

test('a sender whom the family doesn’t know is not asked about twice', async () => {
  const stranger = { from: 'deals@toys.example' };
  const blocked = async () => (await (await phone.call('GET', '/v1/email/blocked')).json()).blocked;
  await relay.receive(stranger);
  const [{ id }] = (await blocked()).filter(({ from }: { from: string }) => from === stranger.from);
  await phone.call('POST', '/v1/email/blocked', { id, action: 'ignore' });
  expect(await relay.receive(stranger)).toBeNull();
  expect(JSON.stringify(await blocked())).not.toContain(stranger.from);
});

test('the app’s page may call the mailbox with its token, and read published pages', async () => {
  const ask = (method: string, path: string, headers: Record<string, string>) =>
    new Promise<{ status?: number; headers: Record<string, unknown> }>((answered, failed) => {
      const options = { method, ca: relay.certificate, headers: { origin: 'null', ...headers } };
      const call = request(relay.url + path, options, (answer) => {
        answer.resume();
        answered({ status: answer.statusCode, headers: answer.headers });
      });
      call.on('error', failed).end();
    });
  const open = { 'access-control-allow-origin': 'null' };
  for (const [method, path] of [
    ['GET', '/v1/email/inbox?limit=1'],
    ['POST', '/v1/email/blocked'],
    ['DELETE', '/v1/email/m1'],
    ['GET', '/v1/email/attachment/m1/a1'],
  ] as const) {
    const preflight = await ask('OPTIONS', path, { 'access-control-request-method': method });
    expect(preflight).toMatchObject({
      status: 204,
      headers: { ...open, 'access-control-allow-headers': 'authorization, content-type' },
    });
    expect(await ask(method, path, {})).toMatchObject({ status: 401, headers: open });
  }
  expect(await ask('GET', `/r/${'a'.repeat(24)}`, {})).toMatchObject({ status: 404, headers: open });
  const push = await ask('OPTIONS', '/v1/push', { 'access-control-request-method': 'POST' });
  expect(push.status).toBe(403);
});

test('a folder takes in mail files and shows what the family sends as its receivers see it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kinhaven-post-'));
  const stop = watchPost(folder, () => relay);
  onTestFinished(() => {
    stop();
    rmSync(folder, { recursive: true, force: true });
  });
  writeFileSync(join(folder, 'excursion.eml'), 'From: office@oakfield.example\r\nSubject: By file\r\n\r\nHi');
  const mail = {
    subject: 'June <3',
    fromName: 'The Marlows',
    text: 'June',
    html: '<img src="cid:a"><img src="data:image/png;base64,AAAA"><img src="file:///b.jpg"><script>bad()</script>',
    attachments: [{ filename: 'photo0.jpg', content: 'anBlZw==', contentId: 'a' }],
    to: ['gran@example.com'],
  };
  await phone.call('POST', '/v1/email/send', mail);

  const sent = join(folder, 'sent');
  await expect.poll(() => readdirSync(sent)).toHaveLength(1);
  const page = readFileSync(join(sent, readdirSync(sent)[0]!), 'utf8');
  expect(page).toContain(
    '<iframe sandbox srcdoc="&#60;img src=&#34;data:image/jpeg;base64,anBlZw==&#34;&#62;',
  );
  expect(page).not.toMatch(/AAAA|b\.jpg|<script/);
  await expect
    .poll(() => [...relay.account().mail.values()].map(({ subject }) => subject))
    .toContain('By file');
  expect(readdirSync(join(folder, 'arrived'))).toEqual(['excursion.eml']);
});
