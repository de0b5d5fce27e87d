import { createHash } from 'node:crypto';
import {
  closeSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { listEntries } from './directory';
import { extractEntry, linkInto, sha256File } from './entry-extract';
import { crc32 } from './format';
import type { ZipItem } from './testing/zip-writer';
import { zipBytes } from './testing/zip-writer';

let dir: string;
beforeEach(() => void (dir = mkdtempSync(join(tmpdir(), 'kh-entry-'))));
afterEach(() => rmSync(dir, { recursive: true, force: true }));

const long = Buffer.alloc(3_000_000, 'Anna took her first steps. ');

test('entries land whole, with what was counted on the way', async () => {
  const items: ZipItem[] = [
    { name: 'stored', data: long, method: 0 },
    // The lengths in the local header are other ones than in the directory.
    { name: 'packed', data: long, zip64: true },
    { name: 'short', data: 'Anna' },
    { name: 'empty', method: 0 },
  ];
  const zip = join(dir, 'part.zip');
  writeFileSync(zip, zipBytes(items));
  const fd = openSync(zip, 'r');
  const entries = listEntries(fd);
  const results = await Promise.all(entries.map((entry) => extractEntry(fd, entry, join(dir, entry.name))));
  closeSync(fd);

  for (const [index, { name, data = '' }] of items.entries()) {
    const bytes = Buffer.from(data);
    const sha256 = createHash('sha256').update(bytes).digest('hex');
    expect(readFileSync(join(dir, name as string)).equals(bytes)).toBe(true);
    expect(results[index]).toEqual({ bytes: bytes.length, crc: crc32(bytes), sha256 });
    expect(await sha256File(join(dir, name as string))).toBe(sha256);
  }
});

test('what fails a check leaves the destination as it was', async () => {
  const damaged = zipBytes([{ name: 'photo', data: 'x'.repeat(100) }]).fill(0xff, 35, 38);
  const cases: [ZipItem | Buffer, string][] = [
    [{ name: 'photo/' }, 'IS_DIR'],
    [{ name: 'photo', flags: 1 }, 'ENCRYPTED'],
    [{ name: 'photo', method: 12 }, 'UNSUPPORTED_METHOD'],
    [{ name: 'photo', data: 'Anna', claims: { offset: 3 } }, 'BAD_LOCAL'],
    [{ name: 'photo', data: 'Anna', claims: { size: 3 } }, 'SIZE_MISMATCH'],
    [{ name: 'photo', data: long, claims: { size: 2_000_000 } }, 'SIZE_MISMATCH'],
    [{ name: 'photo', data: 'Anna', claims: { size: 5 } }, 'SIZE_MISMATCH'],
    [{ name: 'photo', data: 'Anna', claims: { crc: 1 } }, 'CRC_MISMATCH'],
    [damaged, 'Z_DATA_ERROR'],
  ];
  const [zip, destination] = [join(dir, 'part.zip'), join(dir, 'photo')];
  writeFileSync(destination, 'from before');
  for (const [item, code] of cases) {
    writeFileSync(zip, Buffer.isBuffer(item) ? item : zipBytes([item]));
    const [entry] = listEntries(zip);
    await expect(extractEntry(zip, entry!, destination)).rejects.toMatchObject({ code });
    expect(readdirSync(dir).toSorted()).toEqual(['part.zip', 'photo']);
    expect(readFileSync(destination, 'utf8')).toBe('from before');
  }
});

test('a link is the same file in a folder made for it', () => {
  const [source, destination] = [join(dir, 'a'), join(dir, 'b/c/a')];
  writeFileSync(source, 'Anna');
  linkInto(source, destination);
  expect(statSync(destination).ino).toBe(statSync(source).ino);
  expect(() => linkInto(source, destination)).toThrow('EEXIST');
});
