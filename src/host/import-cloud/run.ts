// A run: it looks at what may still go, has the relay keep room, and sends. Each step is written down at once, so it may
// stop anywhere and go on from there.

import type { HoldReason, ImportRunAnswer } from '../../shared/bridge/import-cloud';
import { inWords } from '../core/failures';
import type { Host } from '../core/host';
import type { Binding } from '../relay/binding';
import type { ArchiveRelayCtx, MediaContext } from '../relay/media/context';
import { quietly } from '../core/quietly';
import { reserve } from '../runs/reservation';
import { _icFolderPlan, readerOf, type Lane } from './folder-plan';
import { _icMeasure } from './measure';
import { isQueued, isWaiting, TIERS, type ImportRun, type KnownItem } from './run-record';
import { endRun, sendAll, type Ended, type SendingOptions } from './send-all';
import { _icSummary, isRetryable } from './summary';
import { _icEvidence, keepsOf, timelineReader, type Keeps, type Timeline } from './timeline';

export interface RunOptions extends SendingOptions, Pick<Host, 'log'> {
  binding: Binding;
  _archiveRelayCtx: ArchiveRelayCtx;
}

export interface Runner {
  /** Resolves once the run stops. */
  _icRun(runId: unknown, retryHeld?: boolean): Promise<ImportRunAnswer>;
  /** Lets the item that is on its way go first. False when the run isn't under way. */
  pause(run: ImportRun): boolean;
  isPausing(run: ImportRun): boolean;
}

interface Call {
  ctx: MediaContext;
  run: ImportRun;
  retryHeld: boolean;
  timeline: () => Timeline;
  isPausing: () => boolean;
}

export const NO_SUCH_RUN = { ok: false, error: 'no such import run' } as const;
export const NO_TIMELINE = { ok: false, error: 'mac-timeline-unreadable' } as const;

