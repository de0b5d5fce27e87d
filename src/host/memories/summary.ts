// What the page is told of a run: its one record, made anew from the journal and from what is known only now.

import type {
  MissingMemories,
  QueuedPart,
  QueueHead,
  SnapBuffer,
  SnapSummary,
} from '../../shared/bridge/snap-run';
import type { AutoStatus } from '../../shared/bridge/snap-window';
import type { Engine } from './tools/engine';
import { isStreamPart, type MissingRows, type SnapRun, SR_RETRYABLE } from './tools/records';
import { _srDownloading, _srModeNow, _srOrd } from './tools/room';
import { goneAt, standingOf } from './standing';
import { isInVain } from './stream/in-vain';
import { _srHeadOf } from './stream/part-queue';
import { _srCapSay } from './tools/words';

export interface SummaryOptions extends Engine {
  /** Whether the computer is being kept awake for a run. */
  readonly isKeptAwake: (runId: string) => boolean;
  /** Whether a parent has asked a run to pause that hasn't come to rest yet. */
  readonly isPausing: (runId: string) => boolean;
}

/** Writes nothing. */
export function _srSummary(options: SummaryOptions, run: SnapRun): SnapSummary {
  const counts: SnapSummary['counts'] = { queued: 0, media: 0, sent: 0, held: 0, dup: 0 };
  const held: SnapSummary['held'] = {};
  const sentKinds = { photos: 0, videos: 0 };
  const bytes = { done: 0, total: 0, over: 0, left: 0 };
  const dups = { already: 0, repeats: 0 };
  const sentOf = new Map<number, number>();
  let [withCaption, ovMiss, capFail, retryable] = [0, 0, 0, 0];

  for (const item of run.items) {
    const { st, reason } = item;
    const size = item.size + (item.ov?.size ?? 0);
    counts[st] = (counts[st] ?? 0) + 1;
    if (st === 'queued') bytes.left += size;
    // All of these are left out at once, when a pass begins.
    else if (reason !== 'already-sent') bytes.over += size;
    if (st === 'dup') {
      // An item's number: this export held it twice.
      dups[reason === 'already-sent' || typeof item.dupOf === 'string' ? 'already' : 'repeats']++;
      if (item.ovMiss) ovMiss++;
      continue;
    }
    bytes.total += size;
    if (st === 'media' || st === 'sent') bytes.done += size;
    if (st === 'held') {
      held[reason ?? 'unknown'] = (held[reason ?? 'unknown'] ?? 0) + 1;
      if (SR_RETRYABLE(reason)) retryable++;
    }
    if (st !== 'sent') continue;
    sentKinds[item.kind === 'video' ? 'videos' : 'photos']++;
    sentOf.set(item.pt, (sentOf.get(item.pt) ?? 0) + 1);
    if (item.cap) withCaption++;
    if (item.ovMiss) ovMiss++;
    if (item.capFail) capFail++;
  }

  return {
    ok: true,
    runId: run.runId,
    kind: 'stream',
    state: run.state,
    reason: run.reason ?? null,
    stands: standingOf(options, run),
    closed: Boolean(run.closedAt),
    paused: run.paused,
    pausing: options.isPausing(run.runId),
    autoPaused: run.autoPaused ?? null,
    folder: run.folder,
    folderVis: 'custom',
    parts: run.parts.map(({ path, kind, st, reason }) => ({ path, kind, st, reason: reason ?? null })),
    counts,
    held,
    sentKinds,
    withCaption,
    bytes,
    source: run.source ?? 'files',
    dates: Boolean(run.jsonFrom),
    dups,
    ovMiss,
    capFail,
    match: run.match ?? null,
    missing: run.missing && missingOf(run.missing),
    plan: run.plan ?? null,
    refusal: run.refusal ?? null,
    disk: run.disk ?? null,
    keptAwake: options.isKeptAwake(run.runId),
    retryable,
    ...(run.mode === 'stream' && streamFacts(options, run, sentOf)),
  };
}

const DATES_MAX = 50;

function missingOf(missing: MissingRows): MissingMemories {
  return {
    ...missing,
    note: 'missing from this export',
    likely: 'a part of the export that was never downloaded — a Snapchat download link expires within hours',
    dates: missing.dates.slice(0, DATES_MAX),
  };
}

function streamFacts(options: SummaryOptions, run: SnapRun, sentOf: ReadonlyMap<number, number>) {
  const simFreeTotal = options._srSimTotal();
  const window = options._srAutoInfo(run.runId);
  const head = _srHeadOf(options, run);
  return {
    mode: 'stream',
    windowOpen: Boolean(run.windowOpen),
    goneAt: goneAt(options, run),
    autoFinish: run.autoFinish ?? null,
    queue: queueOf(run, sentOf),
    buffer: bufferOf(options, run),
    head: head && headOf(head, head.ask ? (window?.stopped?.reason ?? null) : null),
    auto: window && autoOf(window),
    dryRun: simFreeTotal === null ? null : { simFreeTotal },
  } satisfies Partial<SnapSummary>;
}

function queueOf({ parts }: SnapRun, sentOf: ReadonlyMap<number, number>): QueuedPart[] {
  const inOrder = parts.filter(isStreamPart).toSorted((a, b) => compare(_srOrd(a), _srOrd(b)));
  return inOrder.map((part) => ({
    n: part.num,
    label: part.label,
    st: part.st,
    reason: part.reason ?? null,
    received: part.received,
    total: part.total,
    resumeAt: part.resumeAt ?? 0,
    capMode: part.capMode ?? null,
    clicks: part.clicks,
    presses: part.presses ?? 0,
    listed: Boolean(part.listed),
    inVain: isInVain(part),
    doneAt: part.doneAt ?? 0,
    sent: sentOf.get(part.pt) ?? 0,
  }));
}

function bufferOf(options: SummaryOptions, run: SnapRun): SnapBuffer {
  const { SNAP_BUFFER_MAX, SR_KA_BUDGET } = options.tuning;
  const buffer = options._srBufs.get(run.runId);
  const mode = _srModeNow(options, run);
  const downloading = _srDownloading(run);
  return {
    max: options._srCapOf(buffer),
    base: SNAP_BUFFER_MAX,
    mode,
    downloading,
    say: mode && _srCapSay(options.platform, SNAP_BUFFER_MAX, mode, downloading),
    capMax: buffer?.capMax ?? 0,
    used: buffer?.bytes ?? 0,
    peak: buffer?.peak ?? 0,
    over: buffer?.over ?? 0,
    keepAlives: buffer?.ka ?? 0,
    kaBudget: SR_KA_BUDGET,
  };
}

function headOf(head: Omit<QueueHead, 'autoStop'>, autoStop: string | null): QueueHead {
  const { n, st, reason, ask, room, wait, auto } = head;
  return { n, st, reason, ask, room, wait, auto, autoStop };
}

function autoOf({ on, phase, stopped, everListed, parts, presses }: AutoStatus): SnapSummary['auto'] {
  return { on, phase, stopped, everListed, parts, presses };
}

/** Two that have no number keep their order. */
function compare(a: number, b: number): number {
  return a === b ? 0 : a - b;
}
