// A pass over a run whose parts a parent has downloaded: part by part, and the memories of each one after the other.

import { IC_TIER_EST, IC_VIDEO_FLOOR_EST } from '../runs/media-sizes';
import { IC_BATCH_MAX_EVENTS } from '../runs/post-moments';
import { reserve, type Wanted } from '../runs/reservation';
import { seenIn } from './upload/claims';
import { whyPartFails, zipReaders } from './upload/item-source';
import type { Passing, Stopped } from './tools/pass-tools';
import { hasLanded, type SnapItem, type SnapRun } from './tools/records';
import { _srReleasePart } from './release-part';
import { _srSend } from './upload/send-moments';
import type { Ended } from './states';
import { SR_HEADROOM } from './tools/tuning';
import { _srItem } from './upload/upload-item';

const PROGRESS_MS = 400;

/** Whether a pass would get anywhere: not while the drive with the export is away. */
export function canGoOn({ parts, items }: SnapRun): boolean {
  const waits = new Set(items.filter(isQueued).map(({ pt }) => pt));
  return items.some(hasLanded) || [...waits].some((pt) => !whyPartFails(parts[pt]!));
}

/** Answers why it ended before its time. */
export async function filesPass(run: SnapRun, passing: Passing): Promise<Ended | null> {
  const { ctx, _srWrite, _srProgress, pauseRequest } = passing;
  const { parts, items } = run;
  const upload = {
    headers: { 'x-private': '1' } as Record<string, string>,
    readers: zipReaders(run),
    seen: seenIn(run),
  };
  let mustReserve = passing.retryHeld;
  /** Landed, and the family wasn't told yet. */
  let batch = items.filter(hasLanded);
  let told = -Infinity;

  async function sendBatch(): Promise<Stopped | null> {
    const stop = await _srSend(passing, run, batch);
    batch = [];
    return stop && { stop };
  }

  /** Also when the last reservation has expired on the way. */
  async function reserveRoom(): Promise<Ended | null> {
    const wanted = stillToSend(run);
    const isReserved = run.plan && run.plan.expiresAt > ctx.now();
    if (wanted.count > 0 && (mustReserve || !isReserved)) {
      const reserved = await reserve(ctx, run.runId, wanted);
      if ('error' in reserved)
        return { stop: 'interrupted', reason: reserved.reason, failure: reserved.error };
      if ('stop' in reserved) return { stop: reserved.stop, body: reserved.refusal };
      _srWrite(run, { r: { plan: { ...reserved.plan, parts: parts.length } } });
      mustReserve = false;
    }
    if (run.plan) upload.headers['x-import-run'] = run.plan.reserveId;
    return null;
  }

  async function sendItems(queued: readonly SnapItem[]): Promise<Stopped | null> {
    for (const item of queued) {
      if (pauseRequest()) return { stop: 'paused' };
      const stopped = await _srItem(passing, run, item, upload);
      if (stopped) return stopped;
      if (hasLanded(item)) batch.push(item);
      const refused = batch.length >= IC_BATCH_MAX_EVENTS ? await sendBatch() : null;
      if (refused) return refused;
      if (performance.now() - told < PROGRESS_MS) continue;
      told = performance.now();
      _srProgress(run);
    }
    return null;
  }

  async function sendPart(pt: number): Promise<Ended | null> {
    const queued = items.filter((item) => item.pt === pt && isQueued(item));
    if (queued.length > 0) {
      const reason = whyPartFails(parts[pt]!);
      if (reason) {
        const st = reason === 'expired-link' ? 'needs-click' : 'error';
        _srWrite(run, { pt, pp: { st, reason } });
        return null;
      }
      const ended = lacksRoom(passing, run, pt, queued) ?? (await reserveRoom());
      if (ended) return ended;
      _srWrite(run, { pt, pp: { st: 'reading', reason: null } });
    }
    const stopped = await sendItems(queued);
    if (stopped && isCutOff(stopped)) return stopped;
    const refused = await sendBatch();
    const overlays = queued.flatMap(({ ov }) => (ov ? [ov.pt] : []));
    for (const each of new Set([pt, ...overlays])) _srReleasePart(passing, run, each);
    return stopped ?? refused;
  }

  let ended: Ended | null = null;
  for (const pt of parts.keys()) {
    ended = await sendPart(pt);
    if (ended) break;
  }
  // Where only room is short, what has landed still reaches the family.
  if (ended && isCutOff(ended)) return ended;
  const refused = await sendBatch();
  return ended ?? refused;
}

/** No answer came, or the account takes nothing more: nothing else would get through. */
function isCutOff({ stop }: Ended): boolean {
  return stop === 'interrupted' || stop.startsWith('refused-');
}

function lacksRoom(
  { now, _srWrite, _srFreeBytes }: Passing,
  run: SnapRun,
  part: number,
  queued: readonly SnapItem[],
): Stopped | null {
  // Entries of a ZIP are unpacked one at a time.
  const sizes = run.parts[part]!.kind === 'zip' ? queued.map((item) => item.size + (item.ov?.size ?? 0)) : [];
  const need = SR_HEADROOM + sizes.reduce((most, size) => Math.max(most, size), 0);
  const free = _srFreeBytes();
  if (free === null || free >= need) return null;
  _srWrite(run, { r: { disk: { free, need, at: now(), part } } });
  return { stop: 'no-disk-space' };
}

/** What the relay is asked to keep free. A memory that the export holds twice goes once. */
function stillToSend({ items }: SnapRun): Wanted {
  const once = new Map(items.filter(isQueued).map((item) => [item.snapId, item]));
  const sizes = [...once.values()].map(({ size, kind, tiers, ov }) => {
    const smaller = kind === 'video' ? IC_VIDEO_FLOOR_EST : Math.ceil(size * IC_TIER_EST);
    return (
      (tiers.orig ? 0 : size) + (tiers.px && tiers.tile ? 0 : smaller) + (tiers.ov ? 0 : (ov?.size ?? 0))
    );
  });
  return {
    bytes: sizes.reduce((sum, size) => sum + size, 0),
    count: sizes.filter(Boolean).length,
    source: 'stream',
  };
}

function isQueued({ st }: SnapItem): boolean {
  return st === 'queued';
}
