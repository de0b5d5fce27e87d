import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { closeSync, mkdirSync, openSync, rmSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { constants, crc32, deflateRawSync } from 'node:zlib';
import { jpegBytes } from '../archive/testing/media-files';
import { testImports } from './test-imports';
import { zipPieces, type Packed, type ZipItem } from './zip/testing/zip-writer';

/** `PHOTOS=20000` tries the export of a whole childhood. */
const PHOTOS = Number(process.env.PHOTOS ?? 1600);
const ROUNDS = PHOTOS > 5000 ? 1 : 3;
const PARTS = 4;

/** An export in four ZIPs, brought in here and by `unzip` and `cp` in turns, so that both meet the same machine. */
export default async function bench(): Promise<{ name: string; value: string }[]> {
  const computer = testImports({ now: Date.now });
  const source = join(computer.outside, 'Takeout');
  try {
    const size = writeExport(source);
    const times: Record<'ours' | 'theirs', number[]> = { ours: [], theirs: [] };
    const seen = { memory: 0, busy: 0 };
    for (let round = 0; round < ROUNDS; round++) {
      const { bringIn, remove } = testImports({
        now: Date.now,
        root: join(computer.outside, 'computer'),
        unpacking: { tempDir: computer.outside },
      });
      times.ours.push(await timed(() => watched(seen, () => bringIn(source))));
      remove();
      const theirs = await timed(() => byHand(source, join(computer.outside, 'by hand'))).catch(() => null);
      if (theirs !== null) times.theirs.push(theirs);
      rmSync(join(computer.outside, 'by hand'), { recursive: true, force: true });
    }
    const [ours, theirs] = [middle(times.ours), middle(times.theirs)];
    const speed = (ms: number) => `${(size / 1e3 / ms).toFixed(0)} MB/s`;
    const beside = theirs
      ? `${(ours / theirs).toFixed(2)} times as long as unzip and cp, ${speed(theirs)}`
      : 'no unzip here';
    return [
      {
        name: `importing ${PHOTOS} photos in ${PARTS} ZIPs, ${(size / 1e6).toFixed(0)} MB`,
        value: `${speed(ours)}, ${beside}`,
      },
      {
        name: '  memory on top, and the longest that the host was busy',
        value: `${(seen.memory / 1e6).toFixed(0)} MB, ${seen.busy.toFixed(0)} ms`,
      },
    ];
  } finally {
    computer.remove();
  }
}

/** Photos hardly get smaller: their bytes are random, packed once for many. What stands before makes each another photo. */
function writeExport(folder: string): number {
  mkdirSync(folder);
  const bodies = [40_000, 90_000, 130_000, 260_000, 600_000].map((length) => {
    const plain = randomBytes(length);
    for (let at = 0; at < length; at += 16) plain[at] = 0;
    return { plain, packed: deflateRawSync(plain) };
  });
  let size = 0;
  function photo(index: number): Packed {
    const { plain, packed } = bodies[index % bodies.length]!;
    const day = `20${10 + (index % 15)}:03:01 12:00:00`;
    const head = Buffer.concat([jpegBytes({ dto: day }), Buffer.from(String(index))]);
    const start = deflateRawSync(head, { finishFlush: constants.Z_SYNC_FLUSH });
    size += head.length + plain.length;
    return {
      bytes: Buffer.concat([start, packed]),
      size: head.length + plain.length,
      crc: crc32(plain, crc32(head)),
    };
  }
  function* items(part: number): Generator<ZipItem> {
    for (let index = part; index < PHOTOS; index += PARTS) {
      const name = `Takeout/Photos/Photos from ${2010 + (index % 15)}/IMG_${index}.jpg`;
      const record = {
        title: `IMG_${index}.jpg`,
        description: '',
        photoTakenTime: { timestamp: '1300000000' },
      };
      yield { name, time: '2020-05-01 09:05:30', packed: photo(index) };
      yield { name: `${name}.supplemental-metadata.json`, data: JSON.stringify(record) };
    }
  }
  for (let part = 0; part < PARTS; part++) {
    const file = openSync(join(folder, `takeout-00${part + 1}.zip`), 'w');
    for (const piece of zipPieces(items(part))) writeSync(file, piece);
    closeSync(file);
  }
  return size;
}

async function byHand(source: string, target: string): Promise<void> {
  const run = promisify(execFile);
  mkdirSync(join(target, 'out'), { recursive: true });
  for (let part = 1; part <= PARTS; part++)
    await run('unzip', [
      '-q',
      join(source, `takeout-00${part}.zip`),
      '-d',
      join(target, 'out', String(part)),
    ]);
  await run('cp', ['-r', join(target, 'out'), join(target, 'archive')]);
}

async function watched(seen: { memory: number; busy: number }, step: () => Promise<unknown>): Promise<void> {
  const before = process.memoryUsage.rss();
  let last = performance.now();
  const watch = setInterval(() => {
    seen.busy = Math.max(seen.busy, performance.now() - last - 10);
    last = performance.now();
    seen.memory = Math.max(seen.memory, process.memoryUsage.rss() - before);
  }, 10);
  await step();
  clearInterval(watch);
}

async function timed(step: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await step();
  return performance.now() - start;
}

function middle(list: number[]): number {
  return list.toSorted((a, b) => a - b)[list.length >> 1] ?? 0;
}
