// How a pass leaves its run. Nothing that lies on the disk is deleted: the next pass goes on with it.

import { quietly } from '../../core/quietly';
import type { Passing } from '../tools/pass-tools';
import { _srSpoolKept, isStreamPart, type SnapRun } from '../tools/records';
import { _srBufWake } from '../tools/live-state';
import { baseName, snapName } from '../export/names';
import { standingOf } from '../standing';
import { settle } from '../states';
import { _srAutoFinishReady } from './auto-finish';
import { isAllTried } from './in-vain';
import type { Pass } from './pass-state';
import { memoryKey } from './pass-items';
import { _srStreamFlush } from './stream-flush';

/** `posting`: its moments wait while the relay is busy, and go out once. */
export async function endPass(pass: Pass, posting: Passing): Promise<void> {
  const { passing, run, buffer, overlays } = pass;
  const { _srWrite, _srLog, now } = passing;
  carryOver(pass);
  buffer.bytes = run.items.filter(_srSpoolKept).reduce((sum, { spool }) => sum + (spool?.size ?? 0), 0);
  _srBufWake(buffer);

  const stop = pass.stopped()?.stop;
  const autoFinish = !stop && run.windowOpen ? _srAutoFinishReady(run) : null;
  if (autoFinish) {
    _srWrite(run, { r: { windowOpen: false, autoFinishedAt: now(), autoFinish } });
    _srLog(`auto-finish (${autoFinish}): ${run.parts.filter(isStreamPart).length} parts done`);
  }
  const final = !run.windowOpen || isAllTried(run);
  // The list with the dates won't come any more. The files' own are better than never to arrive.
  const hasNoList = (final && isFirstIn(run)) || standingOf(passing, run) === 'gone';
  if (!run.rows && (autoFinish || hasNoList)) _srWrite(run, { r: { rows: [] } });
  if (!stop || stop === 'paused' || stop === 'no-disk-space') {
    const refused = await _srStreamFlush(posting, run, {
      final,
      skip: (item) => overlays.held.has(memoryKey(item)),
    });
    if (refused) pass.stop({ stop: refused });
  }

  const stopped = pass.stopped();
  // On a full disk it holds all the same, and is written down with the next change.
  quietly(() => settle(passing, run, stopped, passing.pauseRequest()));
  if (run.state === 'done') overlays.settleRun();
}

/** The part that holds the list, if the export has one. */
function isFirstIn({ parts }: SnapRun): boolean {
  return parts.some((part) => isStreamPart(part) && part.num === 1 && part.st === 'done');
}

/** Overlays that weren't attached wait in memory for the next pass. */
function carryOver({ queue, cooling, overlays: { held, lost, nameMissing } }: Pass): void {
  const cooled = cooling.splice(0).flatMap(({ job, overlay }) => [job, overlay ?? []].flat());
  for (const job of [...queue.drain(), ...cooled]) {
    const memory = memoryKey(job.item);
    if (job.kind === 'ovmiss') {
      // The family may hear of one that has landed before the next pass.
      if (_srSpoolKept(job.item)) lost.set(memory, job.why);
      else quietly(() => nameMissing(job.item, job.why));
    }
    if (job.kind !== 'ov') continue;
    const own = snapName(baseName(job.overlay.name))?.id ?? memory;
    if (!held.has(own)) held.set(own, job.overlay);
  }
}