export function createRunner(options: RunOptions): Runner {
  const { binding, _archiveRelayCtx, runs, archive, dataDir, log } = options;
  const underWay = new Set<ImportRun>();
  const pausing = new Set<ImportRun>();
  const isPausing = (run: ImportRun) => pausing.has(run);
  /** By the folder that they go into. */
  const turns = new Map<string, Promise<unknown>>();
  /** Of those that wait for their turn. */
  const stopWaiting = new Map<ImportRun, () => void>();

  /** The twenty ZIPs of an export are sent with one press. Together they would share a home's line, and each be too slow. */
  async function inTurn<T>(run: ImportRun, act: () => Promise<T>): Promise<T> {
    const before = turns.get(run.folder.id);
    const pause = new Promise<void>((resolve) => void stopWaiting.set(run, resolve));
    const own = Promise.race([isPausing(run) || before, pause]).then(act);
    turns.set(run.folder.id, Promise.allSettled([before, own]));
    return own;
  }

  async function _icRun(runId: unknown, retryHeld = false): Promise<ImportRunAnswer> {
    const run = runs._icLoad(runId);
    if (!run) return NO_SUCH_RUN;
    if (underWay.has(run)) return { ok: true, busy: true, runId: run.runId };
    if (!retryHeld && (run.state === 'done' || run.state === 'held')) return _icSummary(run);
    const ctx = _archiveRelayCtx();
    const readTimeline = timelineReader(dataDir);
    let known = readTimeline();
    if (!known) return NO_TIMELINE;

    underWay.add(run);
    let failure: { ok: false; error: string } | undefined;
    try {
      begin(run, retryHeld);
      const timeline = () => (known = readTimeline() ?? known!);
      failure = await send({ ctx, run, retryHeld, timeline, isPausing: () => isPausing(run) });
    } catch (error) {
      log('import-cloud', error);
      quietly(() => runs._icWrite(run, { r: { state: 'interrupted', reason: 'error' } }));
      failure = { ok: false, error: inWords(error) };
    }
    // One that was interrupted goes on by itself, also against the wish of a parent.
    if (isPausing(run) && run.state === 'interrupted')
      quietly(() => runs._icWrite(run, { r: { state: 'paused', reason: 'paused', paused: true } }));
    underWay.delete(run);
    pausing.delete(run);
    stopWaiting.delete(run);
    quietly(() => runs._icCompact(run));
    return failure ? { ..._icSummary(run), ...failure } : _icSummary(run);
  }

  function begin(run: ImportRun, retryHeld: boolean): void {
    const { account } = binding.link()!;
    if (run.account !== undefined && run.account !== account) {
      // Nothing of it lies on the relay of another family.
      change(run, run.items.filter(isWaiting), { st: 'queued', tiers: {} });
      runs._icWrite(run, { r: { plan: null, folderSent: 0, folderOffered: false } });
    }
    if (retryHeld) change(run, run.items.filter(isRetryable), { st: 'queued', reason: null });
    runs._icWrite(run, { r: { state: 'running', reason: null, paused: false, account } });
  }

  function change(run: ImportRun, items: readonly KnownItem[], p: Partial<KnownItem>): void {
    if (items.length) runs._icWrite(run, { i: items.map(({ id }) => run.at.get(id)!), p });
  }

  /** Answers what went wrong before anything could be sent, for the parent who pressed Send. */
  async function send(call: Call): Promise<{ ok: false; error: string } | undefined> {
    const { ctx, run, timeline } = call;
    holdUnfit(run, timeline(), keepsOf(dataDir, readerOf(ctx)));
    const { vis, folderOrigin, hold, waits, lane } = await _icFolderPlan(
      ctx,
      dataDir,
      run,
      runs._icLoadAll(),
    );
    runs._icWrite(run, { r: { folderVis: vis, folderOrigin } });
    if (waits) runs._icWrite(run, { r: { state: 'interrupted', reason: 'folder-coming' } });
    if (waits) return undefined;
    if (hold) return endRun({ ctx, run, runs }, { stop: hold });

    return inTurn(run, () => upload(call, lane));
  }

  async function upload(call: Call, lane: Lane): Promise<{ ok: false; error: string } | undefined> {
    const { ctx, run, retryHeld, timeline } = call;
    if (isPausing(run)) return endRun({ ctx, run, runs }, { stop: 'paused' });
    const measured = await _icMeasure(ctx, archive, run.items, timeline(), {
      mark: (item, t) => runs._icWrite(run, { i: run.at.get(item.id)!, t }),
      hold: (item, reason) => runs._icHold(run, item, reason),
    });
    const isReserved = run.plan?.reserveId && run.plan.expiresAt > ctx.now();
    const lacksMedia = run.items.some((item) => isQueued(item) && !TIERS.every((tier) => item.tiers[tier]));
    let ended: Ended | undefined;
    if (lacksMedia && measured.bytes && (retryHeld || !isReserved)) {
      const reserved = await reserve(ctx, run.runId, measured);
      if ('error' in reserved) {
        runs._icWrite(run, { r: { state: 'interrupted', reason: reserved.reason } });
        return { ok: false, error: reserved.error };
      }
      if ('plan' in reserved) runs._icWrite(run, { r: { plan: reserved.plan } });
      else ended = reserved;
    }
    return endRun({ ctx, run, runs }, await sendAll({ ...options, ...call, lane }, ended));
  }

  /** What a parent deleted, moved or hid since it was imported stays here. */
  function holdUnfit(run: ImportRun, timeline: Timeline, keeps: Keeps): void {
    const unfit = new Map<HoldReason, KnownItem[]>();
    for (const item of run.items.filter(isWaiting)) {
      const reason = _icEvidence(runs, run, item, timeline, keeps);
      if (!reason) continue;
      if (!unfit.get(reason)?.push(item)) unfit.set(reason, [item]);
    }
    for (const [reason, items] of unfit) runs._icHold(run, items, reason);
  }

  return {
    _icRun,
    pause(run) {
      if (!underWay.has(run)) return false;
      pausing.add(run);
      stopWaiting.get(run)?.();
      return true;
    },
    isPausing,
  };
}
