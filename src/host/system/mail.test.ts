import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { simpleParser } from 'mailparser';
import { SMTPServer, type SMTPServerOptions } from 'smtp-server';
import { expect, onTestFinished, test } from 'vitest';
import { testCertificate } from '../../../tools/relay/certificate';
import { defaultSettings } from '../../shared/settings';
import { mailChannels } from './mail';

const { key, certificate: cert } = await testCertificate();

async function provider(options: SMTPServerOptions = {}) {
  const received: { mail: string; wasEncrypted: boolean }[] = [];
  const logins: string[] = [];
  const server = new SMTPServer({
    key,
    cert,
    logger: false,
    onAuth({ username, password }, _, done) {
      logins.push(`${username}:${password}`);
      if (password === 'right') done(null, { user: username });
      else done(new Error('Wrong password'));
    },
    onData(stream, { secure }, done) {
      void text(stream).then((mail) => {
        received.push({ mail, wasEncrypted: secure });
        done();
      });
    },
    ...options,
  });
  server.on('error', () => undefined);
  await new Promise<void>((resolve) => void server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => new Promise((resolve) => server.close(() => resolve())));
  return { received, logins, port: (server.server.address() as AddressInfo).port };
}

const mail = {
  from: 'anna@example.com',
  to: 'gran@example.com',
  subject: 'First steps 👣',
  html: '<p>She walked!</p>',
  text: 'She walked!',
  attachments: [
    { filename: 'note.txt', content: 'Hello' },
    { filename: 'photo.bin', content: Uint8Array.of(0, 255, 128) },
  ],
};

test('a message goes out whole over an encrypted connection, with the parent’s own account', async () => {
  const { received, port } = await provider();
  const send = mailChannels({ settings: defaultSettings }, cert)['email:send'];
  const smtp = { host: 'localhost', port, user: 'anna', pass: 'right' };
  const answer = await send({ ...mail, smtp });
  expect(answer).toMatchObject({ ok: true, response: expect.stringMatching(/^250 /) });

  expect(received).toMatchObject([{ wasEncrypted: true }]);
  const arrived = await simpleParser(received[0]!.mail);
  expect(arrived).toMatchObject({ subject: mail.subject, text: 'She walked!', html: mail.html });
  expect(answer).toMatchObject({ messageId: arrived.messageId });
  expect(arrived.attachments.map(({ filename, content }) => [filename, [...content]])).toEqual([
    ['note.txt', [...Buffer.from('Hello')]],
    ['photo.bin', [0, 255, 128]],
  ]);

  expect(await send({ ...mail, smtp: { ...smtp, pass: 'wrong' } })).toEqual({
    ok: false,
    error: expect.stringContaining('Wrong password'),
  });
  expect(await send(mail as never)).toMatchObject({ ok: false, error: expect.stringContaining('server') });
});

test('a server without encryption never gets the password', async () => {
  const { received, logins, port } = await provider({ hideSTARTTLS: true, disabledCommands: ['STARTTLS'] });
  const send = mailChannels({ settings: defaultSettings }, cert)['email:send'];
  for (const given of [port, String(port) as never])
    expect(
      await send({ ...mail, smtp: { host: 'localhost', port: given, user: 'anna', pass: 'right' } }),
    ).toMatchObject({ ok: false });
  expect([received, logins]).toEqual([[], []]);
});

test('each address has the outgoing server of its provider', () => {
  const settings = mailChannels({ settings: defaultSettings })['email:smtp-settings'];
  const hosts = [
    'Anna@GMail.com',
    'a@bigpond.net.au',
    'a@school.example',
    'a@constructor',
    'a@b.c@d',
    'nobody',
  ];
  expect(hosts.map((email) => settings({ email }))).toEqual(
    [
      'smtp.gmail.com',
      'smtp.telstra.com',
      'smtp.school.example',
      'smtp.constructor',
      'smtp.b.c',
      'smtp.',
    ].map((host) => ({ host, port: 587 })),
  );
});
