import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { closeSync, mkdtempSync, openSync, rmSync, writeSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { ZipItem } from './testing/zip-writer';
import { pack, zipPieces } from './testing/zip-writer';
import { extractZip } from './zip-extract';

const ROUNDS = 5;

/** An export of small and large photos, unpacked here and by `unzip` in turns, so that both meet the same machine. */
export default async function bench(): Promise<{ name: string; value: string }[]> {
  const dir = mkdtempSync(join(tmpdir(), 'kh-unzip-bench-'));
  const [zip, target] = [join(dir, 'export.zip'), join(dir, 'out')];
  try {
    const rows = [];
    for (const [kind, method] of [
      ['packed', 8],
      ['stored', 0],
    ] as const) {
      const { files, size } = writeExport(zip, method);
      const times: Record<'ours' | 'theirs', number[]> = { ours: [], theirs: [] };
      let memory = 0;
      for (let round = 0; round < ROUNDS; round++) {
        times.ours.push(await timed(async () => void (memory = Math.max(memory, await unpack(zip, target)))));
        rmSync(target, { recursive: true });
        const theirs = await timed(() => promisify(execFile)('unzip', ['-q', zip, '-d', target])).catch(
          () => null,
        );
        if (theirs !== null) times.theirs.push(theirs);
        rmSync(target, { recursive: true, force: true });
      }
      const speed = (list: number[]) => `${(size / 1e6 / (middle(list) / 1000)).toFixed(0)} MB/s`;
      const beside = times.theirs.length ? `unzip ${speed(times.theirs)}` : 'no unzip here';
      rows.push({
        name: `unpacking ${files} ${kind} photos, ${(size / 1e6).toFixed(0)} MB`,
        value: `${speed(times.ours)} (${beside}), ${(memory / 1e6).toFixed(0)} MB of memory`,
      });
    }
    return rows;
  } finally {
    rmSync(dir, { recursive: true, force: true });
  }
}

/** Photos hardly get smaller: most of their bytes are random, and a few of them are packed for all. */
function writeExport(path: string, method: number): { files: number; size: number } {
  const photo = (size: number) => {
    const bytes = randomBytes(size);
    for (let at = 0; at < size; at += 16) bytes[at] = 0;
    return pack(bytes, method);
  };
  const small = [40_000, 90_000, 130_000, 260_000].map(photo);
  const large = [2_500_000, 4_000_000, 5_500_000].map(photo);
  const items = Array.from({ length: 1200 }, (_, index): ZipItem & { packed: { size: number } } => ({
    name: `Photos from ${2000 + (index % 24)}/IMG_${index}.jpg`,
    method,
    time: '2020-05-01 09:05:30',
    packed: index % 40 === 0 ? large[index % 3]! : small[index % 4]!,
  }));
  const file = openSync(path, 'w');
  for (const piece of zipPieces(items)) writeSync(file, piece);
  closeSync(file);
  return { files: items.length, size: items.reduce((sum, { packed }) => sum + packed.size, 0) };
}

/** Answers how much memory the process took beyond what it had. */
async function unpack(zip: string, target: string): Promise<number> {
  const before = process.memoryUsage.rss();
  let peak = before;
  const watch = setInterval(() => (peak = Math.max(peak, process.memoryUsage.rss())), 20);
  await extractZip(zip, target);
  clearInterval(watch);
  return peak - before;
}

async function timed(step: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await step();
  return performance.now() - start;
}

function middle(list: number[]): number {
  return list.toSorted((a, b) => a - b)[list.length >> 1]!;
}
