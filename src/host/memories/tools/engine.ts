// What every step of a run works with: the journals, the folders, the room on the disk, and what is known only while the app
// is open. Made once; the steps are functions that take from it what they need.

import type { AutoStatus, SnapWindowStatus } from '../../../shared/bridge/snap-window';
import type { Host } from '../../core/host';
import type { Env } from './environment';
import { createFreeSpace, type FreeSpace } from './free-space';
import { createSnapJournals, type SnapJournals } from './journal';
import { _srNoUrl } from './links';
import { createLiveState, type LiveState } from './live-state';
import { readTuning, type Tuning } from './tuning';
import type { PartAnswer, PartOptions } from '../window/part-request';
import { createWorkFolders, type WorkFolders } from './work-folders';

/** What runs ask of the download window. */
export interface DownloadWindow {
  /** The run that it serves. */
  readonly runId: string | null;
  /** Whether it presses "Download" by itself for a run. */
  autoActive(runId: string): boolean;
  autoStatus(): AutoStatus;
  /** Has it press the wanted "Download" now, as far as its own limits allow. */
  autoKick(): void;
  status(): SnapWindowStatus;
  show(): void;
  inFlightPaths(): readonly string[];
  /** Fetches a part with the window's sign-in. */
  openPart(url: string, options?: PartOptions): Promise<PartAnswer>;
}

type FromHost = Pick<Host, 'dataDir' | 'platform' | 'settings' | 'now' | 'log' | 'emit'>;

export interface Engine extends FromHost, SnapJournals, WorkFolders, FreeSpace, LiveState {
  readonly tuning: Tuning;
  /** The download window; null before it was first asked for. */
  readonly snapWindow: () => DownloadWindow | null;
  /** One line into the error log, with no link in it. */
  readonly _srLog: (message: string) => void;
  /** Whether the window presses the next "Download" for a run, and what it is doing for it. */
  readonly _srAutoOn: (runId: string) => boolean;
  readonly _srAutoInfo: (runId: string) => AutoStatus | null;
}

export interface EngineOptions extends FromHost {
  snapWindow: Engine['snapWindow'];
  env?: Env;
  realFree?: () => number | null;
}

export function createEngine({ snapWindow, env, realFree, ...host }: EngineOptions): Engine {
  const tuning = readTuning(env);
  const live = createLiveState(tuning);
  const journals = createSnapJournals(host, live);
  const _srLog = (message: string) => host.log('snap-run', _srNoUrl(message));
  const ofWindow = <T>(ask: (open: DownloadWindow) => T, otherwise: T): T => {
    try {
      const open = snapWindow();
      return open ? ask(open) : otherwise;
    } catch {
      return otherwise;
    }
  };

  return {
    ...host,
    ...live,
    ...journals,
    ...createFreeSpace(host, live, env, realFree),
    ...createWorkFolders({
      ...host,
      ...journals,
      _srLog,
      inFlightPaths: () => ofWindow((open) => open.inFlightPaths(), []),
    }),
    tuning,
    snapWindow,
    _srLog,
    _srAutoOn: (runId) => ofWindow((open) => open.autoActive(runId), false),
    _srAutoInfo: (runId) => ofWindow((open) => (open.runId === runId ? open.autoStatus() : null), null),
  };
}
