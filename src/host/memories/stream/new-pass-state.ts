import type { Passing, Stopped } from '../tools/pass-tools';
import type { SnapRun } from '../tools/records';
import { _srBufWake } from '../tools/live-state';
import { createQueue, type Job } from './jobs';
import { overlaysInHand } from './overlays';
import type { Pass } from './pass-state';
import { passItems } from './pass-items';
import { resumePoint } from './resume-point';
import { tailFiles } from './tail-files';
import { createWaker } from './waker';

/** `onStop`: whatever still waits for something is to be called off. */
export function newPass(run: SnapRun, passing: Passing, onStop: () => void): Pass {
  const { tuning, _srBufOf, passTag, now, pauseRequest } = passing;
  const buffer = _srBufOf(run.runId);
  Object.assign(buffer, { over: 0, cap: tuning.SNAP_BUFFER_MAX });
  _srBufWake(buffer);
  const tag = passTag(now());
  const items = passItems(run);
  const running = new Set<Job>();
  const queue = createQueue(running);
  const resume = resumePoint(passing, run, items);
  const [producer, consumer] = [createWaker(), createWaker()];
  let files = 0;
  let stopped: Stopped | null = null;

  const pass: Pass = {
    passing,
    run,
    buffer,
    tag,
    nextFile: () => files++,
    headers: { 'x-private': '1', ...(run.plan?.reserveId && { 'x-import-run': run.plan.reserveId }) },
    items,
    queue,
    running,
    cooling: [],
    resume,
    tails: tailFiles(passing, run, buffer, tag, resume.startOf),
    overlays: overlaysInHand(passing, run, buffer, tag, items, queue),
    producer,
    consumer,
    flush: { isWanted: false, landed: 0, isSoon: Boolean(run.rows), notBefore: 0, failures: 0 },
    abort: null,
    stopped: () => stopped,
    isStopped: () => stopped !== null || pauseRequest() !== null,
    stop(why) {
      if (stopped) return;
      stopped = why;
      onStop();
      pass.abort?.();
      _srBufWake(buffer);
      consumer.wake();
      producer.wake();
    },
  };
  return pass;
}
