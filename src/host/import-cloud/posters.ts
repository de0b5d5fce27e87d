// The still of a clip, which the phones show before it plays.

import { existsSync } from 'node:fs';
import { posterPath, type Media } from '../archive/media';
import type { Places } from '../archive/places';
import type { KnownItem } from './run-record';
import type { Timeline } from './timeline';

/** Whether a clip is sure to stay here, as this system makes no stills. */
export function lacksStill(
  archive: Pick<Places, 'insideData'> & Pick<Media, 'canMakePosters'>,
  item: KnownItem,
  timeline: Timeline,
): 'no-poster' | null {
  const { kind, tiers } = item;
  if (kind === 'photo' || archive.canMakePosters || (tiers.px && tiers.tile)) return null;
  return findPoster(archive, item, timeline) ? null : 'no-poster';
}

/** The first that is there: the moment's own, the import's, the one beside the clip. None is made. */
export function findPoster(
  { insideData }: Pick<Places, 'insideData'>,
  { id, path, poster }: KnownItem,
  timeline: Timeline,
): string | undefined {
  const own = timeline.get(id)?.poster;
  // Other devices write into moments as well, and a backup may hold anything.
  return [own, poster, posterPath(path)].find((file): file is string => insideData(file) && existsSync(file));
}
