// What becomes of each entry of a part: the export's list is read, a memory goes into a file and on its way up, and what was
// drawn over one is kept until the two meet.

import { statSync } from 'node:fs';
import { join } from 'node:path';
import { type StreamEntry, ZipError } from '../../imports/zip/snap-stream';
import { _srReadRows, IN_JSON_FOLDER } from '../export/index-parts';
import { _srMapOf, _srSpoolSig } from '../tools/live-state';
import type { Stamps } from '../export/match';
import { baseName, type MemoryName, snapName } from '../export/names';
import { _srItemOf, type SnapItem, type StreamPart } from '../tools/records';
import { StreamError } from '../tools/stream-error';
import { SR_JSON_MAX, SR_OV_MAX } from '../tools/tuning';
import type { Pass } from './pass-state';
import type { EntryRecord } from './resume-point';
import { _srSpool, type SpoolControl } from './spool';

class ListTooLarge extends Error {
  readonly code = 'JSON_TOO_LARGE';
}

export interface TakeOptions {
  part: StreamPart;
  /** An earlier read broke off within this entry, and nothing has yet shown that the two halves fit. */
  isStitched: boolean;
  spooling: SpoolControl;
}

/** Writes into the record what the entry was, so that it is known when nobody needs it any more. */
export async function takeEntry(
  pass: Pass,
  entry: StreamEntry,
  record: EntryRecord,
  options: TakeOptions,
): Promise<void> {
  if (entry.isDir || entry.unsafe || entry.appleDouble || entry.encrypted) return;
  if (IN_JSON_FOLDER.test(entry.name)) return takeList(pass, entry, record, options);
  const sn = snapName(baseName(entry.name));
  if (sn) await (sn.role === 'overlay' ? takeOverlay : takeMain)(pass, entry, record, options, sn);
}

async function takeList(
  { run, passing, flush, consumer }: Pass,
  entry: StreamEntry,
  record: EntryRecord,
  { part, isStitched }: TakeOptions,
): Promise<void> {
  record.is = { kind: 'json' };
  if (run.jsonFrom) return;
  const text = await unlessDamaged(entry, isStitched, () => bytesOf(entry, SR_JSON_MAX));
  if (text === 'too-large') throw new ListTooLarge('memories_history.json is too large');
  // Without a list that can be read every memory has the time of its file: better than never to arrive.
  const rows = text === 'damaged' ? null : _srReadRows(text.toString('utf8'));
  const jsonFrom = rows && `${part.label || 'part'}!${entry.name}`;
  passing._srWrite(run, { r: { rows: rows ?? [], jsonFrom } });
  flush.isSoon = true;
  consumer.wake();
}

async function takeOverlay(
  { overlays, consumer }: Pass,
  entry: StreamEntry,
  record: EntryRecord,
  { part, isStitched }: TakeOptions,
  { id: memory }: MemoryName,
): Promise<void> {
  if ((entry.uncompressedSize ?? 0) > SR_OV_MAX) return;
  const bytes = await unlessDamaged(entry, isStitched, () => bytesOf(entry, SR_OV_MAX));
  if (bytes === 'damaged' || bytes === 'too-large') return;
  record.is = { kind: 'ov', memory };
  overlays.takeOverlay(memory, { bytes, name: entry.name, pt: part.pt });
  consumer.wake();
}

async function takeMain(
  pass: Pass,
  entry: StreamEntry,
  record: EntryRecord,
  { part, isStitched, spooling }: TakeOptions,
  sn: MemoryName,
): Promise<void> {
  const { passing, run, buffer, items, queue, overlays, consumer } = pass;
  const { _srWrite } = passing;
  const { name, offset: off, uncompressedSize } = entry;
  const { pt } = part;
  const known = items.byKey.get(`${pt}:${name}`);
  const stamps: Stamps = {
    ...(entry.dosWallMs !== null && { dos: entry.dosWallMs }),
    ...(entry.utMs !== null && { ut: entry.utMs }),
  };
  const newItem = (size: number, more: Partial<SnapItem>): SnapItem => ({
    ..._srItemOf({ pt, name, size, sn, stamps }, null, run.items.length),
    off,
    // Until the list says more; the file itself may know the time.
    tsSrc: 'day',
    ...more,
  });
  const add = (item: SnapItem) => {
    _srWrite(run, { add: item });
    items.add(item);
    return item;
  };

  if (known) {
    record.is = { kind: 'main', item: known.i };
    if (known.off === undefined) _srWrite(run, { i: known.i, p: { off } });
    if (known.st !== 'queued' || items.spooled.has(known.i)) return;
  }
  const holdNew = (reason: string) => {
    const { i } = known ?? add(newItem(uncompressedSize ?? 0, {}));
    record.is = { kind: 'main', item: i };
    passing._srHold(run, i, reason);
  };
  if ((uncompressedSize ?? 0) + passing.tuning.SR_BUF_MARGIN > passing._srCapOf(buffer))
    return holdNew('too-big');

  const f = `${pass.tag}-${pass.nextFile()}.${sn.ext}`;
  const path = join(passing.spoolDir(run.runId), f);
  const spooled = await unlessDamaged(entry, isStitched, () =>
    _srSpool(passing, entry, path, buffer, spooling),
  );
  if (spooled === 'damaged') return holdNew('unreadable-entry');
  if (spooled.tooBig) return holdNew('too-big');

  const { size, crc } = spooled;
  const key = `${pt}:${name}`;
  const spool = { f, size, crc, key, off, end: entry.endOffset };
  if (known) _srWrite(run, { i: known.i, p: { size, crc, stamps, spool } });
  const item = known ?? add(newItem(size, { crc, spool }));
  _srMapOf(passing._srSpoolOk, run.runId, () => new Map()).set(f, _srSpoolSig(statSync(path), crc));
  record.is = { kind: 'main', item: item.i };
  items.spooled.set(item.i, path);
  queue.push({ kind: 'main', item, path, size });
  overlays.followMain(item);
  consumer.wake();
}

/** What the entry holds; nothing beyond `max` is kept. */
async function bytesOf(entry: StreamEntry, max: number): Promise<Buffer | 'too-large'> {
  const chunks: Buffer[] = [];
  let length = 0;
  for await (const chunk of entry.chunks()) {
    length += chunk.length;
    if (length <= max) chunks.push(chunk);
    else chunks.length = 0;
  }
  return length > max ? 'too-large' : Buffer.concat(chunks);
}

/** An entry that can't be unpacked is passed over, so that the part goes on behind it. */
async function unlessDamaged<T>(
  entry: StreamEntry,
  isStitched: boolean,
  read: () => Promise<T>,
): Promise<T | 'damaged'> {
  try {
    return await read();
  } catch (error) {
    if (!isDamage(error)) throw error;
    if (isStitched) throw new StreamError('STITCH_BAD', 'the resume stitch failed its check');
    if (entry.endOffset === null) await entry.skip();
    return 'damaged';
  }
}

function isDamage(error: unknown): boolean {
  const { code = '' } = error as NodeJS.ErrnoException;
  // The decompressor's own codes begin with the letter.
  if (!(error instanceof ZipError)) return code.startsWith('Z_');
  return ['CRC_MISMATCH', 'SIZE_MISMATCH', 'UNSUPPORTED_METHOD'].includes(code);
}
