// Keeps the raw bytes of the part that is being read, as they come from the network, so that a memory of gigabytes goes on in
// its middle after the line broke. The file moves along with the reading and holds about one memory.

import { closeSync, fstatSync, mkdirSync, openSync, readSync } from 'node:fs';
import { join } from 'node:path';
import type { Engine } from '../tools/engine';
import { _srBufWake, type RunBuffer } from '../tools/live-state';
import { isStreamPart, type SnapRun, type StreamPart } from '../tools/records';
import { StreamError } from '../tools/stream-error';
import { _srTailInfo, type TailOnDisk } from '../tools/tails';
import { SR_LOW_FREE, SR_PK_LOCAL, SR_TAIL_READ } from '../tools/tuning';
import { _srGB } from '../tools/words';
import { namesIn } from '../tools/work-folders';
import { codeOf, writeWhole } from './files';
import { called } from './pass-state';

interface OpenTail {
  file: number;
  name: string;
  /** Where in the part its first byte stands. */
  from: number;
  length: number;
  grows: boolean;
  /** Written since the free room was last measured. */
  unchecked: number;
}

export type TailFiles = ReturnType<typeof tailFiles>;

export function tailFiles(
  engine: Engine,
  run: SnapRun,
  buffer: RunBuffer,
  tag: string,
  startOf: (part: StreamPart) => number,
) {
  const { tuning, _srWrite, _srLog, _srRemoveOwned, _srFreeBytes, _srCapOf, _srTailInCap } = engine;
  const folder = engine._srTailDir(run.runId);
  const open = new Map<number, OpenTail>();
  const leave = (bytes: number) => void (buffer.tail = Math.max(0, buffer.tail - bytes));

  /** Before any part is read: what is still good for a resume stays, and counts. */
  function keepTails(): void {
    buffer.tail = 0;
    const kept = new Set<string>();
    for (const part of run.parts.filter(isStreamPart)) {
      if (!part.tail) continue;
      const tail = part.st === 'done' ? null : _srTailInfo(engine, run, part);
      if (tail) {
        buffer.tail += tail.len;
        kept.add(part.tail.f);
      } else _srWrite(run, { pt: part.pt, pp: { tail: null } });
    }
    for (const name of namesIn(folder)) if (!kept.has(name)) _srRemoveOwned(join(folder, name));
  }

  /** The tail that leads on from an entry; null when only its header does. */
  function tailFor(part: StreamPart, start: number): TailOnDisk | null {
    if (!tuning.SR_TAIL_ON() || part.tailOff) return null;
    const tail = _srTailInfo(engine, run, part);
    const total = tail?.tot ?? part.total;
    // One that reaches the end of the part leaves nothing to ask for.
    const covers = tail && tail.from <= start && start < tail.end && !(total > 0 && total <= tail.end);
    return covers && isHeaderAt(tail.path, start - tail.from) ? tail : null;
  }

  /** From where the network would be asked for a part: behind its tail, if that leads on. */
  const reachOf = (part: StreamPart): number => {
    const start = startOf(part);
    return tailFor(part, start)?.end ?? start;
  };

  /** At the start of each read of a part: goes on with the tail that it continues, or begins a new one. */
  function tailOpen(part: StreamPart, from: number, total: number, continues: TailOnDisk | null): void {
    tailClose(part.pt);
    buffer.freeSeen = _srFreeBytes() ?? NaN;
    if (!tuning.SR_TAIL_ON() || part.tailOff) return;
    try {
      mkdirSync(folder, { recursive: true });
      if (continues) {
        const file = openSync(continues.path, 'a');
        open.set(part.pt, newTail(file, part.tail!.f, continues.from, continues.len));
        return;
      }
      dropTail(part);
      adopt(part, create(part, from), total > 0 ? total : null);
    } catch (error) {
      _srLog(`tail: ${codeOf(error)}`);
      tailClose(part.pt);
    }
  }

  function create({ pt }: StreamPart, from: number): OpenTail {
    const name = `p${pt}-${from}-${tag}.raw`;
    return newTail(openSync(join(folder, name), 'w'), name, from, 0);
  }

  function adopt({ pt }: StreamPart, tail: OpenTail, tot: number | null): void {
    _srWrite(run, { pt, pp: { tail: { f: tail.name, from: tail.from, tot } } });
    open.set(pt, tail);
  }

  /** Passes on what comes from the network, written down before anybody has seen it. */
  async function* tailTap(
    part: StreamPart,
    body: AsyncIterable<Uint8Array>,
  ): AsyncGenerator<Uint8Array, void> {
    for await (const chunk of body) {
      const tail = open.get(part.pt);
      if (tail?.grows) grow(part, tail, chunk);
      yield chunk;
    }
  }

  function grow(part: StreamPart, tail: OpenTail, chunk: Uint8Array): void {
    const stop = (why: string) => {
      tail.grows = false;
      _srLog(`${called(part)}: the resume tail stops growing at ${_srGB(tail.from + tail.length)} (${why})`);
    };
    const { bytes, over } = buffer;
    const held = bytes + over + buffer.tail + chunk.length + tuning.SR_BUF_MARGIN;
    if (_srTailInCap(buffer) && held > _srCapOf(buffer))
      return stop('under 5 GB free: it stays inside the cap');
    try {
      writeWhole(tail.file, chunk);
    } catch (error) {
      tail.grows = false;
      return _srLog(`tail write: ${codeOf(error)}`);
    }
    tail.length += chunk.length;
    buffer.tail += chunk.length;
    tail.unchecked += chunk.length;
    if (tail.unchecked < tuning.SR_DISK_CHECK) return;
    tail.unchecked = 0;
    const free = _srFreeBytes();
    buffer.freeSeen = free ?? NaN;
    if (free !== null && free < SR_LOW_FREE + tuning.SR_TAIL_HEADROOM) stop(`${_srGB(free)} free`);
  }

  /** Before each entry: leaves behind what no resume needs any more, once that is much. */
  function tailRoll(part: StreamPart): void {
    const old = open.get(part.pt);
    if (!old) return;
    const much = Math.min(tuning.SR_TAIL_ROLL, Math.floor(_srCapOf(buffer) / 8));
    const { resumeAt = 0 } = part;
    if (resumeAt - old.from <= much) return;
    const target = Math.min(startOf(part), resumeAt);
    if (target - old.from <= much || target > old.from + old.length) return;
    const path = join(folder, old.name);
    let tail: OpenTail | null = null;
    try {
      tail = create(part, target);
      for (const slice of slicesOf(path, target - old.from, old.length)) {
        writeWhole(tail.file, slice);
        tail.length += slice.length;
      }
      Object.assign(tail, { grows: old.grows, unchecked: old.unchecked });
      adopt(part, tail, part.tail?.tot ?? null);
      closeSync(old.file);
      _srRemoveOwned(path);
      leave(old.length - tail.length);
      _srLog(
        `${called(part)}: the resume tail rolled forward to ${_srGB(target)} (byte ${target}; ${_srGB(tail.length)} kept)`,
      );
    } catch (error) {
      _srLog(`tail roll: ${codeOf(error)}`);
      if (tail && open.get(part.pt) !== tail) {
        closeSync(tail.file);
        _srRemoveOwned(join(folder, tail.name));
      }
      dropTail(part);
    }
  }

  /** True when there was anything to give up. */
  function dropTail(part: StreamPart): boolean {
    const length = open.get(part.pt)?.length ?? _srTailInfo(engine, run, part)?.len ?? 0;
    tailClose(part.pt);
    if (!part.tail) return false;
    if (/^[\w.-]+$/.test(part.tail.f)) _srRemoveOwned(join(folder, part.tail.f));
    leave(length);
    _srWrite(run, { pt: part.pt, pp: { tail: null } });
    return length > 0;
  }

  function tailClose(pt: number): void {
    const tail = open.get(pt);
    open.delete(pt);
    if (tail) closeSync(tail.file);
  }

  /** When the memories themselves need the room: these parts go on from the headers of their entries. */
  function shedTails(): boolean {
    let isFreed = false;
    for (const part of run.parts.filter(isStreamPart)) {
      if (!part.tail) continue;
      isFreed = dropTail(part) || isFreed;
      _srWrite(run, { pt: part.pt, pp: { tailOff: true } });
      _srLog(
        `${called(part)}: the resume tail is shed to keep within the cap — this part resumes from entry headers`,
      );
    }
    if (isFreed) _srBufWake(buffer);
    return isFreed;
  }

  return { keepTails, tailFor, reachOf, tailOpen, tailTap, tailRoll, dropTail, tailClose, shedTails };
}

