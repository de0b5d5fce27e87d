// A pass over a run whose parts come from the service: one half reads them as their links come in, the other sends what was
// read. Whatever ends it, the next pass goes on from the journal and from what lies on the disk.

import { setTimeout as passed } from 'node:timers/promises';
import { newClaims, seenIn } from '../upload/claims';
import { type BackoffGate, _srGate, _srGatedFetch } from '../upload/gate';
import { createJobLog } from '../upload/job-log';
import type { Passing, StreamPass } from '../tools/pass-tools';
import { _srRwLock } from '../upload/reservation-lock';
import { isDiskFull } from '../upload/upload-failure';
import { consume } from './consumer';
import { endPass } from './leave-run';
import { newPass } from './new-pass-state';
import { _srNextPart } from './part-queue';
import { sometimes } from './pass-state';
import { produce } from './producer';
import { runJob } from './run-job';
import { takeUp } from './take-up';

const PROGRESS_MS = 400;

export const _srStreamPass: StreamPass = async (run, passing) => {
  const { runId } = run;
  const { _srHooks, _srUpLocks, _srLog } = passing;
  const ended = new AbortController();
  const pass = newPass(run, passing, () => ended.abort());
  const [lock, gate] = [_srRwLock(), _srGate()];
  _srUpLocks.set(runId, lock);
  // Before anything is waited for: a click in the meantime wakes this pass and begins no second one.
  _srHooks.set(runId, { wakeProducer: pass.producer.wake });
  const running = new Set<Promise<void>>();
  try {
    _srLog(`stream pass ${pass.tag} begins (run ${runId})`);
    await takeUp(pass);
    const options = {
      gate,
      lock,
      ended: ended.signal,
      seen: { ...seenIn(run), claims: newClaims() },
      logJob: createJobLog(passing),
      tell: sometimes(PROGRESS_MS, () => passing._srProgress(run)),
    };

    async function bothHalves(): Promise<void> {
      let isProducing = true;
      const producing = guarded('producer', produce(pass)).then(() => {
        isProducing = false;
        pass.consumer.wake();
      });
      const consuming = consume(pass, {
        posting: patient(passing, gate, ended.signal),
        isProducing: () => isProducing,
        start(job) {
          const task = runJob(pass, job, options).then(() => void running.delete(task));
          running.add(task);
        },
      });
      await Promise.all([producing, guarded('consumer', consuming)]);
      // No upload outlives the pass.
      await Promise.all(running);
    }
    async function guarded(name: string, half: Promise<void>): Promise<void> {
      try {
        await half;
      } catch (error) {
        _srLog(`stream ${name}: ${(error as Error).message}`);
        pass.stop({ stop: isDiskFull(error) ? 'no-disk-space' : 'interrupted' });
      }
    }

    // A click may come when the reading has just ended.
    do await bothHalves();
    while (!pass.isStopped() && _srNextPart(passing, run));
  } finally {
    _srHooks.delete(runId);
    _srUpLocks.delete(runId);
  }
  // Whoever has paused it doesn't wait for a busy relay as well.
  await endPass(pass, patient(passing, pass.stopped() ? _srGate() : gate));
};

/** For calls that wait while the relay is busy, and are given up when the pass has ended. */
function patient(passing: Passing, gate: BackoffGate, signal?: AbortSignal): Passing {
  const sleep = (ms: number) => passed(ms, undefined, { signal });
  const ask = _srGatedFetch({ ...passing, sleep }, passing.ctx.ask, gate);
  return { ...passing, ctx: { ...passing.ctx, ask } };
}
