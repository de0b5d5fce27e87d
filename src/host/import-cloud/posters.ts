// The still of a clip, which the phones show before it plays.

import { existsSync } from 'node:fs';
import { posterPath } from '../archive/media';
import type { Places } from '../archive/places';
import type { KnownItem } from './run-record';
import type { Timeline } from './timeline';

/** The first that is there: the moment's own, the import's, the one beside the clip. None is made. */
export function findPoster(
  { insideData }: Pick<Places, 'insideData'>,
  { id, path, poster }: KnownItem,
  timeline: Timeline,
): string | undefined {
  const own = timeline.get(id)?.poster;
  // Other devices write into moments as well.
  return [insideData(own) && own, poster, posterPath(path)].find(
    (file): file is string => typeof file === 'string' && existsSync(file),
  );
}
