// The export of several ZIPs of which one came in last. One press on Send is for all of it, those ZIPs too that come in days
// later: else half of the photos would wait for a parent who believes that they went.

import type { ImportParts } from '../../shared/document/config';
import { exportNamed } from '../../shared/export-name';
import { state } from '../core/state';
import { keepChange } from '../sharing/change';
import { nameOf } from './words';

function last(): ImportParts {
  const { name, runs, left, isSent } = state.config.importParts ?? {};
  const listOf = (stored: unknown) => (Array.isArray(stored) ? (stored as string[]) : []);
  return { name: name ?? '', runs: listOf(runs), left: listOf(left), isSent: isSent === true };
}

/** Whether this ZIP is of an export that a parent has sent. */
export function goesByItself(path: string): boolean {
  return last().isSent && isOfLast(path);
}

/** The runs of the parts that came in before this ZIP of an export that a parent has sent. */
export function sentBefore(path: string): readonly string[] {
  return goesByItself(path) ? last().runs : [];
}

function isOfLast(path: string): boolean {
  const { name, left } = last();
  return left.includes(path) || (!!name && exportNamed(nameOf(path)) === name);
}

/** `runId`: blank when there is nothing to send. `left`: the ZIPs still to come. The caller saves the settings. */
export function partCameIn(path: string, runId: string, left: readonly string[]): void {
  const before = last();
  const isNext = isOfLast(path);
  state.config.importParts = {
    name: exportNamed(nameOf(path)),
    runs: [...(isNext ? before.runs : []), ...(runId ? [runId] : [])],
    left: [...left],
    isSent: isNext && before.isSent,
  };
}

export function nextPart(): string | undefined {
  return last().left[0];
}

/** The runs of all parts that came in, this one among them, and whether there are more to come. */
export function exportOf(runId: string): { parts: readonly string[]; hasMore: boolean } {
  const { runs: parts, left } = last();
  return parts.includes(runId) ? { parts, hasMore: left.length > 0 } : { parts: [runId], hasMore: false };
}

export function exportGoes(runId: string): void {
  const parts = last();
  if (parts.isSent || !parts.runs.includes(runId)) return;
  state.config.importParts = { ...parts, isSent: true };
  void keepChange('config');
}
