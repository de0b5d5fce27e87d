import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { fakeShell } from '../../shell/fake';
import { createPlaces } from '../archive/places';
import { VAULT_FILE } from '../core/machine-key';
import { createStore } from '../core/store';
import { createDocuments } from '../documents/documents';
import { testComputer } from '../relay/test-computer';
import { emailChannels } from './email';
import { startMailServer } from './test-server';

/** A parent's computer that knows the mailbox on `localhost`. */
async function computer() {
  const server = await startMailServer();
  const host = testComputer();
  const archive = createPlaces(host);
  const documents = createDocuments({ ...host, platform: 'linux', shell: fakeShell({}) }, archive);
  const ask = emailChannels({
    ...host,
    store: createStore(host),
    archive,
    documents,
    ca: server.certificate,
  });
  const settings = { host: 'localhost', port: server.port, user: 'anna' };
  const pending = () => (readdirSync(archive.attachmentsDir) as string[]).toSorted();
  return { ...host, ...server, ask, settings, pending, pendingDir: archive.attachmentsDir };
}

interface Part {
  type: string;
  name?: string;
  body: string | Buffer;
}

function mail(subject: string, text = 'Hello', parts: Part[] = []): string {
  const attached = parts.map(({ type, name, body }) => {
    const place = name ? `attachment; filename="${name}"` : 'attachment';
    const content = Buffer.from(body).toString('base64');
    return `--x\r\nContent-Type: ${type}\r\nContent-Disposition: ${place}\r\nContent-Transfer-Encoding: base64\r\n\r\n${content}\r\n`;
  });
  return `From: "Oakfield Primary" <Office@Oakfield.example>
Subject: ${subject}
Date: Mon, 5 Jan 2026 09:00:00 +1000
MIME-Version: 1.0
Content-Type: multipart/mixed; boundary=x

--x
Content-Type: text/plain; charset=utf-8

${text}
${attached.join('')}--x--
`.replace(/\r?\n/g, '\r\n');
}

test('a check brings what is new, once, and leaves no mark in the mailbox', async () => {
  const { ask, settings, receive, inbox, pending, pendingDir } = await computer();
  expect(await ask['email:save-config']({ ...settings, password: 'right' })).toEqual({ ok: true });
  expect(await ask['email:check']({})).toEqual({ ok: true, messages: [] });

  const photo = { type: 'image/jpeg', body: Buffer.alloc(21 * 1024 * 1024, 7) };
  receive(
    mail('Excursion', 'Bring a hat.', [
      { type: 'text/plain', name: 'term dates (final).txt', body: 'Term 2 begins on 20 April.' },
      { type: 'text/plain', name: `${'a'.repeat(80)}.txt`, body: '' },
      { type: 'application/pdf', name: 'large.pdf', body: Buffer.alloc(21 * 1024 * 1024) },
      { type: 'application/zip', name: 'photos.zip', body: 'PK' },
      photo,
      photo,
    ]),
    mail('', 'b'.repeat(60_000)),
  );
  const answer = await ask['email:check']({});
  const [uid = 0] = inbox.messages.map((message) => message.uid);
  expect(answer).toMatchObject({
    ok: true,
    messages: [
      {
        uid,
        fromName: 'Oakfield Primary',
        from: 'office@oakfield.example',
        subject: 'Excursion',
        date: '2026-01-04T23:00:00.000Z',
        text: 'Bring a hat.\n\n[Attachment: term dates (final).txt]\nTerm 2 begins on 20 April.',
        attachments: [
          {
            path: join(pendingDir, `${uid}-term_dates__final_.txt`),
            filename: 'term dates (final).txt',
            contentType: 'text/plain',
            kind: 'doc',
          },
          { filename: `${'a'.repeat(80)}.txt` },
          { filename: 'photo', kind: 'image' },
          { filename: 'photo', kind: 'image' },
        ],
      },
      { subject: '(no subject)', text: 'b'.repeat(8000), attachments: [] },
    ],
  });
  expect(pending()).toEqual(
    [`${'a'.repeat(56)}.txt`, 'photo', 'photo-1', 'term_dates__final_.txt'].map((name) => `${uid}-${name}`),
  );
  expect(await ask['email:check']({})).toEqual({ ok: true, messages: [] });
  expect(inbox.messages.map(({ flags }) => flags)).toEqual([[], []]);
});

