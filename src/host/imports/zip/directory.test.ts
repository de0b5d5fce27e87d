import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { listEntries, validatePart } from './directory';
import { crc32 } from './format';
import { zipBytes } from './testing/zip-writer';

let dir: string;
beforeAll(() => void (dir = mkdtempSync(join(tmpdir(), 'kh-zip-'))));
afterAll(() => rmSync(dir, { recursive: true, force: true }));

function file(bytes: Buffer | string): string {
  const path = join(dir, 'part.zip');
  writeFileSync(path, bytes);
  return path;
}

const EXPIRED =
  '<?xml version="1.0" encoding="UTF-8"?>\n<Error><Code> ExpiredToken </Code><Message>Gone</Message></Error>';

test('a part is judged by its two ends', () => {
  const whole = zipBytes([{ name: 'a.txt', data: 'Anna' }]);
  // Inside the comment stands another end record, which doesn't reach the end of the file.
  const comment = Buffer.concat([whole.subarray(-22), Buffer.alloc(0xffff - 22, 'x')]);
  const commented = zipBytes([{ name: 'a.txt', data: 'Anna' }], { comment });
  const cases: [Buffer | string, object][] = [
    ['', { ok: false, reason: 'empty' }],
    [EXPIRED, { ok: false, reason: 'expired-link', code: 'ExpiredToken' }],
    [`\ufeff \n${EXPIRED}`, { ok: false, reason: 'expired-link', code: 'ExpiredToken' }],
    ['<ERROR >no code</ERROR>', { ok: false, reason: 'expired-link', code: null }],
    ['<errors/>', { ok: false, reason: 'not-zip' }],
    [zipBytes([]), { ok: false, reason: 'not-zip' }],
    [whole.subarray(0, -1), { ok: false, reason: 'truncated' }],
    [whole, { ok: true, eocdOffset: whole.length - 22 }],
    [commented, { ok: true, eocdOffset: commented.length - 22 - 0xffff }],
  ];
  for (const [bytes, verdict] of cases)
    expect(validatePart(file(bytes))).toEqual({ ...verdict, size: Buffer.byteLength(bytes) });
});

test('the directory tells all of its entries, large archives through ZIP64', () => {
  const items = [
    { name: 'a/ö.txt', data: 'Anna', method: 0, time: '2024-05-01 09:05:30', unixTime: 4_000_000_000 },
    // Only the offset is too long for its field.
    { name: 'far/', flags: 1, method: 12, claims: { offset: 5e9 } },
    { name: 'large', claims: { size: 6e9, packedSize: 5e9, crc: 7 } },
  ];
  const [first, far, large] = listEntries(file(zipBytes(items, { zip64: true })));
  expect(first).toEqual({
    name: 'a/ö.txt',
    method: 0,
    crc: crc32(Buffer.from('na'), crc32(Buffer.from('An'))),
    compressedSize: 4,
    uncompressedSize: 4,
    localHeaderOffset: 0,
    flags: 0,
    dosWallMs: Date.UTC(2024, 4, 1, 9, 5, 30),
    utMs: 4e12,
    isDir: false,
    encrypted: false,
    unsafe: false,
  });
  expect(far).toMatchObject({
    localHeaderOffset: 5e9,
    uncompressedSize: 0,
    dosWallMs: null,
    utMs: null,
    isDir: true,
    encrypted: true,
  });
  expect(large).toMatchObject({ uncompressedSize: 6e9, compressedSize: 5e9, crc: 7 });
});

test('names that could lead out of a folder are marked', () => {
  const unsafe = ['../a', 'a/../b', 'a\\..\\b', '/etc/x', 'C:x', 'a\0b'];
  const safe = ['a/b/', '...', 'a..b', './a', '\\a'];
  const entries = listEntries(file(zipBytes([...unsafe, ...safe].map((name) => ({ name })))));
  expect(entries.filter((entry) => entry.unsafe).map(({ name }) => name)).toEqual(unsafe);
});

test('a damaged directory is refused whole', () => {
  const items = [{ name: 'a' }, { name: 'b' }];
  const long = zipBytes(items, { zip64: true });
  const patched = (bytes: Buffer, fromEnd: number, value: number) => {
    const copy = Buffer.from(bytes);
    copy.writeUInt32LE(value, copy.length - fromEnd);
    return copy;
  };
  const cases: [Buffer, object][] = [
    [Buffer.alloc(500), { code: 'NOT_ZIP' }],
    [
      zipBytes(items, { count: 3 }),
      { code: 'CD_COUNT', message: 'central directory lists 2 entries, end record says 3' },
    ],
    [patched(zipBytes(items), 6, 1e6), { code: 'TRUNCATED' }],
    [patched(long, 22 + 12, 1), { code: 'BAD_ZIP64' }],
    [patched(long, 22 + 8, 0xffffffff), { code: 'ZIP_RANGE' }],
  ];
  for (const [bytes, error] of cases)
    expect(() => listEntries(file(bytes))).toThrow(expect.objectContaining(error));
});
