// Uploads a run's items in their order and tells the phones of each hundred.

import type { HoldReason } from '../../shared/bridge/import-cloud';
import { IC_BATCH_MAX_EVENTS } from '../runs/post-moments';
import { readerOf } from './folder-plan';
import { hasLanded, isQueued, isWaiting, type ImportRun, type KnownItem } from './run-record';
import type { ImportCloudRuns } from './runs';
import { _icSendMoments, type Posting } from './send-moments';
import { _icEvidence, keepsOf } from './timeline';
import { _icUploadItem, type Uploading } from './upload-item';

/** Why a run ended before its time. A hold: a parent has to see to something first. */
export interface Ended {
  stop: 'paused' | 'interrupted' | HoldReason;
  refusal?: Record<string, unknown>;
}

export type SendingOptions = Pick<Posting & Uploading, 'runs' | 'dataDir' | 'archive' | 'outboxFile'>;
type Sending = Posting & Uploading & { isPausing: () => boolean };

/** With `ended` nothing more is uploaded. What has landed still gets its moments, wherever that can go well. */
export async function sendAll(sending: Sending, ended?: Ended): Promise<Ended | undefined> {
  const { run, runs, isPausing } = sending;
  let batch = run.items.filter((item): item is KnownItem => item.st === 'media');
  const queue = ended ? [] : run.items.filter(isQueued);
  for (const [at, item] of queue.entries()) {
    if (isPausing()) ended = { stop: 'paused' };
    // It may have been deleted, moved or hidden since.
    else if (isQueued(item) && !holdUnfit(sending, item))
      ended = await _icUploadItem(sending, item, queue[at + 1]);
    if (ended) break;
    if (hasLanded(item)) batch.push(item);
    if (batch.length < IC_BATCH_MAX_EVENTS) continue;
    const stop = await _icSendMoments(sending, batch);
    batch = [];
    if (stop) {
      ended = { stop };
      break;
    }
  }
  if (ended) holdRest(runs, run, ended.stop);
  if (!ended || ended.stop === 'paused' || ended.stop === 'over-cap') {
    const stop = await _icSendMoments(sending, batch);
    if (stop) ended ??= { stop };
  }
  return ended;
}

function holdUnfit({ run, runs, dataDir, ctx, timeline }: Sending, item: KnownItem): boolean {
  const reason = _icEvidence(runs, run, item, timeline(), keepsOf(dataDir, readerOf(ctx)));
  if (reason) runs._icHold(run, item, reason);
  return !!reason;
}

/** Writes down how a run ended. */
export function endRun({ ctx, run, runs }: Pick<Posting, 'ctx' | 'run' | 'runs'>, ended?: Ended): undefined {
  const stop = ended?.stop ?? (run.items.some(isWaiting) ? 'interrupted' : null);
  if (stop) holdRest(runs, run, stop);
  const state = !stop ? 'done' : stop === 'paused' || stop === 'interrupted' ? stop : 'held';
  const refusal = ended?.refusal && { refusal: { ...ended.refusal, at: ctx.now() } };
  runs._icWrite(run, { r: { state, reason: stop, paused: stop === 'paused', ...refusal } });
}

/**
 * What a parent has to see to keeps all that is left here, said once for each item, so that it can be tried again
 * together. Where only storage is short, what has landed needs none.
 */
function holdRest(runs: ImportCloudRuns, run: ImportRun, stop: Ended['stop']): void {
  if (stop === 'paused' || stop === 'interrupted') return;
  runs._icHold(run, run.items.filter(stop === 'over-cap' ? isQueued : isWaiting), stop);
}
