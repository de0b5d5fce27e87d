import type { Result } from '../result';
import { area, request } from './table';

export interface DiagnosticsArea {
  diagInfo(): Promise<
    Result<{
      version: string;
      platform: string;
      arch: string;
      osVersion: string;
      deviceId: string;
      errorCount: number;
      logTail: string;
      wsState: string;
    }>
  >;
  diagLogError(source: string, message: string): Promise<Result>;
  diagClearLog(): Promise<Result>;
}

/** Part of the page's `relay` area, beside the relay client's own methods. */
export const diagnostics = area<DiagnosticsArea>()({
  diagInfo: request('diag:info'),
  diagLogError: request('diag:log-error', (source: string, message: string) => [{ source, message }]),
  diagClearLog: request('diag:clear-log'),
});
