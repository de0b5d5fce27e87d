// How much a run has to upload. The same count tells a parent the size, and is what the relay keeps free for it.

import { statSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import type { HeldCounts, HoldReason } from '../../shared/bridge/import-cloud';
import type { Places } from '../archive/places';
import { AccountLeft, type MediaContext } from '../relay/media/context';
import { listMedia } from '../relay/media/publish';
import { findPoster } from './posters';
import { isQueued, tierKeys, TIERS, type KnownItem, type RunItem, type Tiers } from './run-record';
import type { Timeline } from './timeline';
import { _icVideoVerdict } from './video-limits';

/** What preview and tile take, as a share of the original. */
const IC_TIER_EST = 0.08;
/** The same for a clip whose still can't be measured. */
const IC_VIDEO_FLOOR_EST = 512 * 1024;

export interface Measured {
  bytes: number;
  /** Items that have anything to upload. */
  count: number;
  photos: number;
  videos: number;
  bigVideos: number;
  held: HeldCounts;
  /** The relay told what it has. Else everything counts as still to upload. */
  listed: boolean;
}

/** What a run notes on the way. Without them nothing is written. */
export interface Measuring {
  mark?: (item: KnownItem, landed: Tiers) => void;
  hold?: (item: KnownItem, reason: HoldReason) => void;
}

export async function _icMeasure(
  ctx: Pick<MediaContext, 'ask'>,
  places: Pick<Places, 'insideData'>,
  items: readonly RunItem[],
  timeline: Timeline,
  { mark, hold }: Measuring = {},
): Promise<Measured> {
  const onRelay = await listed(ctx);
  const sum: Measured = {
    bytes: 0,
    count: 0,
    photos: 0,
    videos: 0,
    bigVideos: 0,
    held: {},
    listed: onRelay !== null,
  };
  const keep = (item: KnownItem, reason: HoldReason) => {
    sum.held[reason] = (sum.held[reason] ?? 0) + 1;
    hold?.(item, reason);
  };

  for (const item of items.filter(isQueued)) {
    const landed = TIERS.filter((tier) => !item.tiers[tier] && onRelay?.has(tierKeys[tier](item.id)));
    const fresh: Tiers = Object.fromEntries(landed.map((tier) => [tier, true]));
    const tiers = { ...item.tiers, ...fresh };
    if (landed.length) mark?.(item, fresh);
    const size = await stat(item.path).then(
      (file) => file.size,
      () => null,
    );
    // A parent may have deleted it meanwhile.
    if (!isQueued(item)) continue;
    if (size === null) {
      keep(item, 'file-missing');
      continue;
    }
    let small = Math.ceil(size * IC_TIER_EST);
    if (item.kind === 'video') {
      const verdict = _icVideoVerdict(size);
      if (verdict === 'too-big') {
        keep(item, verdict);
        continue;
      }
      if (verdict === 'warn') sum.bigVideos++;
      const poster = findPoster(places, item, timeline);
      small = 2 * (poster ? sizeOf(poster) : 0) || IC_VIDEO_FLOOR_EST;
      sum.videos++;
    } else sum.photos++;
    const need = (tiers.orig ? 0 : size) + (tiers.px && tiers.tile ? 0 : small);
    sum.bytes += need;
    if (need) sum.count++;
  }
  return sum;
}

function sizeOf(file: string): number {
  return statSync(file, { throwIfNoEntry: false })?.size ?? 0;
}

async function listed({ ask }: Pick<MediaContext, 'ask'>): Promise<ReadonlySet<string> | null> {
  try {
    const answer = await listMedia(ask);
    return answer.ok ? new Set(answer.eventIds) : null;
  } catch (error) {
    if (error instanceof AccountLeft) throw error;
    return null;
  }
}
