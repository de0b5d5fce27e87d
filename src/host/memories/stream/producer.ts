// The half of a pass that reads the parts of the export, one after the other, as their links come in.

import { isStreamPart, type StreamPart } from '../tools/records';
import { _srHasRoom } from '../tools/room';
import { SR_HEADROOM } from '../tools/tuning';
import { _srCoolFor, _srCoolSay, _srGB } from '../tools/words';
import { _srHeadOf, _srHeadRefreshable, _srNextPart } from './part-queue';
import { called, type Pass, stopForHeld } from './pass-state';
import { isResting } from './resting';
import { setCap, streamOne } from './stream-one';
import { _srStreamPlan } from './stream-plan';

/** A click wakes it; this is for whatever else may have changed. */
const LOOK_MS = 250;
const ROOM_MS = 1000;

export async function produce(pass: Pass): Promise<void> {
  const { passing, run, buffer, producer } = pass;
  let planRetried = false;
  const renewal = { notBefore: 0, failures: 0 };
  let waitsFor: StreamPart | null = null;

  while (!pass.isStopped()) {
    const head = headToRefresh(pass);
    let part = _srNextPart(passing, run) ?? head;
    if (!part) {
      if (isIdle(pass) && !run.parts.some((each) => isStreamPart(each) && isResting(passing, run, each)))
        return;
      await producer.sleep(LOOK_MS);
      continue;
    }
    const left = renewal.notBefore - performance.now();
    if (left > 0) {
      await producer.sleep(Math.min(Math.max(left, 5), 1000));
      continue;
    }
    const refused = await _srStreamPlan(passing, run, pass.headers, passing.retryHeld && !planRetried);
    planRetried = true;
    if (refused?.stop === 'interrupted') {
      renewal.failures++;
      const wait = _srCoolFor(passing.tuning.SR_COOL_MS, renewal.failures);
      renewal.notBefore = performance.now() + wait;
      passing._srLog(
        `the relay's reservation could not be renewed (${refused.reason ?? 'unreachable'}) — tried again in ${_srCoolSay(wait)} (cool-down ${renewal.failures}); uploads go on`,
      );
      continue;
    }
    if (refused) return pass.stop(refused);
    renewal.failures = 0;
    // It may have taken long.
    if (pass.isStopped()) return;

    // Somebody may have clicked meanwhile, and was told that this part starts.
    const next = _srNextPart(passing, run);
    part = next ?? head;
    if (!part) continue;
    if (!_srHasRoom(passing, run, part)) {
      if (isIdle(pass)) return stopForHeld(pass);
      if (waitsFor !== part)
        passing._srLog(
          `${called(part)}: waiting for room — ${_srGB(buffer.bytes)} still on this Mac going up`,
        );
      waitsFor = part;
      await producer.sleep(ROOM_MS);
      continue;
    }
    waitsFor = null;
    const free = passing._srFreeBytes();
    const { cap } = setCap(pass, part, part.total, free);
    const need = Math.max(0, cap - buffer.bytes) + SR_HEADROOM;
    if (free !== null && free < need) {
      passing._srWrite(run, { r: { disk: { free, need, at: passing.now(), part: part.pt } } });
      return pass.stop({ stop: 'no-disk-space' });
    }
    await streamOne(pass, part, !next);
  }
}

/** Nothing is on its way up, nor will be. */
function isIdle({ running, cooling, queue }: Pass): boolean {
  return running.size === 0 && cooling.length === 0 && !queue.canStart();
}

/** The part that a parent would be asked for, if its link can be had again without one. */
function headToRefresh({ passing, run }: Pass): StreamPart | null {
  const head = _srHeadOf(passing, run);
  const part = run.parts[head?.pt ?? -1];
  return isStreamPart(part) && passing.snapWindow() && _srHeadRefreshable(passing, run, part) ? part : null;
}
