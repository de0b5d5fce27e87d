import { expect, test } from 'vitest';
import { packMessage, unpackMessage } from './message';

test.each([
  ['a bare value', 'ünï 😀'],
  ['nothing', null],
  ['a long text', { text: 'é€😀'.repeat(40_000) }],
  ['bare bytes', new Uint8Array([0, 1, 255])],
  [
    'bytes at any depth beside records that hold none',
    {
      a: [1, { buffer: new Uint8Array([7]), name: 'x' }],
      empty: new Uint8Array(0),
      keep: { deep: [null, true] },
    },
  ],
])('%s crosses unchanged', (_, value) => {
  const before = structuredClone(value);
  expect(unpackMessage(packMessage(value))).toEqual(value);
  expect(value).toEqual(before);
});

test('samples and buffers arrive as bytes, also from the middle of a larger one', () => {
  const samples = new Int16Array([9, 1, -1]).subarray(1);
  expect(unpackMessage(packMessage([{ samples }, new Uint8Array([3]).buffer, Buffer.from('ab')]))).toEqual([
    { samples: new Uint8Array([1, 0, 255, 255]) },
    new Uint8Array([3]),
    new Uint8Array([97, 98]),
  ]);
});
