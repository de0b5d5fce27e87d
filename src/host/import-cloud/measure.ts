// How much a run has to upload. The same count tells a parent the size, and is what the relay keeps free for it.

import { statSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import type { HeldCounts, HoldReason } from '../../shared/bridge/import-cloud';
import type { Places } from '../archive/places';
import type { MediaContext } from '../relay/media/context';
import { listedMedia } from '../runs/listed-media';
import { _icVideoVerdict, IC_TIER_EST, IC_VIDEO_FLOOR_EST } from '../runs/media-sizes';
import { tierKeys } from '../runs/tier-keys';
import { findPoster } from './posters';
import { isQueued, TIERS, type KnownItem, type RunItem, type Tiers } from './run-record';
import type { Timeline } from './timeline';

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
  const onRelay = await listedMedia(ctx);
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
    const size = places.insideData(item.path)
      ? await stat(item.path).then(
          (file) => file.size,
          () => null,
        )
      : null;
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
