// One upload of a pass: a memory, or an overlay that came after its memory had landed. Several are under way at once, and wait
// together when the relay is busy.

import { setTimeout as passed } from 'node:timers/promises';
import { quietly } from '../../core/quietly';
import { _srAttachOv } from '../upload/attach-overlay';
import type { SeenMaps } from '../upload/claims';
import { type BackoffGate, _srGatedFetch, SR_RETRY_MAX } from '../upload/gate';
import type { LogJob } from '../upload/job-log';
import { _srNoUrl } from '../tools/links';
import { _srBufWake, _srMapOf } from '../tools/live-state';
import type { ItemUpload, Passing, Stopped } from '../tools/pass-tools';
import { _srSpoolKept } from '../tools/records';
import type { ReservationLock } from '../upload/reservation-lock';
import { newTimings } from '../upload/timings';
import { _srItem } from '../upload/upload-item';
import { _srCoolFor, _srCoolSay } from '../tools/words';
import { type Job, jobKey, type MainJob } from './jobs';
import { _srOvUp } from './overlay-upload';
import { hasLeft, type Pass } from './pass-state';
import { memoryKey } from './pass-items';

const WHY_MAX = 120;
/** Each look goes through all memories. */
const LOOK_EACH = 25;

export interface RunJobOptions {
  seen: SeenMaps;
  gate: BackoffGate;
  lock: ReservationLock;
  /** Nobody waits for a busy relay any longer. */
  ended: AbortSignal;
  logJob: LogJob;
  /** Tells the page, now and then. */
  tell: () => void;
}

/** Resolves once nothing of the job is under way any more. Never rejects. */
export async function runJob(pass: Pass, job: Job, options: RunJobOptions): Promise<void> {
  const { passing, running, flush, consumer } = pass;
  running.add(job);
  const from = performance.now();
  const timings = { ...newTimings(), wait: from - (job.joined ?? from), inflight: running.size };
  const sleep = (ms: number) => passed(ms, undefined, { signal: options.ended });
  const ask = _srGatedFetch({ ...passing, sleep }, passing.ctx.ask, options.gate, timings);
  const own: Passing = { ...passing, ctx: { ...passing.ctx, ask, lock: options.lock } };
  const upload: ItemUpload = { headers: pass.headers, readers: readersOf(pass), seen: options.seen, timings };
  /** Of the memory that goes up. */
  let overlay: Job | null = null;

  async function work(): Promise<Stopped | null> {
    const { run, queue } = pass;
    const { item } = job;
    if (job.kind === 'ov')
      return _srAttachOv(passing, run, item, () => _srOvUp(own, run, item, job.overlay, upload));
    if (job.kind === 'ovmiss') {
      pass.overlays.nameMissing(item, job.why);
      return null;
    }
    async function attachOverlay(): Promise<Stopped | null> {
      const taken = queue.takeOverlay(item);
      overlay = taken;
      return taken && _srOvUp(own, run, item, taken.overlay, upload);
    }
    return _srItem(own, run, item, { ...upload, attachOverlay });
  }

  const stopped = await work().catch((error: Error): Stopped => ({
    stop: 'interrupted',
    error: error.message,
  }));
  try {
    settle(pass, job, overlay, stopped);
  } catch (error) {
    passing._srLog(`stream job: ${(error as Error).message}`);
  }
  if (job.kind !== 'ovmiss') {
    const bytes = job.kind === 'main' ? job.size : job.overlay.bytes.length;
    options.logJob({ k: job.kind, item: job.item, bytes }, timings, performance.now() - from);
  }
  if (!stopped) flush.isWanted ||= ++flush.landed >= LOOK_EACH;
  else if (!isAgain(stopped) || hasLeft(passing)) pass.stop(stopped);
  else cool(pass, job, overlay, stopped);
  running.delete(job);
  quietly(options.tell);
  consumer.wake();
}

/** It spent its tries, and has more later. */
const isAgain = (stopped: Stopped | null) => stopped?.stop === 'interrupted';

function readersOf({ items }: Pass): ItemUpload['readers'] {
  return {
    entries: () => null,
    spool: (of) => ('i' in of && items.spooled.get(of.i)) || null,
  };
}

function settle(pass: Pass, job: Job, overlay: Job | null, stopped: Stopped | null): void {
  const { passing, run, queue, overlays, resume } = pass;
  const { item } = job;
  if (job.kind === 'main') {
    if (!_srSpoolKept(item)) letGo(pass, job);
    if (!stopped) passing._srCoolTries.get(run.runId)?.delete(jobKey(job));
  }
  if (job.kind === 'ov' && !stopped) overlays.ovDone(memoryKey(item));
  else if (job.kind === 'ov' && !isAgain(stopped)) queue.push(job);
  if (overlay && (!stopped || item.tiers.ov)) overlays.ovDone(memoryKey(item));
  else if (overlay && !isAgain(stopped)) queue.push(overlay);
  resume.persistAll();
}

/** The memory has landed, or nobody will ever want its file. */
function letGo({ passing, run, buffer, items }: Pass, { item, path, size }: MainJob): void {
  items.spooled.delete(item.i);
  passing._srRemoveOwned(path);
  buffer.bytes = Math.max(0, buffer.bytes - size);
  _srBufWake(buffer);
  if (item.spool) passing._srWrite(run, { i: item.i, p: { spool: null } });
}

/** Tries again later, and later still each time. It never ends the pass. */
function cool(pass: Pass, job: Job, overlay: Job | null, { error }: Stopped): void {
  const { passing, run, queue, cooling } = pass;
  const { item, kind } = job;
  const left = item.tiers.ov ? null : overlay;
  if (pass.stopped()) {
    // It was called off.
    for (const each of [job, left]) if (each) queue.push(each);
    return;
  }
  const tries = _srMapOf(passing._srCoolTries, run.runId, () => new Map<string, number>());
  const n = (tries.get(jobKey(job)) ?? 0) + 1;
  tries.set(jobKey(job), n);
  const wait = _srCoolFor(passing.tuning.SR_COOL_MS, n);
  cooling.push({ job, overlay: left, until: performance.now() + wait });
  const why = error ? ` (${_srNoUrl(error).slice(0, WHY_MAX)})` : '';
  passing._srLog(
    `memory ${item.i}${kind === 'main' ? '' : ' (its overlay)'}: the relay did not take it after ${SR_RETRY_MAX} tries${why} — ` +
      `back in the queue in ${_srCoolSay(wait)} (cool-down ${n}); ${kind === 'main' ? 'its spool is kept' : 'held in memory'}; the pass goes on`,
  );
}
