// The one way by which a run uploads an object of a memory: under the reservation in force, and timed.

import { _putObject, type MediaSource } from '../../relay/media/upload';
import type { MediaContext } from '../../relay/media/context';
import type { Tier } from '../tools/records';
import type { ReservationLock } from './reservation-lock';
import type { JobTimings } from './timings';

/** With the run's lock while several memories go up at once. */
export interface UploadContext extends MediaContext {
  readonly lock?: ReservationLock;
}

export async function _srPut(
  ctx: UploadContext,
  timings: JobTimings | undefined,
  tier: Tier,
  key: string,
  source: MediaSource,
  mime: string,
  headers: Record<string, string>,
): Promise<{ n: number; size: number }> {
  const release = await ctx.lock?.shared();
  const from = performance.now();
  const before = timings?.req ?? 0;
  try {
    const landed = await _putObject(ctx, key, source, mime, headers);
    if (timings)
      timings.tiers[tier] = {
        ms: Math.round(performance.now() - from),
        bytes: landed.size,
        // Uncounted ones were its pieces and what joins them.
        req: timings.req - before || landed.n + 1,
      };
    return landed;
  } finally {
    release?.();
  }
}
