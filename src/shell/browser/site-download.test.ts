import { expect, test } from 'vitest';
import { savedName } from './site-download';

const URL = 'https://files.example/exports/my%7Epart.zip?signature=a/b.txt';

test.each([
  ['application/zip', '', 'my~part.zip'],
  ['application/octet-stream', 'inline', 'my~part.zip'],
  ['text/html', 'attachment', 'my~part.zip'],
  ['application/zip', 'attachment; filename=plain.zip; size=3', 'plain.zip'],
  ['application/zip', 'attachment; filename="a \\"b\\"; c.zip"', 'a "b"; c.zip'],
  ['application/zip', `attachment; filename="old.zip"; filename*=UTF-8''f%C3%BCr%20mich.zip`, 'für mich.zip'],
  ['application/zip', 'attachment; filename="../../up\\\\100%.zip"', '100%.zip'],
  ['application/zip', 'attachment; filename="two%0Alines.zip"', 'twolines.zip'],
  ['text/html; charset=utf-8', '', null],
  ['application/xhtml+xml', 'inline; filename="page.xml"', null],
  ['application/json', 'filename="data.json"', null],
  ['', '', null],
])('an answer of type "%s", disposition "%s" is saved as %s', (type, disposition, name) => {
  expect(savedName(URL, type, disposition)).toBe(name);
});
