// One run at a time sends, pass by pass, until the family has all of it. However a pass ends, the journal says where the next
// one begins, and who may begin it.

import type { SnapPass, SnapSummary } from '../../shared/bridge/snap-run';
import type { Shell } from '../../shell/index';
import { inWords } from '../core/failures';
import type { Binding } from '../relay/binding';
import type { ArchiveRelayCtx } from '../relay/media/context';
import { listedMedia } from '../runs/listed-media';
import { quietly } from '../core/quietly';
import { enterAccount, holdWaiting, leaveOutSent, markLanded, takeUpHeld } from './before-sending';
import { _srNamespace } from './upload/content-id';
import type { Engine } from './tools/engine';
import { canGoOn, filesPass } from './files-pass';
import { isOfAccount } from './tools/journal';
import { _srNoUrl } from './tools/links';
import type { Passing, PauseReason } from './tools/pass-tools';
import type { SnapRun } from './tools/records';
import { createReporting, type ReportingOptions, type Reports } from './reporting';
import { isOver, standingOf } from './standing';
import { type Ended, QUIT, settle, step } from './states';
import { createStayingAwake, type Rest } from './staying-awake';
import { _srStreamPass } from './stream/stream-pass';
import { isDiskFull } from './upload/upload-failure';

export interface RunLoopOptions
  extends Pick<ReportingOptions, 'setBadge'>, Pick<Passing, 'archive' | '_srOcr'> {
  engine: Engine;
  binding: Binding;
  _archiveRelayCtx: ArchiveRelayCtx;
  shell: Pick<Shell, 'power' | 'onQuitBegin'>;
  /** Hears of a run of the window that is over. */
  runEnded: (runId: string, state: string) => void;
}

export interface Starting {
  /** Also takes up what was held. */
  retryHeld?: boolean;
  /** A parent asks for it: only they lift their own pause, and take a run along to another family. */
  person?: boolean;
}

/** To be asked after `binding.ready()`. */
export interface RunLoop extends Reports {
  /** Answers once the pass has ended. */
  readonly _srRun: (runId: string, starting?: Starting) => Promise<SnapPass>;
  /** Begins a pass now, or right after the one that is under way. */
  readonly _srKick: (runId: string) => void;
  /** The run that is sending stops at its next memory. */
  readonly _srPause: (run: SnapRun) => SnapSummary | { ok: true; pausing: true };
  /** Every run, once those are known whose window or pass has ended with the app. */
  readonly runsNow: () => readonly SnapRun[];
  /** Goes on with every run that was cut off. */
  readonly _srResume: () => Promise<SnapPass[]>;
  readonly pauseRequest: (runId: string) => PauseReason | null;
  /** The download window of a run was closed. */
  readonly _srWindowClosed: (runId: string) => void;
}

export const NOT_ARCHIVE = { ok: false, skipped: 'not-archive' } as const;
export const NO_SUCH_RUN = { ok: false, error: 'no such snapchat run' } as const;
const CLOSING = {
  ok: false,
  error: 'Kinhaven is closing. The memories go on when you open it again.',
} as const;

/** The pass that is under way. */
interface Active {
  run: SnapRun;
  pause: PauseReason | null;
  /** The pass has heard of it, and ends. */
  isPausing: boolean;
}

