import type { Result } from '../result';
import { area, event, request } from './table';

/** What the updater is doing, told on every change. */
export type UpdaterStatus =
  | { state: 'checking' }
  | { state: 'current' }
  /** `version` comes with the first of a download; `bps` are bytes a second, 0 while nobody knows. */
  | { state: 'downloading'; percent: number; version?: string; bps?: number }
  | { state: 'stalled'; percent: number }
  /** Installed when the app quits. */
  | { state: 'ready'; version: string }
  | { state: 'error'; message: string };

export interface UpdaterArea {
  /** Answers the version that is offered, be it newer or not; what becomes of it is told by `onStatus`. */
  check(): Promise<Result<{ version: string | null }>>;
  /** Begins a stalled or failed download again, and answers once it is complete. */
  retry(): Promise<Result>;
  onStatus(callback: (status: UpdaterStatus) => void): void;
}

export const updater = area<UpdaterArea>()({
  check: request('updater:check'),
  retry: request('updater:retry'),
  onStatus: event('updater:status'),
});
