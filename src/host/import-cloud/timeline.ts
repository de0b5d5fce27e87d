// The imported moments as the page last saved them. What a parent sees there decides what may still go.

import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { HoldReason } from '../../shared/bridge/import-cloud';
import type { Moment } from '../../shared/document/index';
import { keptBecause, type Reader } from '../../shared/leaving';
import { readHousehold } from '../core/household';
import type { ImportRun, KnownItem } from './run-record';
import type { ImportCloudRuns } from './runs';

/** By their ids. */
export type Timeline = ReadonlyMap<string, Moment>;

/**
 * Reads it anew only where it has changed since. Null when it can't be read, which must never pass for "all deleted".
 */
export function timelineReader(dataDir: string): () => Timeline | null {
  const file = join(dataDir, 'events.json');
  let last: { stamp: string; timeline: Timeline } | null = null;
  return () => {
    try {
      const { ino, size, mtimeMs } = statSync(file);
      const stamp = [ino, size, mtimeMs].join();
      if (last?.stamp === stamp) return last.timeline;
      const moments = JSON.parse(readFileSync(file, 'utf8')) as (Moment | null)[];
      const imported = moments.filter((moment): moment is Moment => moment?.source === 'import');
      last = { stamp, timeline: new Map(imported.map((moment) => [moment.id, moment])) };
      return last.timeline;
    } catch {
      return null;
    }
  };
}

export type Keeps = (moment: Moment) => HoldReason | null;

/** What the family's settings say against sending a moment that a parent pressed Send for, as they are now. */
export function keepsOf(dataDir: string, to: Reader): Keeps {
  const household = readHousehold(dataDir);
  // The folder is the same for all, and its plan tells.
  return (moment) => (keptBecause(moment, to, household, { isSent: true }) === 'private' ? 'private' : null);
}

/** Why an item may not go; null while its moment stands in the run's folder as it came in. */
export function _icEvidence(
  { _icWasSentAnywhere }: Pick<ImportCloudRuns, '_icWasSentAnywhere'>,
  run: ImportRun,
  item: KnownItem,
  timeline: Timeline,
  keeps: Keeps,
): HoldReason | null {
  // Two imports may hold the same photo.
  if (_icWasSentAnywhere(item.id)) return 'already-sent';
  const moment = timeline.get(item.id);
  const file = item.kind === 'video' ? moment?.video : moment?.photo;
  const isEdited = item.kind === 'photo' && !!moment?.photoEdited && moment.origPhoto === item.path;
  if (!moment || (file !== item.path && !isEdited)) return 'not-on-mac-timeline';
  if ((moment.folderId ?? null) !== run.folder.id) return 'moved-on-mac';
  return moment.scope === 'private' ? 'private' : keeps(moment);
}
