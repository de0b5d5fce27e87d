import { expect, test } from 'vitest';
import { sniffMedia } from './sniff';

const head = (text: string) => Buffer.from(text.padEnd(16, '\0'), 'latin1');

test.each([
  ['\xff\xd8\xff', 'image', true],
  ['\x89PNG', 'image', true],
  ['\x89PNG', 'video', false],
  ['RIFFxxxxWEBP', 'image', true],
  ['RIFFxxxxWAVE', 'image', false],
  ['xxxxftypheic', 'image', true],
  ['xxxxftypisom', 'image', false],
  ['xxxxftypisom', 'video', true],
  ['xxxxmoov', 'video', true],
  ['<?xml versio', 'video', false],
] as const)('%j as %s: %s', (start, type, isMedia) => {
  expect(sniffMedia(head(start), type)).toBe(isMedia);
});

test('too few bytes tell nothing', () => {
  expect(sniffMedia(head('\xff\xd8\xff').subarray(0, 11), 'image')).toBe(false);
});
