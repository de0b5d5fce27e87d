// What was drawn over a memory comes in an entry of its own, before or after its photo, now and then in another part. Until
// the two have met, the overlay is in hand: in memory, named in the journal, and in a file for the next start. One that gets
// lost is named on its memory, so that nobody finds out years later.

import { mkdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { _atomicWriteSync } from '../../core/atomic-write';
import { crc32 } from '../../imports/zip/snap-stream';
import { isTooLate } from '../upload/attach-overlay';
import type { Engine } from '../tools/engine';
import { _srMapOf, type OverlayInHand, type RunBuffer } from '../tools/live-state';
import { _srSpoolKept, type HeldOverlay, type SnapItem, type SnapRun } from '../tools/records';
import { SR_OV_MAX } from '../tools/tuning';
import { namesIn } from '../tools/work-folders';
import { statusOf } from './files';
import type { JobQueue } from './jobs';
import { memoryKey, type PassItems } from './pass-items';

export type Overlays = ReturnType<typeof overlaysInHand>;

export function overlaysInHand(
  engine: Engine,
  run: SnapRun,
  buffer: RunBuffer,
  tag: string,
  { byMemory, pending }: Pick<PassItems, 'byMemory' | 'pending'>,
  queue: Pick<JobQueue, 'push'>,
) {
  const { tuning, _srWrite, _srLog, _srRemoveOwned, _srTailInCap } = engine;
  const folder = engine._srOvDir(run.runId);
  const held = _srMapOf(engine._srOvHeld, run.runId, () => new Map<string, OverlayInHand>());
  const lost = _srMapOf(engine._srOvLost, run.runId, () => new Map<string, 'buffer' | 'restart'>());
  let made = 0;
  let hasFailed = false;

  const isFile = (kept: number | HeldOverlay | undefined): kept is HeldOverlay => typeof kept === 'object';
  const miss = ({ i }: SnapItem, ovMiss: string) => _srWrite(run, { i, p: { ovMiss } });

  /** Without bytes, or where no file can be had, the journal says that it is in memory only. */
  function ovMemAdd(memory: string, { pt, name, bytes }: OverlayInHand, keeps = true): void {
    const kept = run.ovMem?.[memory];
    if (isFile(kept)) return;
    const fits = !_srTailInCap(buffer) || buffer.ov + bytes.length <= tuning.SR_OV_DISK_MAX;
    const f = keeps && fits && tuning.SR_OV_KEEP() ? writeFile(bytes) : null;
    if (f !== null) {
      const size = bytes.length;
      _srWrite(run, { ovm: { [memory]: { pt, f, size, crc: crc32(bytes), name } } });
      buffer.ov += size;
    } else if (kept === undefined) _srWrite(run, { ovm: { [memory]: pt } });
  }

  function writeFile(bytes: Uint8Array): string | null {
    const f = `${tag}-${made++}.ov`;
    try {
      mkdirSync(folder, { recursive: true });
      _atomicWriteSync(join(folder, f), bytes);
      return f;
    } catch (error) {
      _srRemoveOwned(join(folder, f));
      const { code, message } = error as NodeJS.ErrnoException;
      if (!hasFailed)
        _srLog(`overlay: not kept on this Mac (${code ?? message.slice(0, 80)}) — held in memory only`);
      hasFailed = true;
      return null;
    }
  }

  function removeFile(memory: string): void {
    const kept = run.ovMem?.[memory];
    if (!isFile(kept)) return;
    _srRemoveOwned(join(folder, basename(kept.f)));
    buffer.ov = Math.max(0, buffer.ov - kept.size);
  }

  /** Its fate is settled. */
  function ovDone(memory: string): void {
    pending.delete(memory);
    if (run.ovMem?.[memory] === undefined) return;
    removeFile(memory);
    _srWrite(run, { ovmx: [memory] });
  }

  /** It went up without its overlay, and says why. */
  function nameMissing(item: SnapItem, why: 'buffer' | 'restart'): void {
    if (item.st === 'media' && !item.tiers.ov) miss(item, why);
    ovDone(memoryKey(item));
  }

  function lose(memory: string): void {
    lost.set(memory, 'buffer');
    const kept = run.ovMem?.[memory];
    if (!isFile(kept)) return;
    removeFile(memory);
    _srWrite(run, { ovm: { [memory]: kept.pt } });
  }

  /** For one whose photo hasn't come. The oldest give way when they become too many. */
  function hold(memory: string, overlay: OverlayInHand): void {
    const size = overlay.bytes.length;
    let sum = [...held.values()].reduce((total, { bytes }) => total + bytes.length, size);
    for (const [oldest, { bytes }] of held) {
      if (sum <= tuning.SR_OV_HOLD_MAX) break;
      held.delete(oldest);
      sum -= bytes.length;
      lose(oldest);
    }
    const fits = sum <= tuning.SR_OV_HOLD_MAX;
    ovMemAdd(memory, overlay, fits);
    if (!fits) return void lost.set(memory, 'buffer');
    held.set(memory, overlay);
    lost.delete(memory);
  }

  /** An overlay was read. */
  function takeOverlay(memory: string, overlay: OverlayInHand): void {
    const main = byMemory.get(memory);
    if (!main || isHeldBack(main)) return hold(memory, overlay);
    if (isTooLate(engine, main)) miss(main, 'late');
    if (main.tiers.ov || ['sent', 'dup', 'held'].includes(main.st)) return ovDone(memory);
    if (pending.has(memory)) return;
    ovMemAdd(memory, overlay);
    attach(memory, main, overlay);
  }

  function attach(memory: string, item: SnapItem, overlay: OverlayInHand): void {
    held.delete(memory);
    lost.delete(memory);
    pending.add(memory);
    queue.push({ kind: 'ov', item, overlay });
  }

  /** Sends the overlay of a memory behind it, or the word that there is none any more. */
  function followMain(item: SnapItem): void {
    const memory = memoryKey(item);
    const overlay = held.get(memory);
    if (overlay) attach(memory, item, overlay);
    else if (lost.has(memory)) {
      queue.push({ kind: 'ovmiss', item, why: lost.get(memory)! });
      lost.delete(memory);
    }
  }

  /** Brings back what an earlier start had in hand. */
  function restoreFiles(): void {
    buffer.ov = 0;
    const known = new Set<string>();
    let [back, failed] = [0, 0];
    for (const [memory, kept] of Object.entries(run.ovMem ?? {})) {
      if (!isFile(kept)) continue;
      const path = join(folder, basename(kept.f));
      const isNew = !held.has(memory) && !lost.has(memory);
      const bytes = isGood(path, kept) ? (isNew ? readBack(path, kept) : true) : null;
      if (!bytes) {
        _srRemoveOwned(path);
        _srWrite(run, { ovm: { [memory]: kept.pt } });
        failed++;
        continue;
      }
      buffer.ov += kept.size;
      known.add(basename(kept.f));
      if (bytes === true) continue;
      held.set(memory, { bytes, name: kept.name, pt: kept.pt });
      back++;
    }
    for (const name of namesIn(folder)) if (!known.has(name)) _srRemoveOwned(join(folder, name));
    const without = failed > 0 ? `; ${failed} file(s) missing or unreadable — those are sent without` : '';
    if (back + failed > 0)
      _srLog(`overlays: ${back} kept on this Mac — attached from here, not lost with the restart${without}`);
  }

  /** Says of those that were in memory only that they are gone. */
  function nameLost(): void {
    for (const memory of Object.keys(run.ovMem ?? {})) {
      if (held.has(memory) || lost.has(memory)) continue;
      const main = byMemory.get(memory);
      if (!main) {
        lost.set(memory, 'restart');
        continue;
      }
      const isOwed = _srSpoolKept(main) || main.st === 'media' || main.st === 'sent';
      if (isOwed && !main.tiers.ov && !main.ovMiss) miss(main, 'restart');
      ovDone(memory);
    }
  }

  /** At the end of a run: all but those of memories that a parent may still have sent. */
  function settleRun(): void {
    const isOwed = (memory: string) => {
      const main = byMemory.get(memory);
      return main !== undefined && _srSpoolKept(main);
    };
    for (const memory of Object.keys(run.ovMem ?? {})) if (!isOwed(memory)) ovDone(memory);
    const owed = [...held].filter(([memory]) => isOwed(memory));
    engine.forget(run.runId);
    if (owed.length > 0) engine._srOvHeld.set(run.runId, new Map(owed));
  }

  /** What is held for a memory that isn't waiting any more. */
  function settleHeld(): void {
    for (const [memory, overlay] of held) {
      const main = byMemory.get(memory);
      if (!main || _srSpoolKept(main)) continue;
      if (main.st === 'media' && !main.tiers.ov) {
        attach(memory, main, overlay);
        continue;
      }
      held.delete(memory);
      if (isTooLate(engine, main)) miss(main, 'late');
      ovDone(memory);
    }
  }

  return {
    held,
    lost,
    takeOverlay,
    followMain,
    ovDone,
    nameMissing,
    restore() {
      restoreFiles();
      nameLost();
    },
    settleHeld,
    settleRun,
  };
}

/** It lies here until a parent has seen to the account, and goes up with its overlay then. */
function isHeldBack(main: SnapItem): boolean {
  return main.st === 'held' && _srSpoolKept(main);
}

function isGood(path: string, { size, name }: HeldOverlay): boolean {
  const found = statusOf(path);
  return Boolean(name && found?.isFile() && found.size === size && size <= SR_OV_MAX);
}

function readBack(path: string, { size, crc }: HeldOverlay): Buffer | null {
  try {
    const bytes = readFileSync(path);
    return bytes.length === size && crc32(bytes) === crc >>> 0 ? bytes : null;
  } catch {
    return null;
  }
}