/** What a tail holds of a part from `start` on, and then the rest from the network. */
export async function* tailReplay(
  { path, from, len }: TailOnDisk,
  start: number,
  network: AsyncIterable<Uint8Array>,
): AsyncGenerator<Uint8Array, void> {
  yield* slicesOf(path, start - from, len);
  yield* network;
}

function newTail(file: number, name: string, from: number, length: number): OpenTail {
  return { file, name, from, length, grows: true, unchecked: 0 };
}

function* slicesOf(path: string, from: number, to: number): Generator<Buffer, void> {
  const file = openSync(path, 'r');
  try {
    for (let at = from; at < to;) {
      const slice = Buffer.allocUnsafe(Math.min(SR_TAIL_READ, to - at));
      const length = readSync(file, slice, 0, slice.length, at);
      if (length === 0) throw new StreamError('STITCH_BAD', 'the resume tail is short');
      at += length;
      yield slice.subarray(0, length);
    }
  } finally {
    closeSync(file);
  }
}

function isHeaderAt(path: string, at: number): boolean {
  try {
    const file = openSync(path, 'r');
    try {
      const start = Buffer.alloc(SR_PK_LOCAL.length);
      return fstatSync(file).size >= at + start.length && readSync(file, start, 0, start.length, at) > 0
        ? start.equals(SR_PK_LOCAL)
        : false;
    } finally {
      closeSync(file);
    }
  } catch {
    return false;
  }
}
