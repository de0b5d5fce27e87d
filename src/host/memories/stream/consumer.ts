// The half of a pass that sends: it keeps a few uploads under way, tries again what the relay didn't take, and tells the family
// of what has landed.

import type { Passing } from '../tools/pass-tools';
import { IC_BATCH_MAX_EVENTS } from '../../runs/post-moments';
import { _srCoolFor, _srCoolSay } from '../tools/words';
import type { Job } from './jobs';
import { hasLeft, type Pass } from './pass-state';
import { memoryKey } from './pass-items';
import { _srStreamFlush } from './stream-flush';

/** Nobody tells it of a wish to pause. */
const LOOK_MS = 1000;

export interface ConsumeOptions {
  start: (job: Job) => void;
  /** Its moments wait while the relay is busy, and go out once. */
  posting: Passing;
  isProducing: () => boolean;
}

export async function consume(pass: Pass, { start, posting, isProducing }: ConsumeOptions): Promise<void> {
  const { passing, queue, running, cooling, flush, consumer, producer } = pass;
  while (!pass.stopped()) {
    if (passing.pauseRequest()) return pass.stop({ stop: 'paused' });
    warmUp(pass);
    while (running.size < passing.tuning.SNAP_UP_CONC) {
      const job = queue.next();
      if (!job) break;
      start(job);
    }
    const isDue = flush.isWanted || flush.isSoon;
    if (isDue && performance.now() >= flush.notBefore) {
      await flushNow(pass, posting);
      continue;
    }
    if (running.size === 0 && !queue.canStart()) {
      if (!isProducing() && cooling.length === 0) return;
      producer.wake();
    }
    const times = [...cooling.map(({ until }) => until), ...(isDue ? [flush.notBefore] : [])];
    const next = Math.min(...times) - performance.now();
    await consumer.sleep(Math.max(5, Math.min(next, LOOK_MS)));
  }
}

/** Back into the queue with what has waited long enough. */
function warmUp({ cooling, queue }: Pass): void {
  const now = performance.now();
  for (const cooled of cooling.filter(({ until }) => until <= now)) {
    cooling.splice(cooling.indexOf(cooled), 1);
    const { job, overlay } = cooled;
    queue.push({ ...job, joined: undefined });
    if (overlay) queue.push(overlay);
  }
}

async function flushNow(pass: Pass, posting: Passing): Promise<void> {
  const { passing, run, items, flush } = pass;
  const { isSoon } = flush;
  Object.assign(flush, { isWanted: false, landed: 0 });
  flush.isSoon = false;
  const stop = await _srStreamFlush(posting, run, {
    final: false,
    min: isSoon ? 1 : IC_BATCH_MAX_EVENTS,
    skip: (item) => items.pending.has(memoryKey(item)),
  });
  if (stop === 'interrupted' && !hasLeft(passing)) {
    flush.failures++;
    flush.isSoon = isSoon;
    flush.isWanted = true;
    const wait = _srCoolFor(passing.tuning.SR_COOL_MS, flush.failures);
    flush.notBefore = performance.now() + wait;
    passing._srLog(
      `moments: the relay did not take them — tried again in ${_srCoolSay(wait)} (cool-down ${flush.failures}); the pass goes on`,
    );
  } else if (stop) pass.stop({ stop });
  else {
    flush.failures = 0;
    if (isSoon) passing._srProgress(run);
  }
}