export function createRunLoop(options: RunLoopOptions): RunLoop {
  const { engine, binding, shell, archive, _srOcr } = options;
  const { _srLoad, _srLoadAll, _srWrite, _srCompact, _srWorkClean, _srLog, snapWindow } = engine;
  /** Begin once the pass that is under way has ended. */
  const _srKickPending = new Map<string, Starting>();
  let _srActive: Active | null = null;
  let isQuitting = false;
  shell.onQuitBegin(() => void (isQuitting = true));

  const _srAwake = createStayingAwake(shell.power, {
    rests(reason) {
      if (_srActive) _srActive.pause ??= reason;
    },
    resumes(reason) {
      if (_srActive?.pause === reason && !_srActive.isPausing) _srActive.pause = null;
      if (!_srActive) _srAutoContinue(reason);
    },
  });
  const reports = createReporting(engine, {
    setBadge: options.setBadge,
    isKeptAwake: (runId) => _srActive?.run.runId === runId && _srAwake.isHeld(),
    isPausing: (runId) => _srActive?.run.runId === runId && _srActive.pause === 'person',
  });
  const { summaryOf, _srProgress } = reports;
  const sayDryRun = dryRunLog(engine);

  async function _srRun(
    runId: string,
    { retryHeld = false, person = false }: Starting = {},
  ): Promise<SnapPass> {
    if (isQuitting) return CLOSING;
    if (!binding._isArchiveOnly()) return NOT_ARCHIVE;
    const run = _srLoad(runId);
    if (!run) return NO_SUCH_RUN;
    if (_srActive?.run === run) return { ok: true, busy: true, runId };
    if (_srActive) {
      if (person) _srKickPending.set(runId, { retryHeld, person });
      return {
        ok: false,
        busy: true,
        error: 'another snapchat run is sending',
        active: _srActive.run.runId,
      };
    }
    const link = binding.link();
    const hasEnded = run.state === 'done' || run.state === 'held';
    const isParents = (run.paused && !run.autoPaused) || !isOfAccount(run, link?.account);
    if ((hasEnded && !retryHeld) || (isParents && !person)) return summaryOf(run);
    if (!link?.key) return { ok: false, error: 'Relay not paired' };

    const current: Active = { run, pause: null, isPausing: false };
    _srActive = current;
    let failure: string | undefined;
    try {
      _srAwake.hold();
      failure = await pass(current, link.account, retryHeld);
    } catch (error) {
      _srLog(error instanceof Error ? (error.stack ?? error.message) : String(error));
      failure = _srNoUrl(inWords(error));
      const isFull = isDiskFull(error);
      quietly(() =>
        settle(engine, run, isFull ? { stop: 'no-disk-space' } : { stop: 'interrupted', reason: 'error' }),
      );
    }
    // Their wish may have come too late for the pass, and these go on by themselves.
    if (current.pause === 'person' && (run.state === 'interrupted' || run.state === 'awaiting-parts'))
      quietly(() => settle(engine, run, { stop: 'paused' }, 'person'));
    end(run);
    const summary = summaryOf(run);
    return failure === undefined ? summary : { ...summary, ok: false, error: failure };
  }

  /** Answers what went wrong, for the parent who pressed the button. */
  async function pass(current: Active, account: string, retryHeld: boolean): Promise<string | undefined> {
    const { run } = current;
    const ctx = options._archiveRelayCtx();
    const passing: Passing = {
      ...reports,
      archive,
      _srOcr,
      ctx,
      namespace: _srNamespace(ctx.key),
      retryHeld,
      pauseRequest() {
        current.isPausing ||= current.pause !== null;
        return current.pause;
      },
    };
    sayDryRun(run);
    enterAccount(engine, run, account);
    if (retryHeld) takeUpHeld(engine, run, archive.canMakePosters);
    _srWrite(run, { r: { ...step(run, 'pass-begins'), account } });
    _srWorkClean(run);
    // The other kind tells once it knows which part it can fetch without a parent.
    if (run.mode !== 'stream') _srProgress(run);
    let ended: Ended | null = null;
    // This computer's private lane would reach archives only, and the folder is the admin's.
    if (ctx.route !== '/v1/push') ended = { stop: 'admin-only-folder' };
    else {
      leaveOutSent(engine, run);
      if (run.items.some(({ st, id }) => st === 'queued' && id))
        markLanded(engine, run, await listedMedia(ctx));
      if (run.mode === 'stream') await _srStreamPass(run, passing);
      else ended = await filesPass(run, passing);
    }
    if (run.mode !== 'stream' || ended) settle(engine, run, ended, current.pause);
    if (run.state === 'held') holdWaiting(engine, run, run.reason!);
    return ended?.failure;
  }

  function end(run: SnapRun): void {
    const { runId, state, autoPaused } = run;
    _srActive = null;
    _srAwake.release();
    quietly(() => _srWorkClean(run));
    quietly(() => _srCompact(run));
    _srProgress(run);
    if (run.source === 'window' && (state === 'done' || state === 'held')) options.runEnded(runId, state);
    // Only what paused a run ends its pause; that may have been over before the run came to rest.
    if (state === 'paused') _srKickPending.delete(runId);
    if (autoPaused && _srAwake.isResting(autoPaused)) return;
    if (autoPaused) _srKickPending.set(runId, {});
    setImmediate(() => {
      for (const [next, starting] of _srKickPending) {
        _srKickPending.delete(next);
        _srKick(next, starting);
        if (_srActive) break;
      }
    });
  }

  function _srKick(runId: string, starting: Starting = {}): void {
    if (!_srActive) void _srRun(runId, starting).catch((error: unknown) => _srLog(String(error)));
    else if (!_srKickPending.has(runId)) _srKickPending.set(runId, starting);
  }

  function _srAutoContinue(reason: Rest): void {
    const run = _srLoadAll().find(({ autoPaused }) => autoPaused === reason);
    if (run) _srKick(run.runId);
  }

  function runsNow(): readonly SnapRun[] {
    const window = snapWindow()?.status();
    const runs = _srLoadAll();
    for (const run of runs) {
      if (run.windowOpen && !(window?.open && window.runId === run.runId))
        quietly(() => _srWrite(run, { r: step(run, 'window-is-gone') }));
      if (run.state === 'running' && run !== _srActive?.run)
        quietly(() => _srWrite(run, { r: step(run, 'pass-is-gone') }));
    }
    return runs;
  }

  return {
    ...reports,
    _srRun,
    _srKick,
    runsNow,
    pauseRequest: (runId) => (_srActive?.run.runId === runId ? _srActive.pause : null),

    _srWindowClosed(runId) {
      const run = _srLoad(runId);
      // A window that closes with the app is one that the next start has to miss.
      if (isQuitting || !run?.windowOpen) return;
      _srWrite(run, { r: { windowOpen: false } });
      _srKick(runId);
    },

    _srPause(run) {
      if (_srActive?.run === run) {
        _srActive.pause = 'person';
        return { ok: true, pausing: true };
      }
      _srKickPending.delete(run.runId);
      if (run.state !== 'done') {
        _srWrite(run, { r: step(run, 'parent-pauses') });
        _srCompact(run);
      }
      return summaryOf(run);
    },

    async _srResume() {
      const isOnBattery = await shell.power.isOnBattery().catch(() => false);
      const answers: SnapPass[] = [];
      for (const run of runsNow()) {
        const isRested = run.autoPaused === 'sleep' || (run.autoPaused === 'on-battery' && !isOnBattery);
        const isCutOff =
          run.state === 'interrupted' &&
          (run.mode === 'stream' || (!run.closedAt && (run.reason === QUIT || canGoOn(run))));
        // What waited for a part that nobody will fetch any more.
        const standing = run.mode === 'stream' && run.state === 'needs-click' && standingOf(engine, run);
        const isOwed = standing && (run.rows ? isOver(standing) : standing === 'gone');
        const hasOwed = isOwed && run.items.some(({ st }) => st === 'media');
        if (isCutOff || isRested || hasOwed) answers.push(await _srRun(run.runId));
      }
      return answers;
    },
  };
}

/** Says once for each run that a smaller disk is pretended. */
function dryRunLog({ _srSimTotal, _srRealFree, _srLog }: Engine): (run: SnapRun) => void {
  const said = new Set<string>();
  return ({ runId }) => {
    const total = _srSimTotal();
    if (total === null || said.has(runId)) return;
    said.add(runId);
    const real = _srRealFree();
    const inGB = (bytes: number) => `${(bytes / 1e9).toFixed(1)} GB`;
    _srLog(
      `dry run: pretending this Mac has ${inGB(total)} free (run ${runId}; really ${real === null ? '?' : inGB(real)})`,
    );
  };
}
