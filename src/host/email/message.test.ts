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
