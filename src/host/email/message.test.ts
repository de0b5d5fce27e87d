import { expect, test } from 'vitest';
import { parseMessage, senderOf } from './message';

test('markup alone is read as text', async () => {
  const mail = await parseMessage(Buffer.from('Content-Type: text/html\r\n\r\n<p>Bring<br>a&nbsp;hat.</p>'));
  expect(mail.text?.replaceAll('\xa0', ' ')).toContain('Bring\na hat.');
});

test.each([
  ['"office@oakfield.example" <Prize@bad.example>', 'office@oakfield.example', 'prize@bad.example'],
  ['Year 3: anna@example.com, ben@example.com;', '', 'anna@example.com'],
  ['nobody', 'nobody', ''],
])('%s is known by its address', async (from, name, address) => {
  expect(senderOf(await parseMessage(Buffer.from(`From: ${from}\r\n\r\n`)))).toEqual({ name, address });
});
