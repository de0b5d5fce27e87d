import { expect, test } from 'vitest';
import { linkLifetime } from './link-lifetime';

const NOW = Date.UTC(2025, 0, 31, 10, 16);

test.each([
  ['X-Goog-Date=20250131T101500Z&X-Goog-Expires=300', { lifeS: 300, leftS: 240, basis: 'x-goog-expires' }],
  ['x-amz-date=20250131T101500Z&x-amz-expires=30', { lifeS: 30, leftS: -30, basis: 'x-amz-expires' }],
  ['x-goog-expires=300', null],
  [`Expires=${NOW / 1000 + 90}`, { lifeS: null, leftS: 90, basis: 'expires' }],
  ['expires=1000000000', null],
  ['', null],
])('%s', (query, expected) => {
  expect(linkLifetime(`https://storage.example/part.zip?${query}`, NOW)).toEqual(expected);
});

test('what is no link says nothing', () => {
  expect(linkLifetime('part.zip')).toBeNull();
});
