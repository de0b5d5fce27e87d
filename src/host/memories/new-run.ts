import type { Engine } from './tools/engine';
import { _srFolder } from './upload/family-folder';
import type { SnapRun } from './tools/records';

/** A run of which nothing has gone anywhere yet. */
export function newRun(
  engine: Pick<Engine, '_srLoadAll'>,
  runId: string,
  createdAt: number,
  more: Partial<SnapRun>,
): SnapRun {
  return {
    v: 1,
    kind: 'stream',
    runId,
    createdAt,
    parts: [],
    jsonFrom: null,
    state: 'new',
    reason: null,
    plan: null,
    paused: false,
    autoPaused: null,
    folder: _srFolder(engine, runId),
    folderSent: 0,
    match: null,
    missing: null,
    items: [],
    sent: {},
    snapSent: {},
    ...more,
  };
}
