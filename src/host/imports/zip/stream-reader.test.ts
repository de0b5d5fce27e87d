/*
 * Checks the streaming reader against archives built in memory, both sound ones and ones damaged
 * at a chosen spot. inPieces cuts an archive at fixed distances, readZipStream takes the pieces,
 * and textOf drains one entry into a string. The reader moves through the stream in one direction,
 * so what a test does with an entry (read, skip, break off or nothing) decides whether the next
 * can be reached.
 */
import { expect, test } from 'vitest';
import type { StreamEntry } from './stream-reader';
import { readZipStream } from './stream-reader';
import type { ZipItem } from './testing/zip-writer';
import { zipBytes } from './testing/zip-writer';

async function* inPieces(bytes: Buffer, size = 100_000): AsyncGenerator<Uint8Array> {
  for (let at = 0; at < bytes.length; at += size) yield new Uint8Array(bytes.subarray(at, at + size));
}

async function textOf(entry: StreamEntry): Promise<string> {
  const chunks: Buffer[] = [];
  for await (const chunk of entry.chunks()) chunks.push(Buffer.from(chunk));
  return Buffer.concat(chunks).toString('latin1');
}

/**
 * Lines repeat only after 10,007 others, about 109,000 bytes, which is beyond deflate's 32 KB
 * window, so the packed form stays large. The text has about 1.3 MB, more than inflate unpacks in
 * one go.
 */
const long = Array.from({ length: 120_000 }, (_, line) => `${(line * 7919) % 10_007} steps\n`).join('');
/** What a descriptor begins with, and a whole one that belongs to other bytes. */
const decoy = `PK\x07\x08 and PK\x07\x08\x01\x02\x03\x04\x05\0\0\0\x05\0\0\0 `;

test('every way to write an entry is read, however the bytes arrive', async () => {
  const forms: Omit<ZipItem, 'name'>[] = [
    {},
    { method: 0 },
    { zip64: true },
    { descriptor: 'short' },
    { descriptor: 'bare' },
    // The long form is told by the header behind it, or by the field in the header before it.
    { descriptor: 'long' },
    { descriptor: 'long', zip64: true },
    { descriptor: 'short', method: 0 },
    { descriptor: 'long', method: 0, zip64: true },
  ];
  // The whole descriptor in the decoy stands 9 bytes into the data but claims 5, so a scan of
  // stored bytes must pass over it. One-byte pieces split every signature and field.
  for (const [text, pieceSizes] of [
    [`${decoy}Anna`, [1, 13, 1e6]],
    [decoy + long, [65_537, 1e7]],
    ['', [1]],
  ] as const) {
    const items = forms.map((form, index) => ({
      ...form,
      name: `${index}.txt`,
      data: Buffer.from(text, 'latin1'),
    }));
    const bytes = Buffer.concat([Buffer.from('PK\x07\x08'), zipBytes(items)]);
    for (const size of pieceSizes) {
      // The four-byte mark in front is consumed before the first header: 1000 + 4.
      let next = 1004;
      const names: string[] = [];
      for await (const entry of readZipStream(inPieces(bytes, size), { base: 1000 })) {
        expect(entry.offset).toBe(next);
        // Compared as a boolean, so that a failure doesn't print a diff of megabytes.
        expect((await textOf(entry)) === text).toBe(true);
        expect(entry.result?.bytes).toBe(text.length);
        next = entry.endOffset!;
        names.push(entry.name);
      }
      // Without this a reader that yields too few entries would pass.
      expect(names).toEqual(items.map(({ name }) => name));
    }
  }
});

test('the header tells of an entry what the directory would', async () => {
  // The header counts in steps of two seconds, so only an even number such as 30 comes back
  // unchanged.
  const item = { name: 'a/._ö', data: 'Anna', method: 0, time: '2024-05-01 09:05:30', unixTime: 1e9 };
  for await (const entry of readZipStream(inPieces(zipBytes([item]))))
    expect(entry).toEqual({
      name: 'a/._ö',
      nameRaw: Buffer.from('a/._ö'),
      method: 0,
      flags: 0,
      zip64: false,
      dataDescriptor: false,
      sizeKnown: true,
      offset: 0,
      endOffset: null,
      crc: expect.any(Number),
      compressedSize: 4,
      uncompressedSize: 4,
      dosWallMs: Date.UTC(2024, 4, 1, 9, 5, 30),
      utMs: 1e12,
      isDir: false,
      encrypted: false,
      unsafe: false,
      appleDouble: true,
      result: null,
      skip: expect.any(Function),
      chunks: expect.any(Function),
    });
});

