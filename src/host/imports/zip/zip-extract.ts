// Unpacks a whole ZIP into a folder, in one pass and without holding a file in memory. Nothing is written outside the
// folder, and a half-written file never stays.

import { isUtf8 } from 'node:buffer';
import { closeSync, existsSync, mkdirSync, openSync, utimesSync } from 'node:fs';
import { dirname, format, join, parse } from 'node:path';
import { setImmediate as breathe } from 'node:timers/promises';
import { crc32 } from 'node:zlib';
import { safeSegment } from '../../core/win-names';
import { eachEntry } from './directory';
import { FLAG_UTF8, isReadableMethod } from './format';
import { fileBytes } from './file-bytes';
import type { StreamEntry } from './stream-reader';
import { readZipStream } from './stream-reader';
import { createEntryWriter } from './write-entry';
import { quietly } from '../../core/quietly';

export interface ExtractResult {
  files: number;
  dirs: number;
  bytes: number;
  /** What must not or can't be written. */
  skipped: { unsafe: number; appleDouble: number; encrypted: number; unsupported: number };
}

export interface ExtractOptions {
  /** Makes every name fit for Windows. */
  win?: boolean;
  /** The most bytes that may be written: a ZIP can hold more than it lists. */
  room?: number;
  /** Hears of each file that has been written. */
  onEntry?: (entry: { name: string; bytes: number }) => void;
}

/** The app answers nobody for this long at most. */
const BUSY_MS = 20;

/** Stops at the first error; the files written before stay. */
export async function extractZip(
  zip: string,
  destination: string,
  { win = process.platform === 'win32', room = Infinity, onEntry }: ExtractOptions = {},
): Promise<ExtractResult> {
  const result: ExtractResult = {
    files: 0,
    dirs: 0,
    bytes: 0,
    skipped: { unsafe: 0, appleDouble: 0, encrypted: 0, unsupported: 0 },
  };
  const writeEntry = createEntryWriter();
  const freePath = createPlaces();
  const makeFolder = createFolders();

  async function unpack(entry: StreamEntry): Promise<void> {
    const name = entryName(entry);
    const target = targetOf(destination, name, win);
    if (target === null) return;
    if (entry.isDir) {
      makeFolder(target);
      result.dirs++;
    } else if (entry.encrypted) result.skipped.encrypted++;
    else if (!isReadableMethod(entry.method)) result.skipped.unsupported++;
    else await write(entry, name, target);
  }

  async function write(entry: StreamEntry, name: string, target: string): Promise<void> {
    makeFolder(dirname(target));
    const path = freePath(target, name);
    await writeEntry(path, within(room - result.bytes, entry.chunks()));
    const { bytes } = entry.result!;
    setTimes(path, entry.dosWallMs);
    result.files++;
    result.bytes += bytes;
    quietly(() => onEntry?.({ name, bytes }));
  }

  /** Answers where the entries end that follow each other from `start` on. */
  async function unpackFrom(start: number): Promise<number> {
    const bytes = fileBytes(file, start);
    let last: StreamEntry | null = null;
    try {
      for await (const entry of readZipStream(bytes, { base: start })) {
        last = entry;
        if (entry.appleDouble) result.skipped.appleDouble++;
        else if (entry.unsafe) result.skipped.unsafe++;
        else await unpack(entry);
        // Thousands of small files may come out of one piece of the ZIP, with no wait in between.
        if (performance.now() - lastBreath < BUSY_MS) continue;
        await breathe();
        lastBreath = performance.now();
      }
    } finally {
      await bytes.return();
    }
    return last!.endOffset!;
  }

  makeFolder(destination);
  let lastBreath = performance.now();
  const file = openSync(zip, 'r');
  try {
    // Some programs add files behind the directory, which they then write anew at the end.
    for (let start: number | undefined = 0; start !== undefined;)
      start = nextListed(file, await unpackFrom(start));
  } finally {
    closeSync(file);
  }
  return result;
}

/** Throws what a full disk throws, before the disk is full. */
async function* within(room: number, chunks: AsyncIterable<Buffer>): AsyncGenerator<Buffer, void> {
  let left = room;
  for await (const chunk of chunks) {
    left -= chunk.length;
    if (left < 0) throw outOfRoom();
    yield chunk;
  }
}

