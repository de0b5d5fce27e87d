// What a parent is told of a run, at any moment of it.

import type { HeldCounts, ImportRunSummary } from '../../shared/bridge/import-cloud';
import { IC_VIDEO_LIMITS } from '../runs/media-sizes';
import type { ImportRun, KnownItem, RunItem } from './run-record';

const RETRYABLE =
  /^(over-cap|refused-\d+|no-poster|too-big|video-not-yet|admin-only-folder|existing-folder|folder-not-on-phones)$/;

export function isRetryable(item: RunItem): item is KnownItem {
  const { id, st, reason } = item;
  return id !== null && st === 'held' && RETRYABLE.test(reason ?? '');
}

export function _icSummary(run: ImportRun): ImportRunSummary {
  const { items, plan, reason, folderVis, folderOrigin, refusal } = run;
  const counts = { queued: 0, media: 0, sent: 0, held: 0 };
  const held: HeldCounts = {};
  const kinds = { photos: 0, videos: 0 };
  const sentKinds = { photos: 0, videos: 0 };
  const bytes = { done: 0, total: 0 };
  for (const item of items) {
    const kind = item.kind === 'video' ? 'videos' : 'photos';
    kinds[kind]++;
    counts[item.st]++;
    if (item.st === 'sent') sentKinds[kind]++;
    if (item.st === 'held') {
      const why = item.reason ?? 'unknown';
      held[why] = (held[why] ?? 0) + 1;
    }
    // What the whole run is held for is still ahead of it, and not nothing.
    if (item.st !== 'held' || (run.state === 'held' && item.reason === reason)) {
      const size = item.size || 0;
      bytes.total += size;
      if (item.tiers.orig) bytes.done += size;
    }
  }
  return {
    ok: true,
    runId: run.runId,
    state: run.state,
    reason: reason ?? null,
    folder: run.folder,
    folderVis: folderVis ?? null,
    folderOrigin: folderOrigin ?? null,
    createdAt: run.createdAt ?? null,
    paused: Boolean(run.paused),
    plan: plan ?? null,
    refusal: refusal ?? null,
    counts,
    held,
    retryable: items.filter(isRetryable).length,
    ledger: run.sent.size,
    ...kinds,
    bigVideos: items.filter(({ kind, big }) => kind === 'video' && big).length,
    sentKinds,
    bytes,
    limits: IC_VIDEO_LIMITS,
    orphans: items.flatMap(({ orphanTiers }) => orphanTiers ?? []),
  };
}
