import { expect, test } from 'vitest';
import { parseMessage, senderOf } from './message';

test.each([
  ['a type without its second half', 'Content-Type: text; charset=us-ascii', 'Bring a hat.'],
  ['parts that never come', 'Content-Type: multipart/mixed; boundary=x', 'Bring a hat.'],
  ['parts without a mark between them', 'Content-Type: multipart/alternative;', 'Bring a hat.'],
  ['another message in its place', 'Content-Type: message/rfc822', 'Subject: Excursion\n\nBring a hat.'],
  [
    'a character set of its own',
    'Content-Type: text/plain; charset=koi8-r',
    '\xf0\xd2\xc9\xd7\xc5\xd4',
    'Привет',
  ],
  ['letters that it doesn’t name', 'Subject: Caf\xe9', 'Caf\xe9 \x93No\xebl\x94', 'Café “Noël”'],
  ['letters that nobody knows', 'Content-Type: text/plain; charset=x-unknown', 'Caf\xe9', 'Café'],
  ['more letters than it names', 'Content-Type: text/html; charset=us-ascii', '<p>Caf\xe9', 'Café'],
  ['no line between it and its headers', 'Subject: Excursion\nBring a hat.', ''],
  ['markup alone', 'Content-Type: text/html', '<p>Bring<br>a&nbsp;hat.</p>', 'Bring\na hat.'],
])('a message is read in spite of %s', async (_, header, body, text = 'Bring a hat.') => {
  const mail = await parseMessage(Buffer.from(`${header}\n\n${body}`.replaceAll('\n', '\r\n'), 'latin1'));
  expect(mail.text?.replaceAll('\r', '').replaceAll('\xa0', ' ')).toContain(text);
  expect(mail.attachments).toEqual([]);
});

test('an empty message stays empty', async () => {
  const parts = 'Content-Type: multipart/mixed; boundary=x\r\n\r\n--x\r\n\r\n--x--';
  for (const source of ['Subject: Hat', parts])
    expect((await parseMessage(Buffer.from(source))).text ?? '').toBe('');
});

test.each([
  ['"office@oakfield.example" <Prize@bad.example>', 'office@oakfield.example', 'prize@bad.example'],
  ['Year 3: anna@example.com, ben@example.com;', '', 'anna@example.com'],
  ['nobody', 'nobody', ''],
])('%s is known by its address', async (from, name, address) => {
  expect(senderOf(await parseMessage(Buffer.from(`From: ${from}\r\n\r\n`)))).toEqual({ name, address });
});

test.each([
  ['utf-7', 'Caf+AOk +IKw 2 +- 3', 'Café € 2 + 3'],
  ['unicode-1-1-utf-7', 'Hi Mom +Jjo-!', 'Hi Mom ☺!'],
  ['hz-gb-2312', '~{<:Ky2;~}~~', '己所不~'],
  ['iso-2022-kr', '\u001b$)C\u000eGP13\u000f 1', '학교 1'],
  ['csISO2022JP', '\u001b$B3X9;\u001b(B 1', '学校 1'],
])('letters of old programs are read: %s', async (charset, written, text) => {
  const word = `=?${charset}?B?${Buffer.from(written).toString('base64')}?=`;
  const head = `From: ${word} <a@b.example>\r\nSubject: ${word}\r\nContent-Type: text/plain; charset="${charset}"`;
  const mail = await parseMessage(Buffer.from(`${head}\r\n\r\n${written}`));
  expect([mail.text, mail.subject, senderOf(mail)]).toEqual([
    text,
    text,
    { name: text, address: 'a@b.example' },
  ]);
});

test('a file in such letters leaves the words of its message as they are', async () => {
  const part = (charset: string, more: string, words: string) =>
    `--x\r\nContent-Type: text/plain; charset=${charset}${more}\r\n\r\n${words}\r\n`;
  const file = part('utf-7', '\r\nContent-Disposition: attachment; filename=a.txt', 'Caf+AOk-');
  const source = `Content-Type: multipart/mixed; boundary=x\r\n\r\n${part('utf-8', '', 'Call +61400123456')}${file}--x--`;
  expect((await parseMessage(Buffer.from(source))).text?.trim()).toBe('Call +61400123456');
});

test('what such letters hide never becomes markup', async () => {
  const read = (page: string) =>
    parseMessage(Buffer.from(`Content-Type: text/html; charset=utf-7\r\n\r\n${page}`));
  expect(await read('<p>Caf+AOk +ADw-script+AD4-</p>')).toMatchObject({
    text: 'Café <script>',
    html: '<p>Café &#60;script&#62;</p>',
  });
  expect(await read('+ADw-p+AD4-Caf+AOk-+ADw-/p+AD4APA-script+AD4-x()+ADw-/script+AD4-')).toMatchObject({
    text: 'Café',
    html: false,
  });
});
