// A family's Snapchat memories on their way from the service, or from files that a parent has downloaded, to the phones. Only
// the computer that keeps the family's archive does this.
//
// How a part of an export travels:
//   1. `window/`: a parent signs in, and the autopilot presses the "Download" of the part whose turn it is (`stream/part-queue`).
//      The browser fetches nothing: the link goes to `download-requests`, which queues the part in the run's journal.
//   2. `run-loop` begins a pass over the run (`stream/stream-pass`). Its one half (`stream/producer`, `stream-one`) reads the part
//      from the network entry by entry, and writes each photo and video into a file, as far as there is room.
//   3. Its other half (`stream/consumer`, `run-job`, `upload-item`) sends these files to the family's relay, several at once.
//   4. `stream/stream-flush` tells the phones of what has landed (`send-moments`), once the list in the first part has given it
//      its date and nothing drawn over it can still come.
//   5. `stream/leave-run` writes down how the pass has ended. `states` has every step of a run, `standing` says whether more comes.
// Files that a parent has downloaded are looked through by `create-run` and sent by `files-pass`, one memory after the other.

import { join } from 'node:path';
import type { snapRun } from '../../shared/bridge/snap-run';
import type { snapWindow } from '../../shared/bridge/snap-window';
import type { Handlers } from '../../shared/bridge/table';
import type { Host } from '../core/host';
import type { Ocr } from '../documents/ocr';
import { answering } from '../relay/failure';
import { _srAutoResumed, _srAutoStopped } from './asking';
import { closeRun } from './close-run';
import { _srCreate } from './create-run';
import {
  _srAutoBusy,
  _srAutoListed,
  _srAutoPressed,
  _srAutoRefused,
  _srAutoWant,
  _srClick,
} from './download-requests';
import { createEngine, type EngineOptions } from './tools/engine';
import { oneAtATime } from './upload/read-caption';
import { createRunLoop, NO_SUCH_RUN, NOT_ARCHIVE, type RunLoopOptions } from './run-loop';
import { createWindowRuns } from './window-runs';
import type { WindowEngine } from './window/engine-side';
import { createSnapWindow, type SnapWindow } from './window/snap-window';

export interface MemoriesOptions
  extends
    Pick<Host, 'dataDir' | 'userDataDir' | 'platform' | 'settings' | 'shell' | 'now' | 'log' | 'emit'>,
    Pick<EngineOptions, 'env' | 'realFree'>,
    Pick<RunLoopOptions, 'binding' | '_archiveRelayCtx' | 'archive' | 'setBadge'> {
  documents: Pick<Ocr, '_ocrImage'>;
  /** The files and folders that a parent chose or was shown. */
  offered: ReadonlySet<string>;
}

const SWEEP_MS = 6 * 60 * 60 * 1000;

export function memoriesChannels(
  options: MemoriesOptions,
): Handlers<typeof snapRun> & Handlers<typeof snapWindow> {
  const { binding, shell, offered } = options;
  const SR_PARTITIONS = join(options.userDataDir, 'Partitions');
  let _snapWin: SnapWindow | null = null;
  const engine = createEngine({ ...options, snapWindow: () => _snapWin });
  const { _srLoad, _srLog } = engine;
  const loop = createRunLoop({
    ...options,
    engine,
    _srOcr: oneAtATime(options.documents),
    runEnded: (...run) =>
      void _snapWin?.runEnded(...run).catch((error: unknown) => _srLog(`the window stays: ${String(error)}`)),
  });
  const { summaryOf } = loop;

  const forWindow: WindowEngine = {
    click: (...click) => _srClick(loop, ...click),
    windowClosed: loop._srWindowClosed,
    autoWant: (runId) => _srAutoWant(loop, runId),
    autoListed: (...listed) => void _srAutoListed(loop, ...listed),
    autoPressed: (...pressed) => _srAutoPressed(loop, ...pressed),
    autoRefused: (...refused) => _srAutoRefused(loop, ...refused),
    autoBusy: (...busy) => _srAutoBusy(loop, ...busy),
    autoStopped: (...stopped) => _srAutoStopped(loop, ...stopped),
    autoResumed: (runId) => _srAutoResumed(loop, runId),
  };
  const windows = createWindowRuns({
    loop,
    partitionsDir: SR_PARTITIONS,
    snapWindow: () => _snapWin,
    account: () => binding.link()?.account,
    _snapWinEnsure: () =>
      (_snapWin ??= createSnapWindow({
        ...options,
        partitionsDir: SR_PARTITIONS,
        engine: forWindow,
        emit: loop._snapWinEmit,
        openSiteWindow: (site) => shell.openSiteWindow(site),
      })),
  });
  setInterval(() => void windows._srSweepSignIns().catch(() => 0), SWEEP_MS).unref();

  function onArchive<Answer>(act: () => Promise<Answer>) {
    return answering<Answer | typeof NOT_ARCHIVE>(binding, async () =>
      binding._isArchiveOnly() ? act() : NOT_ARCHIVE,
    );
  }

  return {
    'snap:run-create': ({ paths }) =>
      onArchive(async () => {
        const run = await _srCreate(
          engine,
          paths.filter((path) => offered.has(path)),
        );
        return 'ok' in run ? run : summaryOf(run);
      }),
    'snap:run-start': ({ runId }) => onArchive(() => loop._srRun(runId, { person: true })),
    'snap:run-continue': ({ runId, retryHeld }) =>
      onArchive(() => loop._srRun(runId, { person: true, retryHeld })),
    'snap:run-pause': ({ runId }) =>
      answering(binding, async () => {
        const run = _srLoad(runId);
        return run ? loop._srPause(run) : NO_SUCH_RUN;
      }),
    'snap:run-close': ({ runId }) =>
      answering(binding, async () => {
        const run = _srLoad(runId);
        if (!run) return NO_SUCH_RUN;
        closeRun(engine, run);
        return summaryOf(run);
      }),
    'snap:run-resume': () =>
      onArchive(async () => {
        await windows._srSweepSignIns().catch(() => 0);
        return { ok: true, runs: await loop._srResume() } as const;
      }),
    'snap:run-status': ({ runId }) =>
      answering(binding, async () => {
        if (!runId) return { ok: true, runs: loop.runsNow().map(summaryOf) } as const;
        const run = _srLoad(runId);
        return run ? summaryOf(run) : NO_SUCH_RUN;
      }),
    'snap:window-open': ({ runId }) => onArchive(() => windows.open(runId)),
    'snap:window-close': () => answering(binding, () => windows.close()),
    'snap:window-status': () => answering(binding, async () => windows._snapWinStatus()),
    'snap:window-retry': () =>
      answering(binding, async () => {
        _snapWin?.show();
        return windows._snapWinStatus();
      }),
  };
}
