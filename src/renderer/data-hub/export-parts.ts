// The export of several ZIPs of which one came in last. One press on Send is for all of them that are here, those of earlier days
// too: else half of the photos would wait for a parent who believes that they went.

import type { ImportParts } from '../../shared/document/config';
import { exportNamed } from '../../shared/export-name';
import { state } from '../core/state';
import { nameOf } from './words';

function last(): ImportParts {
  const { name = '', runs, left } = state.config.importParts ?? {};
  const listOf = (stored: unknown) => (Array.isArray(stored) ? (stored as string[]) : []);
  return { name, runs: listOf(runs), left: listOf(left) };
}

/** `runId`: blank when there is nothing to send. `left`: the ZIPs still to come. The caller saves the settings. */
export function partCameIn(path: string, runId: string, left: readonly string[]): void {
  const before = last();
  const name = exportNamed(nameOf(path));
  const isNext = before.left.includes(path) || (!!name && name === before.name);
  state.config.importParts = {
    name,
    runs: [...(isNext ? before.runs : []), ...(runId ? [runId] : [])],
    left: [...left],
  };
}

export function nextPart(): string | undefined {
  return last().left[0];
}

/** The runs of all parts that came in, this one among them. */
export function partsOf(runId: string): readonly string[] {
  const { runs } = last();
  return runs.includes(runId) ? runs : [runId];
}
