import { readdirSync } from 'node:fs';
import { afterEach, expect, test } from 'vitest';
import type { StreamPart } from '../tools/records';
import { anItem, aPart, aWindowRun, type TestEngine, testEngine } from '../testing';
import { passItems } from './pass-items';
import { resumePoint } from './resume-point';
import { tailFiles, tailReplay } from './tail-files';

let engine: TestEngine;
afterEach(() => engine.remove());

function scene(env: Record<string, string> = {}, free = 9e9) {
  let room = free;
  engine = testEngine({
    env: { KINHAVEN_SNAP_BUFFER_MAX: '8000', KINHAVEN_SNAP_DISK_CHECK_BYTES: '100', ...env },
    realFree: () => room,
  });
  const run = aWindowRun({ parts: [aPart(0, { total: 100_000 })], items: [anItem(0, { off: 3000 })] });
  engine._srBegin(run);
  const buffer = engine._srBufOf(run.runId);
  const items = passItems(run);
  const resume = resumePoint(engine, run, items);
  const tails = tailFiles(engine, run, buffer, 'tag', resume.startOf);
  const part = run.parts[0] as StreamPart;
  /** The part from a byte on: an entry begins at every thousandth. */
  const bytes = (from: number, to: number) =>
    Buffer.from(
      Array.from({ length: to - from }, (_, i) => [0x50, 0x4b, 3, 4][(from + i) % 1000] ?? (from + i) % 251),
    );
  return {
    ...tails,
    run,
    part,
    items,
    resume,
    buffer,
    bytes,
    setFree: (now: number) => void (room = now),
    files: () => readdirSync(engine._srTailDir(run.runId)),
    read: async (from: number, to: number) => {
      const network = (async function* () {
        for (let at = from; at < to; at += 500) yield bytes(at, Math.min(to, at + 500));
      })();
      for await (const _ of tails.tailTap(part, network));
    },
  };
}

test('a part goes on behind the bytes that were kept, and they move along with it', async () => {
  const { part, read, tailOpen, tailRoll, tailFor, tailClose, reachOf, bytes, files, buffer, resume } =
    scene();
  tailOpen(part, 0, part.total, null);
  await read(0, 5200);
  // The one memory that is still to be read begins there.
  expect([resume.startOf(part), reachOf(part)]).toEqual([0, 5200]);
  part.resumeAt = 3000;
  tailRoll(part);
  expect([files(), buffer.tail, part.tail]).toEqual([
    ['p0-3000-tag.raw'],
    2200,
    { f: 'p0-3000-tag.raw', from: 3000, tot: 100_000 },
  ]);
  tailClose(0);
  const tail = tailFor(part, 3000)!;
  const whole: Uint8Array[] = [];
  const rest = (async function* () {
    yield bytes(5200, 6000);
  })();
  for await (const chunk of tailReplay(tail, 3000, rest)) whole.push(chunk);
  expect(Buffer.concat(whole).equals(bytes(3000, 6000))).toBe(true);
  // Not the header of an entry, before its beginning, and behind its end.
  expect([3500, 2000, 5200].map((start) => tailFor(part, start))).toEqual([null, null, null]);
  part.tail!.tot = 5200;
  expect(tailFor(part, 3000)).toBeNull();
});

test('where room is short they stop growing, and make way for the memories', async () => {
  const { part, read, tailOpen, buffer, reachOf, setFree, shedTails, files } = scene({}, 4e9);
  buffer.bytes = 5000;
  tailOpen(part, 0, part.total, null);
  await read(0, 4000);
  expect([buffer.tail, reachOf(part)]).toEqual([2000, 2000]);
  expect([shedTails(), shedTails(), part.tailOff, files(), buffer.tail]).toEqual([true, false, true, [], 0]);
  expect(reachOf(part)).toBe(0);

  part.tailOff = false;
  setFree(9e9);
  tailOpen(part, 0, part.total, null);
  setFree(1.6e9);
  await read(0, 4000);
  expect(buffer.tail).toBe(500);
});

test('a new pass keeps the tails of parts that aren’t done', async () => {
  const { part, run, read, tailOpen, tailClose, keepTails, buffer, files } = scene();
  tailOpen(part, 0, 0, null);
  await read(0, 700);
  tailClose(0);
  keepTails();
  expect([files(), buffer.tail]).toEqual([['p0-0-tag.raw'], 700]);
  engine._srWrite(run, { pt: 0, pp: { st: 'done' } });
  keepTails();
  expect([files(), buffer.tail, part.tail]).toEqual([[], 0, null]);
});

test('the resume point passes what is in good hands, and never goes back', () => {
  const { run, part, resume, items } = scene();
  const read = (off: number, is: ReturnType<typeof resume.begin>['is']) => {
    const entry = resume.begin(0, off);
    Object.assign(entry, { is, end: off + 1000 });
  };
  read(0, { kind: 'skip' });
  read(1000, { kind: 'json' });
  read(2000, { kind: 'ov', memory: 'of another' });
  read(3000, { kind: 'main', item: 0 });
  const point = () => {
    resume.persistAll();
    return part.resumeAt;
  };
  expect(point()).toBe(1000);
  engine._srWrite(run, { r: { rows: [] }, ovm: { 'of another': 0 } });
  expect(point()).toBe(3000);
  // This pass has it in a file; the journal doesn't say so yet.
  items.spooled.set(0, 'a file');
  expect([point(), resume.startOf(part)]).toEqual([3000, 4000]);
  engine._srWrite(run, { i: 0, p: { st: 'media' } });
  expect(point()).toBe(4000);
  read(0, { kind: 'skip' });
  expect([point(), resume.startOf(part)]).toEqual([4000, 4000]);
  engine._srWrite(run, { add: anItem(1) });
  expect(resume.startOf(part)).toBe(0);
});
