import { randomBytes } from 'node:crypto';
import { expect, test } from 'vitest';
import { _encMediaChunk, _mediaChunkBody, createMediaFormat } from '../relay/media/chunk-format';
import { _decBlob, _decMediaChunk, _encBlob, _mediaChunkFmt } from './envelope';

const key = Buffer.alloc(32, 7);

test('opens what a phone sealed, and only under the right key', () => {
  // Written down from another program, so that a change of the form can't go unnoticed.
  const sealed = {
    iv: 'AQEBAQEBAQEBAQEB',
    tag: 'uDCXaeK6/fSWs4eT2Y4mHQ==',
    data: 'DcP90ujLzjTzmB+XB1IeS8mTetToCLevekw=',
  };
  const chunk = Buffer.from(
    '4b484d310101010101010101010101011589fcd9fbc18c5d3333a43f697bdc5a7702d15a8e',
    'hex',
  );
  expect(_decMediaChunk(chunk, key, 3).toString()).toBe('chunk');
  for (const head of [{}, { k: '' }, { k: 3 }, { v: 2, k: 'fam' }])
    expect(_decBlob({ ...head, ...sealed }, key)).toBe('{"text":"Löwenzahn 🌼"}');

  expect(() => _decBlob({ ...sealed, k: 'x' }, key)).toThrow('blob key "x" is not available on this device');
  expect(() => _decBlob(sealed, randomBytes(32))).toThrow();
  // A short tag would let the relay guess one.
  expect(() => _decBlob({ ...sealed, tag: 'uDCXaQ==' }, key)).toThrow();
  for (const field of ['iv', 'tag', 'data'] as const) {
    const changed = Buffer.from(sealed[field], 'base64');
    changed[0]! ^= 1;
    expect(() => _decBlob({ ...sealed, [field]: changed.toString('base64') }, key)).toThrow();
  }
});

test('seals with a fresh IV, in the fixed order of fields', () => {
  const [one, two] = [_encBlob('same', key), _encBlob('same', key, 'other')];
  expect(Object.keys(one)).toEqual(['v', 'k', 'iv', 'tag', 'data']);
  expect([one.v, one.k, two.k]).toEqual([1, 'fam', 'other']);
  expect(one.iv === two.iv || one.data === two.data).toBe(false);
  expect([_decBlob(one, key), _decBlob(two, key, 'other')]).toEqual(['same', 'same']);
});

test('media chunks of both forms come back; a moved or unknown one is refused', () => {
  for (const size of [0, 1, 300_000]) {
    const raw = randomBytes(size);
    const compact = _mediaChunkBody(raw, key, 3, 'm1');
    expect([compact.length, _mediaChunkFmt(compact)]).toEqual([size + 32, 'm1']);
    expect(_decMediaChunk(compact, key, 3).equals(raw)).toBe(true);
    expect(() => _decMediaChunk(compact, key, 4)).toThrow();
    const older = _mediaChunkBody(raw, key, 3, '');
    expect([older[0], _mediaChunkFmt(older)]).toEqual([0x7b, 'json']);
    expect(_decMediaChunk(new Uint8Array(older).buffer, key, 9).equals(raw)).toBe(true);
  }
  expect(_decMediaChunk(_encMediaChunk(Buffer.from('a'), key, 2 ** 32), key, 0).toString()).toBe('a');
  for (const body of ['', 'KHM1 too short for a chunk 31 by', 'JPEG'])
    expect(() => _decMediaChunk(Buffer.from(body).subarray(0, 31), key, 5)).toThrow(
      'media chunk 5: unknown format',
    );
});

test('the relay turns the compact form on and off', () => {
  const format = createMediaFormat();
  const seen = [format._mediaFmtWrite()];
  for (const mediaFmt of ['m1', undefined, 'm1', 'm2']) {
    format.configure({ mediaFmt });
    seen.push(format._mediaFmtWrite());
  }
  expect(seen).toEqual(['', 'm1', '', 'm1', '']);
});
