// Runs whose parts come one click at a time through the download window, and the sign-in that each of them keeps.

import { mkdirSync } from 'node:fs';
import type { SnapWindowAnswer } from '../../shared/bridge/snap-window';
import type { Failure } from '../../shared/result';
import { isOfAccount, newRunId } from './tools/journal';
import { newRun } from './new-run';
import type { SnapRun } from './tools/records';
import type { RunLoop } from './run-loop';
import { isOver, standingOf } from './standing';
import { step } from './states';
import { NO_WINDOW } from './window/no-window';
import { PARTITION_DIR_RE } from './window/sign-ins';
import type { SnapWindow } from './window/snap-window';
import { namesIn } from './tools/work-folders';

export interface WindowRunsOptions {
  loop: RunLoop;
  /** Makes the window's object with its first use. */
  _snapWinEnsure: () => SnapWindow;
  /** The one that is there. */
  snapWindow: () => SnapWindow | null;
  partitionsDir: string;
  /** The family's, as far as this computer is in one. */
  account: () => string | undefined;
}

const DAY = 24 * 60 * 60 * 1000;

export function createWindowRuns({
  loop,
  _snapWinEnsure,
  snapWindow,
  partitionsDir,
  account,
}: WindowRunsOptions) {
  const { _srLoad, _srLoadAll, _srBegin, _srWrite, _srKick, _srLog, summaryOf, now, tuning } = loop;
  let opening: Promise<SnapWindowAnswer | Failure> | null = null;

  function _snapWinStatus(): SnapWindowAnswer {
    const window = snapWindow()?.status() ?? NO_WINDOW;
    const run = window.runId === null ? null : _srLoad(window.runId);
    return { ok: true, window, run: run && summaryOf(run) };
  }

  function _srSignInLive(run: SnapRun): boolean {
    // It isn't kept any longer because the window is open.
    return run.source === 'window' && run.state !== 'held' && !isOver(standingOf(loop, run, false));
  }

  /** Deletes the sign-ins of runs that are over, gone or old. Answers how many. */
  async function _srSweepSignIns(): Promise<number> {
    let deleted = 0;
    for (const name of namesIn(partitionsDir)) {
      if (!PARTITION_DIR_RE.test(name)) continue;
      const runId = name.slice('snap-'.length);
      const run = _srLoad(runId);
      if (run && _srSignInLive(run)) continue;
      if (!(await _snapWinEnsure().forgetPartition(runId))) continue;
      deleted++;
      const days = Math.round(tuning.SR_SIGNIN_MAX_MS / DAY);
      _srLog(`sign-in for ${runId} deleted (its run ended, is gone, or is ${days} days old)`);
    }
    return deleted;
  }

  function _srCreateWindowRun(): SnapRun {
    mkdirSync(loop.SNAP_PARTS, { recursive: true });
    const createdAt = now();
    const run = newRun(loop, newRunId(createdAt), createdAt, {
      source: 'window',
      mode: 'stream',
      rows: null,
      windowOpen: true,
      state: 'awaiting-parts',
    });
    _srBegin(run);
    return run;
  }

  /** The run that a parent means; without one the newest whose sign-in still holds. A new one for what is over. */
  function runFor(runId: string | undefined): SnapRun | null {
    const isOurs = (run: SnapRun) => isOfAccount(run, account());
    const live = () => _srLoadAll().filter((run) => _srSignInLive(run) && isOurs(run));
    const wanted = runId
      ? _srLoad(runId)
      : live()
          .toSorted((a, b) => a.createdAt - b.createdAt)
          .at(-1);
    if (runId && wanted?.source !== 'window') return null;
    const isOpen = wanted && wanted.state !== 'done' && wanted.state !== 'held' && isOurs(wanted);
    return isOpen ? wanted : _srCreateWindowRun();
  }

  async function open(runId: string | undefined): Promise<SnapWindowAnswer | Failure> {
    const window = _snapWinEnsure();
    if (window.status().open) {
      window.show();
      return _snapWinStatus();
    }
    const run = runFor(runId);
    if (!run) return { ok: false, error: 'no such window run' };
    loop._srSweepParts();
    await _srSweepSignIns().catch(() => 0);
    _srWrite(run, { r: step(run, 'window-opens') });
    const opened = await window.open(run.runId, _srSignInLive(run));
    if (!opened.ok) return opened;
    _srKick(run.runId);
    return _snapWinStatus();
  }

  return {
    _snapWinStatus,
    _srSweepSignIns,

    /** A second click while it opens is the same wish. */
    open(runId?: string): Promise<SnapWindowAnswer | Failure> {
      opening ??= open(runId).finally(() => void (opening = null));
      return opening;
    },

    /** A parent has all that they wanted: the sign-in goes. */
    async close(): Promise<SnapWindowAnswer> {
      const window = snapWindow();
      const run = window?.runId && _srLoad(window.runId);
      // Before the window closes: the pass that this begins sends what else would wait for the next part.
      if (run && run.source === 'window' && !run.signInEndedAt)
        _srWrite(run, { r: { signInEndedAt: now() } });
      await window?.close({ end: true });
      return _snapWinStatus();
    },
  };
}