test('mail beyond the limit counts as seen, and a mailbox that is numbered anew is read from its start', async () => {
  const { ask, settings, receive, inbox } = await computer();
  await ask['email:save-config']({ ...settings, password: 'right' });
  const subjects = async (max?: number) => {
    const answer = await ask['email:check']({ max });
    return answer.ok ? answer.messages.map(({ subject }) => subject) : answer.error;
  };
  receive(...['one', 'two', 'three'].map((subject) => mail(subject)));
  expect(await subjects(2)).toEqual(['one', 'two']);
  receive(mail('four'));
  expect(await subjects()).toEqual(['four']);
  inbox.uidvalidity++;
  expect(await subjects(1)).toEqual(['one']);
  expect(await subjects()).toEqual([]);

  await ask['email:save-config']({ ...settings, folder: 'School' });
  expect(await subjects()).toEqual([]);
  await ask['email:save-config'](settings);
  expect(await subjects()).toEqual(['one', 'two', 'three', 'four']);
});

test('when the disk refuses an attachment, its mail comes again with the next check', async () => {
  const { ask, settings, receive, pendingDir, pending } = await computer();
  await ask['email:save-config']({ ...settings, password: 'right' });
  const picture = { type: 'image/png', name: 'a.png', body: 'png' };
  receive(mail('one', '', [picture]), mail('two', '', [picture]));
  mkdirSync(join(pendingDir, '..'), { recursive: true });
  writeFileSync(pendingDir, 'a file where the folder should be');
  expect(await ask['email:check']({})).toMatchObject({ ok: false });
  rmSync(pendingDir);
  expect(await ask['email:check']({})).toMatchObject({ ok: true, messages: [{}, {}] });
  expect(pending()).toHaveLength(2);
});

test('says in words why a mailbox can’t be read or saved', async () => {
  const { ask, settings, dataDir } = await computer();
  const check = async () => {
    const answer = await ask['email:check']({});
    return answer.ok ? '' : answer.error;
  };
  const unset = { host: '', port: 993, user: '', folder: 'INBOX', configured: false, parentEmail: '' };
  expect(ask['email:get-config']()).toEqual(unset);
  expect(await check()).toBe('Email not set up yet');
  await ask['email:save-config'](settings);
  expect(await check()).toBe('No email password saved');
  await ask['email:save-config']({ ...settings, password: 'wrong' });
  expect(await check()).toMatch(/^localhost doesn’t accept this user name and password/);
  await ask['email:save-config']({ ...settings, folder: 'Nowhere', password: 'right' });
  expect(await check()).toBe('Invalid mailbox name');
  await ask['email:save-config']({ ...settings, port: 1 });
  expect(await check()).toMatch(/^localhost can’t be reached/);
  expect(ask['email:get-config']()).toMatchObject({ port: 1, configured: true, parentEmail: 'anna' });
  writeFileSync(join(dataDir, 'config.json'), '{"parentEmail":"anna@example.com"}');
  expect(ask['email:get-config']()).toMatchObject({ parentEmail: 'anna@example.com' });

  const vault = JSON.parse(readFileSync(join(dataDir, VAULT_FILE), 'utf8'));
  vault['email-imap'].password.tag = '00'.repeat(16);
  writeFileSync(join(dataDir, VAULT_FILE), JSON.stringify(vault));
  expect(await check()).toBe('Could not read saved password');

  rmSync(join(dataDir, 'email-meta.json'));
  mkdirSync(join(dataDir, 'email-meta.json'));
  expect(await ask['email:save-config'](settings)).toMatchObject({ ok: false, error: expect.any(String) });
});
