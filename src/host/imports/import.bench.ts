import { execFile, fork } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { closeSync, mkdirSync, mkdtempSync, openSync, rmSync, writeSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { constants, crc32, deflateRawSync } from 'node:zlib';
import { jpegBytes } from '../archive/testing/media-files';
import { testImports } from './test-imports';
import { zipPieces, type Packed, type ZipItem } from './zip/testing/zip-writer';

/** `PHOTOS=20000` tries the export of a whole childhood. */
const PHOTOS = Number(process.env.PHOTOS ?? 4000);
const ROUNDS = PHOTOS > 5000 ? 1 : 3;
const PARTS = 4;

/** What one import took of the process that ran it, in bytes and ms. */
interface Seen {
  start: number;
  quarter: number;
  end: number;
  top: number;
  busy: number;
  ms: number;
}

/** An export in four ZIPs, brought in here and by `unzip` and `cp` in turns, so that both meet the same machine. */
export default async function bench(): Promise<{ name: string; value: string }[]> {
  const folder = mkdtempSync(join(tmpdir(), 'kh-import-bench-'));
  const [source, copy] = [join(folder, 'Takeout'), join(folder, 'by hand')];
  try {
    const size = writeExport(source);
    const ours: Seen[] = [];
    const theirs: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      ours.push(await inOwnProcess(source, join(folder, 'computer')));
      const ms = await timed(() => byHand(source, copy)).catch(() => null);
      if (ms !== null) theirs.push(ms);
      rmSync(copy, { recursive: true, force: true });
    }
    const seen = ours.toSorted((one, other) => one.ms - other.ms)[ours.length >> 1]!;
    const hand = theirs.toSorted((one, other) => one - other)[theirs.length >> 1];
    const speed = (ms: number) => `${(size / 1e3 / ms).toFixed(0)} MB/s`;
    const beside = hand
      ? `${(seen.ms / hand).toFixed(2)} times as long as unzip and cp, ${speed(hand)}`
      : 'no unzip here';
    const [start, quarter, end, top] = [seen.start, seen.quarter, seen.end, seen.top].map(
      (bytes) => `${(bytes / 1e6).toFixed(0)} MB`,
    );
    return [
      {
        name: `importing ${PHOTOS} photos in ${PARTS} ZIPs, ${(size / 1e6).toFixed(0)} MB`,
        value: `${speed(seen.ms)}, ${beside}`,
      },
      {
        name: '  the host’s memory at the start, at a quarter, at the end',
        value: `${start}, ${quarter}, ${end}; ${top} on top`,
      },
      { name: '  the longest that the host was busy', value: `${seen.busy.toFixed(0)} ms` },
    ];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Whoever wrote the export has filled its memory with it. */
async function inOwnProcess(source: string, root: string): Promise<Seen> {
  const host = fork(fileURLToPath(import.meta.url), [source, root]);
  const [seen] = (await Promise.race([once(host, 'message'), once(host, 'exit')])) as [Seen | number];
  if (typeof seen === 'number') throw new Error('The import failed.');
  await once(host, 'exit');
  return seen;
}

async function bringInWatched(source: string, root: string): Promise<Seen> {
  const seen: Seen = { start: 0, quarter: 0, end: 0, top: 0, busy: 0, ms: 0 };
  const memory = () => process.memoryUsage.rss();
  const { bringIn, remove } = testImports({
    now: Date.now,
    root,
    unpacking: { tempDir: dirname(source) },
    onProgress(progress) {
      if (progress.phase === 'copy' && progress.done * 4 >= progress.total) seen.quarter ||= memory();
    },
  });
  seen.start = memory();
  let last = performance.now();
  const watch = setInterval(() => {
    seen.busy = Math.max(seen.busy, performance.now() - last - 10);
    last = performance.now();
    seen.top = Math.max(seen.top, memory());
  }, 10);
  seen.ms = await timed(async () => {
    const answer = await bringIn(source);
    if (!answer.ok) throw new Error(answer.error);
  });
  seen.end = memory();
  clearInterval(watch);
  remove();
  return seen;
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

async function timed(step: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await step();
  return performance.now() - start;
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const [, , source, root] = process.argv;
  const seen = await bringInWatched(source!, root!);
  process.send!(seen, () => process.exit(0));
}
