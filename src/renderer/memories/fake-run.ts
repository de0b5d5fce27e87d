// A run of memories for tests: in the middle of its third part, with the window open.

import type { QueuedPart, QueueHead, SnapSummary } from '../../shared/bridge/snap-run';
import type { SnapClick, SnapWindowStatus } from '../../shared/bridge/snap-window';

export const GB = 1e9;

export function part(n: number | null, st: QueuedPart['st'], more: Partial<QueuedPart> = {}): QueuedPart {
  return {
    n,
    label: n === null ? null : `mydata~1-${n}`,
    st,
    reason: null,
    received: 0,
    total: 2 * GB,
    resumeAt: 0,
    capMode: null,
    clicks: 1,
    presses: 0,
    listed: true,
    inVain: false,
    doneAt: 0,
    sent: 0,
    ...more,
  };
}

export function head(more: Partial<QueueHead>): QueueHead {
  return {
    n: 4,
    st: 'needs-click',
    reason: 'not-yet',
    ask: false,
    room: true,
    wait: null,
    auto: false,
    autoStop: null,
    ...more,
  };
}

export const auto: NonNullable<SnapSummary['auto']> = {
  on: true,
  phase: 'ready',
  stopped: null,
  everListed: true,
  parts: 9,
  presses: 3,
};

export const run: SnapSummary = {
  ok: true,
  runId: 'sr-2',
  kind: 'stream',
  state: 'running',
  reason: null,
  stands: 'goes-on',
  closed: false,
  paused: false,
  pausing: false,
  autoPaused: null,
  folder: { id: 'f1', name: 'Snapchat' },
  folderVis: 'custom',
  parts: [],
  counts: { queued: 40, media: 0, sent: 3412, dup: 118, held: 2 },
  held: { 'too-big': 2 },
  sentKinds: { photos: 3000, videos: 412 },
  withCaption: 0,
  bytes: { done: 9.6 * GB, total: 10 * GB, over: 12 * GB, left: 0.4 * GB },
  source: 'window',
  dates: true,
  dups: { already: 118, repeats: 0 },
  ovMiss: 0,
  capFail: 0,
  match: null,
  missing: null,
  plan: null,
  refusal: null,
  disk: null,
  keptAwake: true,
  retryable: 0,
  mode: 'stream',
  windowOpen: true,
  autoFinish: null,
  queue: [
    part(1, 'done'),
    part(2, 'done'),
    part(3, 'streaming', { received: 1.4 * GB }),
    part(4, 'queued'),
    part(5, 'queued'),
    ...[6, 7, 8, 9].map((n) => part(n, 'needs-click', { reason: 'not-yet' })),
  ],
  buffer: {
    max: 1.5 * GB,
    base: 1.5 * GB,
    mode: 'full',
    downloading: true,
    say: null,
    capMax: 0,
    used: 0,
    peak: 0,
    over: 0,
    keepAlives: 0,
    kaBudget: 0,
  },
  head: head({ n: 3, st: 'streaming', reason: null }),
  auto,
  dryRun: null,
};

export function click(n: number, more: Partial<SnapClick>): SnapClick {
  return {
    n,
    name: `mydata~1-${n}.zip`,
    part: n,
    label: null,
    st: 'starting',
    reason: null,
    total: 0,
    at: 0,
    ...more,
  };
}

export const openWindow: SnapWindowStatus = {
  open: true,
  runId: 'sr-2',
  partition: null,
  persistent: true,
  parts: { clicked: 0 },
  clicks: [],
  lastClick: null,
  needsClick: [],
  blockedHosts: [],
  auto: { ...auto, log: [] },
};
