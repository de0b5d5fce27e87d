// What the window asks of the engine that runs the import, and tells it.

import type { AutoStopReason } from '../../../shared/bridge/snap-window';
import type { Failure } from '../../../shared/result';

/** A download that was stopped before it began. Its links are keys to the family's photos: they stay in memory. */
export interface CaughtDownload {
  name: string;
  url: string;
  /** In bytes; 0 when it announced none. */
  total: number;
  n: number;
  /** Every address on the way to it, itself last. */
  chain: string[];
}

/** The part whose turn it is, and that needs a fresh link. */
export interface WantedPart {
  label: string;
  n: number | null;
  reason: string;
  /** When it was pressed before, also by an earlier start of the app. */
  recent: readonly number[];
}

export interface WindowEngine {
  /** Answers at once, so that of two clicks in one instant only one hears that its part starts. */
  click(
    runId: string,
    download: CaughtDownload,
  ): { ok: true; num: number | null; label: string; verdict: 'starting' | 'queued' | 'already' } | Failure;
  windowClosed(runId: string): void;
  autoWant(runId: string): WantedPart | null;
  autoListed(runId: string, rows: { name: string; sizeText: string | null }[]): void;
  autoPressed(runId: string, label: string): void;
  /** The storage had no part behind the press. */
  autoRefused(runId: string, label: string): void;
  /** The service's own page was busy or broken when it was pressed. */
  autoBusy(runId: string, label: string): void;
  autoStopped(runId: string, stop: { reason: AutoStopReason; n: number | null }): void;
  autoResumed(runId: string): void;
}

/** The run's own troubles never stop the window. */
export function guarded<T>(ask: () => T): T | null {
  try {
    return ask();
  } catch {
    return null;
  }
}
