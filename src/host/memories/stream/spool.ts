// Writes one memory of a part into a file while it arrives. When there is no room, nothing more is taken from the network
// until another memory has gone up.

import { closeSync, ftruncateSync, openSync } from 'node:fs';
import type { StreamEntry } from '../../imports/zip/snap-stream';
import type { Engine } from '../tools/engine';
import { _srBufWake, type RunBuffer } from '../tools/live-state';
import { _srAbortErr } from '../tools/stream-error';
import { SR_LOW_FREE } from '../tools/tuning';
import { writeWhole } from './files';

export interface SpoolControl {
  /** The pass ends, or somebody wants the run to pause. */
  readonly stopped: () => boolean;
  /** Memories are still to go up, so that room may come. */
  readonly others: () => boolean;
  /** Keeps the download alive. */
  readonly trickle: () => boolean;
  /** Gives up the raw bytes of parts. True when that made room. */
  readonly shedTails: () => boolean;
  /** What takes the room will not go up in this pass: it ends. */
  readonly blocked: () => void;
}

export type Spooled = { size: number; crc: number; tooBig?: undefined } | { tooBig: true };

/** The disk is about to be full. */
class LowDisk extends Error {
  readonly code = 'ENOSPC';
  constructor(readonly lowFree: number) {
    super('low disk space');
  }
}

type Spooling = Pick<Engine, 'tuning' | '_srCapOf' | '_srTailInCap' | '_srFreeBytes' | '_srRemoveOwned'>;

/** A file that is returned is whole and checked. Whatever fails, nothing of it stays. */
export async function _srSpool(
  engine: Spooling,
  entry: Pick<StreamEntry, 'chunks' | 'result'>,
  path: string,
  buffer: RunBuffer,
  control: SpoolControl,
): Promise<Spooled> {
  const { SR_DISK_CHECK } = engine.tuning;
  const file = openSync(path, 'w');
  let size = 0;
  let unchecked = 0;
  let tooBig = false;

  function giveBack(): void {
    buffer.bytes = Math.max(0, buffer.bytes - size);
    size = 0;
    _srBufWake(buffer);
  }

  try {
    for await (const chunk of entry.chunks()) {
      if (tooBig) continue;
      tooBig = !(await hasRoom(engine, size, chunk.length, buffer, control));
      if (control.stopped()) throw _srAbortErr();
      if (tooBig) {
        ftruncateSync(file);
        giveBack();
        continue;
      }
      writeWhole(file, chunk);
      size += chunk.length;
      buffer.bytes += chunk.length;
      buffer.peak = Math.max(buffer.peak, buffer.bytes + buffer.over);
      unchecked += chunk.length;
      if (unchecked < SR_DISK_CHECK) continue;
      unchecked = 0;
      const free = engine._srFreeBytes();
      buffer.freeSeen = free ?? NaN;
      if (free !== null && free < SR_LOW_FREE) throw new LowDisk(free);
    }
  } catch (error) {
    closeSync(file);
    engine._srRemoveOwned(path);
    giveBack();
    throw error;
  }
  closeSync(file);
  if (!tooBig) return { size, crc: entry.result!.crc };
  engine._srRemoveOwned(path);
  return { tooBig };
}

/** Waits until a chunk fits. False when it wouldn't even if nothing but its own memory lay here. */
async function hasRoom(
  { tuning, _srCapOf, _srTailInCap }: Spooling,
  size: number,
  chunk: number,
  buffer: RunBuffer,
  { stopped, others, trickle, shedTails, blocked }: SpoolControl,
): Promise<boolean> {
  for (;;) {
    const tail = _srTailInCap(buffer) ? buffer.tail : 0;
    if (buffer.bytes + tail + chunk + tuning.SR_BUF_MARGIN <= _srCapOf(buffer)) return true;
    if (stopped()) throw _srAbortErr();
    if (others()) {
      if (!(await wokenWithin(buffer, tuning.SR_KA_MS))) trickle();
    } else if (tail > 0 && shedTails()) continue;
    else if (buffer.bytes > size) blocked();
    else return false;
  }
}

function wokenWithin(buffer: Pick<RunBuffer, 'wakers'>, ms: number): Promise<boolean> {
  return new Promise((resolve) => {
    const wake = () => {
      clearTimeout(timer);
      resolve(true);
    };
    const timer = setTimeout(() => {
      buffer.wakers = buffer.wakers.filter((each) => each !== wake);
      resolve(false);
    }, ms);
    buffer.wakers.push(wake);
  });
}
