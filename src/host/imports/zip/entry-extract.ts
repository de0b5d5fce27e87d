// Takes single entries out of a ZIP that is read in place. What lands has been checked and hashed on its way.

import type { Hash } from 'node:crypto';
import { createHash } from 'node:crypto';
import { closeSync, linkSync, mkdirSync, openSync, renameSync } from 'node:fs';
import { dirname } from 'node:path';
import { ByteSource } from './byte-source';
import type { DirectoryEntry, ZipFile } from './directory';
import { readAt } from './directory';
import { assertReadable, DEFLATED, EntryCheck, LOCAL_BYTES, SIG_LOCAL, ZipError } from './format';
import { inflate } from './inflate';
import { fileBytes } from './file-bytes';
import { createEntryWriter, discard } from './write-entry';

export interface Extracted {
  bytes: number;
  crc: number;
  /** In lower-case hex. */
  sha256: string;
}

export { hashFile as sha256File } from '../../core/copying';

/** On any failure the destination stays as it was. Its folder must be there. */
export async function extractEntry(
  zip: ZipFile,
  entry: DirectoryEntry,
  destination: string,
): Promise<Extracted> {
  if (entry.isDir) throw new ZipError('IS_DIR', 'a directory has no bytes');
  assertReadable(entry);
  const fd = typeof zip === 'number' ? zip : openSync(zip, 'r');
  try {
    return await extractFrom(fd, entry, destination);
  } finally {
    if (typeof zip !== 'number') closeSync(fd);
  }
}

/** A second name for a file on the same volume, without copying it. */
export function linkInto(source: string, destination: string): void {
  mkdirSync(dirname(destination), { recursive: true });
  linkSync(source, destination);
}

async function extractFrom(fd: number, entry: DirectoryEntry, destination: string): Promise<Extracted> {
  const { method, compressedSize, uncompressedSize, crc } = entry;
  const packed = fileBytes(fd, dataOffset(fd, entry), compressedSize);
  const source = new ByteSource(packed);
  const data = method === DEFLATED ? inflate(source, compressedSize, uncompressedSize) : packed;
  const check = new EntryCheck(entry.name, uncompressedSize);
  const hash = createHash('sha256');
  const working = `${destination}.part`;
  try {
    await createEntryWriter()(working, checked(data, check, hash));
  } finally {
    await packed.return();
  }
  try {
    check.finish(uncompressedSize, crc);
    renameSync(working, destination);
  } catch (error) {
    discard(working);
    throw error;
  }
  return { bytes: check.bytes, crc: check.crc, sha256: hash.digest('hex') };
}

/** The lengths of the local header count: its extra fields may differ from those in the directory. */
function dataOffset(fd: number, { name, localHeaderOffset }: DirectoryEntry): number {
  const header = readAt(fd, localHeaderOffset, LOCAL_BYTES);
  if (header.length < LOCAL_BYTES || header.readUInt32LE(0) !== SIG_LOCAL)
    throw new ZipError('BAD_LOCAL', `no local header for ${name}`);
  return localHeaderOffset + LOCAL_BYTES + header.readUInt16LE(26) + header.readUInt16LE(28);
}

async function* checked(
  chunks: AsyncIterable<Buffer>,
  check: EntryCheck,
  hash: Hash,
): AsyncGenerator<Buffer, void> {
  for await (const chunk of chunks) {
    check.pass(chunk);
    hash.update(chunk);
    yield chunk;
  }
}
