// What support gets to read, or a parent to copy: which computer this is, which devices the family has, and the errors of
// the log without anything of the family's.

import type { Result } from '../../shared/result';
import { state } from '../core/state';
import { errorLinesOf } from './error-lines';

export type DiagInfo = Extract<
  Awaited<ReturnType<typeof kinhaven.relay.diagInfo>>,
  Result<object> & { ok: true }
>;

export function _diagSummaryText(info: DiagInfo): string {
  const { version, platform, arch, osVersion, deviceId, errorCount, wsState } = info;
  return [
    `Kinhaven ${version}`,
    `${platform} ${arch}`,
    `${platform === 'win32' ? 'windows' : platform} ${osVersion}`,
    `device ${deviceId.slice(0, 8)}`,
    `account ${(state.config.accountId ?? '').slice(0, 8)}`,
    // What feels slow or comes in clumps mostly lies here, and nobody who reports it can know.
    wsState === 'open' ? 'real-time ✓' : `polling (ws:${wsState || 'unknown'})`,
    `${errorCount} errors logged`,
  ].join(' · ');
}

/** `devices`: a line for each of the family's, or none. */
export function _diagReportText({ logTail }: DiagInfo, devices: string): string {
  const errors = errorLinesOf(logTail) || '(error log is empty)';
  return devices ? `Family devices:\n${devices}\n\n${errors}` : errors;
}
