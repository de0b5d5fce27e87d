// Photos that were on their way to the family when a backup was made. Nothing of that goes on by itself: what leaves this
// computer a parent sends, and nobody knows who had the drive.

import { asText } from '../../shared/ops-reducer/foreign';
import type { Host } from '../core/host';
import { createImportRuns } from '../import-cloud/runs';
import { pauseRestoredMemories } from '../memories/restored';
import { pathHere } from './restored-paths';

type RunsHost = Pick<Host, 'dataDir' | 'now' | 'log'>;

const UNDER_WAY = new Set(['running', 'interrupted']);

/** Below `restored`, which is to stand at `dataDir`. Throws when the disk refuses. */
export function pauseRestoredRuns(restored: string, { dataDir, now, log }: RunsHost): void {
  const host = { dataDir: restored, now, log };
  const imports = createImportRuns(host);
  for (const run of imports._icLoadAll()) {
    for (const item of run.items) {
      item.path = pathHere(dataDir, asText(item.path));
      if (item.poster) item.poster = pathHere(dataDir, asText(item.poster));
    }
    if (UNDER_WAY.has(run.state)) Object.assign(run, { state: 'paused', reason: 'paused', paused: true });
    imports._icCompact(run);
  }
  pauseRestoredMemories(host);
}
