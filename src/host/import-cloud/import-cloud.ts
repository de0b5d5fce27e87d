// An archive machine keeps what is imported there to itself until a parent presses Send.

import type { importCloud, ImportSize } from '../../shared/bridge/import-cloud';
import type { Handlers } from '../../shared/bridge/table';
import type { Failure } from '../../shared/result';
import { answering } from '../relay/failure';
import { IC_VIDEO_LIMITS } from '../runs/media-sizes';
import { _icUsage } from '../runs/reservation';
import { _icFolderPlan, readerOf } from './folder-plan';
import { _icMeasure } from './measure';
import { isWaiting } from './run-record';
import { lacksStill } from './posters';
import { createRunner, NO_SUCH_RUN, NO_TIMELINE, type RunOptions } from './run';
import { _icSummary } from './summary';
import { _icEvidence, keepsOf, timelineReader } from './timeline';

export { createImportRuns } from './runs';

export function importCloudChannels(options: RunOptions): Handlers<typeof importCloud> {
  const { binding, runs, archive, dataDir, _archiveRelayCtx } = options;
  // One runner serves all the channels below, because it keeps in memory which runs are under way.
  // A pause through a second runner would not find a run that this one had started.
  const runner = createRunner(options);

  // Asks at each call whether this is an archive machine, so a change of role counts at once.
  // Pause and status go without it and answer on other computers too.
  function onArchive<Answer>(act: () => Promise<Answer>) {
    return answering<Answer | { ok: false; skipped: 'not-archive' }>(binding, async () =>
      binding._isArchiveOnly() ? act() : { ok: false, skipped: 'not-archive' },
    );
  }

  // A rehearsal of a run: it applies the same checks in the same order, but gives `_icMeasure`
  // neither `mark` nor `hold`, so what it finds is counted and not written into the run.
  async function size(runId: unknown): Promise<ImportSize | Failure> {
    const run = runs._icLoad(runId);
    if (!run) return NO_SUCH_RUN;
    const ctx = _archiveRelayCtx();
    const timeline = timelineReader(dataDir)();
    if (!timeline) return NO_TIMELINE;
    const wouldHold: ImportSize['wouldHold'] = {};
    const keeps = keepsOf(dataDir, readerOf(ctx));
    // An item counts under its first reason only, and one with a reason is not measured. So no
    // item can be in both `wouldHold` and `bytes`.
    const fit = run.items.filter(isWaiting).filter((item) => {
      const reason = _icEvidence(runs, run, item, timeline, keeps) ?? lacksStill(archive, item, timeline);
      if (reason) wouldHold[reason] = (wouldHold[reason] ?? 0) + 1;
      return !reason;
    });
    // Only queued items are measured. One in state `media` passes the filter above but adds
    // nothing here, as its files have landed.
    const { bytes, count, photos, videos, bigVideos, held } = await _icMeasure(ctx, archive, fit, timeline);
    // Added to what is there, since both passes may find the same reason: 2 from above and 1 from
    // here make 3.
    for (const [reason, n = 0] of Object.entries(held) as [keyof typeof held, number?][])
      wouldHold[reason] = (wouldHold[reason] ?? 0) + n;
    const { vis, folderOrigin, hold, waits, lane } = await _icFolderPlan(
      ctx,
      dataDir,
      run,
      runs._icLoadAll(),
    );
    return {
      ok: true,
      runId: run.runId,
      bytes,
      count,
      photos,
      videos,
      bigVideos,
      wouldHold,
      folder: run.folder,
      folderVis: vis,
      folderOrigin,
      hold,
      waits,
      privateLane: lane.priv,
      usage: await _icUsage(ctx),
      limits: IC_VIDEO_LIMITS,
      summary: _icSummary(run),
    };
  }

  return {
    'import:cloud-run': ({ runId, retryHeld }) => onArchive(() => runner._icRun(runId, retryHeld === true)),

    'import:cloud-pause': ({ runId }) =>
      answering(binding, async () => {
        const run = runs._icLoad(runId);
        if (!run) return NO_SUCH_RUN;
        // True means only that the run was told. It still finishes the item on its way and writes
        // its own state when it stops.
        if (runner.pause(run)) return { ok: true, pausing: true } as const;
        // Not under way, so the record is changed directly. A finished run stays `done`.
        if (run.state !== 'done') {
          runs._icWrite(run, { r: { state: 'paused', paused: true } });
          runs._icCompact(run);
        }
        return _icSummary(run);
      }),

    'import:cloud-resume': () =>
      onArchive(async () => {
        const account = binding.link()?.account;
        const answers = [];
        for (const run of runs._icLoadAll()) {
          const isUnfinished = run.state === 'running' || run.state === 'interrupted';
          // What was sent to one family never goes on by itself to another.
          const isOurs = run.account === undefined || run.account === account;
          // One after the other, as each call resolves only once its run stops. Paused runs are
          // left for a parent to start.
          if (isUnfinished && isOurs) answers.push(await runner._icRun(run.runId));
        }
        return { ok: true, runs: answers } as const;
      }),

    'import:cloud-status': ({ runId }) =>
      answering(binding, async () => {
        if (!runId) return { ok: true, runs: runs._icLoadAll().map(_icSummary) } as const;
        const run = runs._icLoad(runId);
        return run ? { ..._icSummary(run), pausing: runner.isPausing(run) } : NO_SUCH_RUN;
      }),

    'import:cloud-size': ({ runId }) => onArchive(() => size(runId)),
  };
}
