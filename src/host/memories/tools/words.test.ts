import { expect, test } from 'vitest';
import { _srCapSay, _srCoolFor, _srCoolSay, _srGB, _srHdr, _srSizeOf } from './words';

test('sizes and waits are read and written as people do', () => {
  expect(['2 GiB', '1.5 GB', ' 812Bytes ', '3kb', '2 TB', 'big', ''].map(_srSizeOf)).toEqual([
    2_147_483_648, 1_500_000_000, 812, 3000, 0, 0, 0,
  ]);
  expect(_srGB(1_500_000_000)).toBe('1.50 GB');
  expect([120_000, 90_000, 59_999, 0].map(_srCoolSay)).toEqual(['2 min', '1.5 min', '60 s', '0 s']);
  expect([0, 1, 2, 3, 9].map((n) => _srCoolFor([2, 5, 10], n))).toEqual([2, 2, 5, 10, 10]);
});

test('the first value of a header counts, whatever its letters', () => {
  const headers = { 'content-range': ['bytes 1-2/3', 'x'], etag: 'a' };
  expect(['Content-Range', 'ETag', 'date'].map((name) => _srHdr(headers, name))).toEqual([
    'bytes 1-2/3',
    'a',
    null,
  ]);
  expect(_srHdr(null, 'date')).toBeNull();
});

test('a parent reads how a part comes down', () => {
  expect(_srCapSay('darwin', 1_500_000_000, 'full', true)).toBe(
    'this part fits on your Mac — downloading it at full speed',
  );
  expect(_srCapSay('win32', 1_500_000_000, 'full', false)).toBe(
    'the part is on your PC — sending it to your family’s cloud from here',
  );
  expect(_srCapSay('win32', 1_500_000_000, 'steady', false)).toBe(
    'slow and steady — at most 1.5 GB on this PC',
  );
});