test('a stream that breaks off gives the entries before the cut, and other data is named', async () => {
  const whole = zipBytes([
    { name: '1', data: 'one' },
    { name: '2', data: 'two' },
    { name: '3', data: long },
  ]);
  const read: string[] = [];
  const reading = async (bytes: Buffer) => {
    for await (const entry of readZipStream(inPieces(bytes))) read.push(await textOf(entry));
  };
  await expect(reading(whole.subarray(0, 200_000))).rejects.toMatchObject({ code: 'TRUNCATED' });
  expect(read).toEqual(['one', 'two']);
  const tooFar = zipBytes([{ name: '1', data: 'one', claims: { packedSize: 1e5 } }]);
  await expect(reading(tooFar)).rejects.toMatchObject({ code: 'TRUNCATED' });

  const overlong = zipBytes([{ name: '1', unixTime: 1 }]);
  // Behind the 30 fixed bytes, the name and the field's id stands its length. Raised from 5 to 6,
  // it ends at 1 + 4 + 6 = 11, past the 10 bytes of name and extra fields.
  overlong[30 + 1 + 2] = 6;
  await expect(reading(overlong)).rejects.toThrow(RangeError);

  const expired = '<Error><Code>ExpiredToken</Code></Error>';
  // An archive without entries starts with its end record, which counts as an end only after a
  // first entry.
  for (const [bytes, sniff] of [
    [Buffer.alloc(0), { kind: 'other' }],
    [zipBytes([]), { kind: 'other' }],
    [Buffer.from(expired), { kind: 'xml-error', code: 'ExpiredToken' }],
  ] as const)
    await expect(reading(bytes)).rejects.toMatchObject({ code: 'NOT_ZIP', sniff });
});

test('an entry is read, skipped or left alone, and damage to one needn’t end the reading', async () => {
  const items: ZipItem[] = [
    { name: 'left alone', data: long, descriptor: 'short' },
    { name: 'stored, left alone', data: decoy + long, method: 0, descriptor: 'short' },
    { name: 'locked', data: 'Anna', flags: 1 },
    { name: 'other method', data: 'Anna', method: 12 },
    { name: 'wrong sum', data: 'Anna', claims: { crc: 1 } },
    { name: 'wrong size', data: 'Anna', claims: { size: 5 } },
    { name: 'too long', data: long, claims: { size: 1_100_000 } },
    { name: 'skipped', data: 'Anna' },
    { name: 'last', data: 'Anna' },
  ];
  const seen: Record<string, unknown> = {};
  for await (const entry of readZipStream(inPieces(zipBytes(items)))) {
    // Untouched, both are skipped when the loop asks for the next entry. Their sizes are unknown,
    // so the reader has to unpack or scan to find the end.
    if (entry.name.endsWith('left alone')) continue;
    if (entry.name === 'skipped') await entry.skip();
    seen[entry.name] = await textOf(entry).catch((error: { code: string }) => error.code);
    // The size cap trips in mid-stream, which leaves the entry broken; without this skip the next
    // step would throw ABANDONED. Wrong sums and sizes show only once the entry is passed, so they
    // need none.
    if (entry.name === 'too long') await entry.skip();
  }
  expect(seen).toEqual({
    locked: 'ENCRYPTED',
    'other method': 'UNSUPPORTED_METHOD',
    'wrong sum': 'CRC_MISMATCH',
    'wrong size': 'SIZE_MISMATCH',
    'too long': 'SIZE_MISMATCH',
    skipped: 'ENTRY_STATE',
    last: 'Anna',
  });
});

test('reading ends at an entry that was left half-read or has no end to be found', async () => {
  const reading = async (item: ZipItem) => {
    for await (const entry of readZipStream(inPieces(zipBytes([item, { name: 'next' }]))))
      if (!entry.encrypted) for await (const _ of entry.chunks()) break;
  };
  await expect(reading({ name: 'half', data: long })).rejects.toMatchObject({ code: 'ABANDONED' });
  // With a descriptor the header gives no size, and encrypted data can't be unpacked to find its
  // end.
  const locked: ZipItem = { name: 'locked', data: 'Anna', flags: 1, descriptor: 'short' };
  await expect(reading(locked)).rejects.toMatchObject({ code: 'UNSKIPPABLE' });
});

test('the stream stays open and keeps the directory for the caller', async () => {
  const bytes = zipBytes([{ name: '1', data: 'one' }]);
  const stream = inPieces(bytes, 10);
  let end = 0;
  for await (const entry of readZipStream(stream)) {
    await entry.skip();
    end = entry.endOffset!;
  }
  let rest = 0;
  for await (const piece of stream) rest += piece.length;
  // The directory and end record take 69 bytes. The 20 allow for pieces the reader had already
  // taken; a closed stream would give 0.
  expect(rest).toBeGreaterThan(bytes.length - end - 20);
});
