import type { Failure } from '../result';
import type { SnapRefused, SnapSummary } from './snap-run';
import { area, event, request } from './table';

/** Why the window stopped pressing "Download" and a parent is asked. */
export type AutoStopReason = 'signed-out' | 'challenge' | 'unknown-layout' | 'no-row' | 'no-download';

/** One press of a "Download". */
export interface PressEntry {
  n: number | '?';
  how: 'click' | 'input' | 'click, then input';
  outcome: 'will-download' | 'refused' | 'busy' | 'nothing' | 'signed-out' | 'no-row';
  /** How long the download took to come. */
  ms: number | null;
  at: number;
}

/** What the window does by itself once a parent has signed in. */
export interface AutoStatus {
  on: boolean;
  /** None before a run had its window open. `busy`: the service's page has failed, and is loaded again later. */
  phase: 'sign-in' | 'looking' | 'ready' | 'busy' | 'stopped' | null;
  stopped: { reason: AutoStopReason; n: number | null } | null;
  /** The export's page has shown its parts. */
  everListed: boolean;
  parts: number | null;
  presses: number;
  log: PressEntry[];
}

/** A download that the window caught, or a link that had expired. */
export interface SnapClick {
  n: number;
  name: string;
  part: number | null;
  label: string | null;
  /** `starting`, `queued` and `already` are the run's own word on the part. */
  st: 'refused' | 'needs-click' | 'error' | 'starting' | 'queued' | 'already' | null;
  reason: string | null;
  /** In bytes; 0 when it announced none. */
  total: number;
  at: number;
}

export type RefusedDestination = 'navigation' | 'redirect' | 'new-window';

export interface SnapWindowStatus {
  open: boolean;
  /** The run that it serves, or served last. */
  runId: string | null;
  /** The name of the storage that keeps the sign-in. */
  partition: string | null;
  /** That storage outlives the app. */
  persistent: boolean;
  parts: { clicked: number };
  /** The newest, oldest first. */
  clicks: SnapClick[];
  lastClick: SnapClick | null;
  needsClick: Pick<SnapClick, 'n' | 'name' | 'reason'>[];
  blockedHosts: { host: string; kind: RefusedDestination; at: number }[];
  auto: AutoStatus;
}

/** What the window itself tells. */
export type WindowNews = { runId: string | null; window: SnapWindowStatus } & (
  | { type: 'opened' | 'closed' }
  | { type: 'click'; click: SnapClick }
  /** An expired link came in place of a part; `status` is what its page was answered with. */
  | { type: 'needs-click'; n: number; name: string; reason: string; status?: number }
  | { type: 'blocked-host'; host: string; kind: RefusedDestination }
  | { type: 'auto'; auto: AutoStatus }
);

/** The run asks a parent for the part whose turn it is. */
export interface PartAsked {
  type: 'needs-click';
  runId: string;
  part: number | null;
  label: string | null;
  reason: string;
  window?: undefined;
}

/** With the run that it's about. */
export type SnapWindowEvent = (WindowNews | PartAsked) & { run: SnapSummary | null };

export interface SnapWindowAnswer {
  ok: true;
  window: SnapWindowStatus;
  run: SnapSummary | null;
}

export interface SnapWindowArea {
  /** Without a run: for the newest one whose sign-in still holds, else for a new one. */
  open(runId?: string): Promise<SnapWindowAnswer | SnapRefused>;
  /** All that a parent wanted is fetched: the window closes and forgets the sign-in. */
  close(): Promise<SnapWindowAnswer | Failure>;
  status(): Promise<SnapWindowAnswer | Failure>;
  /** Brings the window forward for a part. */
  retry(n: number): Promise<SnapWindowAnswer | Failure>;
  onEvent(callback: (news: SnapWindowEvent) => void): void;
}

export const snapWindow = area<SnapWindowArea>()({
  open: request('snap:window-open', (runId?: string): [{ runId?: string }] => [{ runId }]),
  close: request('snap:window-close'),
  status: request('snap:window-status'),
  retry: request('snap:window-retry', (n: number) => [{ n }]),
  onEvent: event('snap:window'),
});
