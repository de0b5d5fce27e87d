// Runs that came out of a backup. A parent has to start them again and to choose their files anew: the journal may name any
// file of this computer, and nobody knows who had the drive.

import type { Host } from '../core/host';
import { safeSegment } from '../core/win-names';
import { createSnapJournals } from './tools/journal';
import { createLiveState } from './tools/live-state';
import { isStreamPart } from './tools/records';
import { step } from './states';
import { readTuning } from './tools/tuning';

/** Throws when the disk refuses. */
export function pauseRestoredMemories(host: Pick<Host, 'dataDir' | 'now'>): void {
  const journals = createSnapJournals(host, createLiveState(readTuning()));
  for (const run of journals._srLoadAll()) {
    for (const [pt, part] of run.parts.entries())
      if (part && isStreamPart(part)) part.pt = pt;
      else if (part) part.kind = 'missing';
    // They name the files that a memory needs while it goes up.
    for (const [i, item] of run.items.entries())
      if (item) Object.assign(item, { i, ext: safeSegment(item.ext) });
    Object.assign(run, step(run, 'restored'));
    journals._srCompact(run);
  }
}