export function outOfRoom(): Error {
  return Object.assign(new Error('There is no room for all that the ZIP holds.'), { code: 'ENOSPC' });
}

/** The first entry from `end` on that the directory lists. */
function nextListed(file: number, end: number): number | undefined {
  let next = Infinity;
  try {
    for (const { localHeaderOffset: offset } of eachEntry(file))
      if (offset >= end && offset < next) next = offset;
    return next === Infinity ? undefined : next;
  } catch {
    // A damaged directory adds nothing to the files that were found without it.
    return undefined;
  }
}

/** What a ZIP unpacks to, by its directory. */
export function unpackedBytes(zip: string): number {
  let sum = 0;
  for (const { isDir, uncompressedSize } of eachEntry(zip)) if (!isDir) sum += uncompressedSize;
  return sum;
}

/** The characters of IBM code page 437 for the bytes from 0x80: names without the UTF-8 flag may be written in it. */
export const CP437_HI =
  'ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜ¢£¥₧ƒáíóúñÑªº¿⌐¬½¼¡«»░▒▓│┤╡╢╖╕╣║╗╝╜╛┐└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀αßΓπΣσµτΦΘΩδ∞φε∩≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\u00a0';

export function entryName(entry: { name: string; nameRaw?: Buffer; flags: number }): string {
  // Many writers leave the flag out and write UTF-8 all the same.
  if (!entry.nameRaw || entry.flags & FLAG_UTF8 || isUtf8(entry.nameRaw)) return entry.name;
  return Array.from(entry.nameRaw, (byte) =>
    byte < 0x80 ? String.fromCharCode(byte) : CP437_HI[byte - 0x80],
  ).join('');
}

/** Where an entry is written; null when its name names nothing. */
export function targetOf(destination: string, name: string, win: boolean): string | null {
  const segments = name.split('/').filter((segment) => segment !== '' && segment !== '.');
  return segments.length ? join(destination, ...(win ? segments.map(safeSegment) : segments)) : null;
}

/**
 * Two entries may ask for one file: by letter case, where the disk doesn't tell it apart, or by characters that Windows
 * doesn't take. The later one gets a free name; only an entry of the very same name replaces the earlier.
 */
function createPlaces(): (target: string, name: string) => string {
  /** Which entry took which place, both by their checksums: an export may hold a hundred thousand names. */
  const owners = new Map<number, number>();
  const twins = new Map<number, number>();
  return function freePath(target, name) {
    const place = crc32(target.normalize('NFC').toLowerCase());
    const entry = crc32(name);
    if ((owners.get(place) ?? entry) !== entry && existsSync(target)) {
      const twin = (twins.get(place) ?? 0) + 1;
      twins.set(place, twin);
      return freePath(numbered(target, twin), name);
    }
    owners.set(place, entry);
    return target;
  };
}

/** The number goes before the extension of the photo, so that the record beside it still bears the photo's name. */
function numbered(path: string, number: number): string {
  const { dir, base } = parse(path);
  const [, stem, ending = ''] = /^(.+?)((?:\.[^.]*)?(?:\.supplemental-metadata)?\.json|\.[^.]*)?$/s.exec(
    base,
  )!;
  return format({ dir, base: `${stem}-${number}${ending}` });
}

function createFolders(): (folder: string) => void {
  const made = new Set<string>();
  return (folder) => {
    if (!made.has(folder)) mkdirSync(folder, { recursive: true });
    made.add(folder);
  };
}

/** The clock of whoever packed the file is taken for this computer's, as the unpacker of macOS does. */
export function setTimes(path: string, dosWallMs: number | null): void {
  if (dosWallMs === null) return;
  const wall = new Date(dosWallMs);
  const local = new Date(
    wall.getUTCFullYear(),
    wall.getUTCMonth(),
    wall.getUTCDate(),
    wall.getUTCHours(),
    wall.getUTCMinutes(),
    wall.getUTCSeconds(),
  );
  quietly(() => utimesSync(path, local, local));
}
