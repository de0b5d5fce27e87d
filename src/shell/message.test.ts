import { expect, test } from 'vitest';
import { packMessage, unpackMessage } from './message';

function cross(value: unknown): unknown {
  const pieces: Uint8Array[] = [];
  const last = packMessage(value, (piece) => pieces.push(piece.slice()));
  return unpackMessage(Buffer.concat([...pieces, last]));
}

const photo = (size: number) => new Uint8Array(size).fill(size % 251);

test.each([
  ['a bare value', 'ünï 😀'],
  ['nothing', null],
  ['a text longer than a piece', { text: 'aé€😀'.repeat(300_000) }],
  ['bare bytes', photo(3)],
  [
    'bytes at any depth beside records that hold none',
    {
      a: [1, { buffer: photo(7), name: 'x' }],
      empty: photo(0),
      keep: { deep: [null, true] },
    },
  ],
  [
    'a timeline',
    [
      'storage:set',
      Array.from({ length: 3000 }, (_, id) => ({
        id,
        text: id % 7 ? `Mia “${id}”` : null,
        tags: Array.from({ length: id === 40 ? 2000 : id % 3 }, (__, at) => ({ [`é"${at}`]: [] })),
        photo: id % 900 ? 1 : photo(id),
      })),
    ],
  ],
])('%s crosses unchanged', (_, value) => {
  const before = structuredClone(value);
  expect(cross(value)).toEqual(value);
  expect(value).toEqual(before);
});

test('bytes cross whole where one message takes several pieces', () => {
  const photos = [600_000, 600_000, 3_000_000, 9].map(photo);
  const arrived = cross(photos) as Uint8Array[];
  expect(arrived.map((bytes, at) => Buffer.compare(bytes, photos[at]!))).toEqual([0, 0, 0, 0]);
});

test('samples and buffers arrive as bytes, also from the middle of a larger one', () => {
  const samples = new Int16Array([9, 1, -1]).subarray(1);
  expect(cross([{ samples }, photo(3).buffer, Buffer.from('ab')])).toEqual([
    { samples: new Uint8Array([1, 0, 255, 255]) },
    photo(3),
    new Uint8Array([97, 98]),
  ]);
});

test('what JSON leaves out stays out of long records too, and a value that holds itself is refused', () => {
  const many = Object.fromEntries(
    Array.from({ length: 600 }, (_, at) => [`n${at}`, at % 2 ? at : undefined]),
  );
  const list = [undefined, ...Array<number>(600).fill(1)];
  expect(cross({ many, list, at: new Date(0) })).toEqual(
    JSON.parse(JSON.stringify({ many, list, at: new Date(0) })),
  );
  const ring: unknown[] = [];
  ring.push(ring, ring);
  expect(() => cross(ring)).toThrow();
  expect(cross('still works')).toBe('still works');
});
