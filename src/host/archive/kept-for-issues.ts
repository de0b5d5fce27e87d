// Photos of deleted moments that stay in the archive for one reason alone: a newsletter shows them. The marks of deletions
// fade, so this is noted for good, or every later backup would lay these out among the family's photos.

import { join } from 'node:path';
import { eachFile } from '../../shared/document/files';
import { isDeleted } from '../../shared/leaving';
import { asId, isRecord, listIn } from '../../shared/ops-reducer/foreign';
import { _atomicWriteSync } from '../core/atomic-write';
import type { Host } from '../core/host';
import { readText } from '../core/private-file';
import { relKey } from '../core/rel-key';

/** By the files' paths below the data folder, when their moments were deleted. */
type Kept = Record<string, number>;

const nameOf = (dataDir: string) => join(dataDir, 'kept-for-issues.json');

/** A moment that names one of them again makes it a photo of the family's as before. */
export function keptForIssues(dataDir: string): Kept {
  try {
    const kept: unknown = JSON.parse(readText(nameOf(dataDir)) ?? '{}');
    return isRecord(kept) ? (kept as Kept) : {};
  } catch {
    return {};
  }
}

/** Photos of the deletions that nobody noted, as far as the family's marks of them are left. */
export function photosOfDeleted(issues: readonly unknown[], config: unknown): string[] {
  const photos: string[] = [];
  for (const issue of issues.filter(isRecord))
    for (const item of listIn(issue, 'items').filter(isRecord)) {
      // Phones name the moment so, and the block in its place by `id`.
      const id = asId(item['eventId']) || asId(item['id']);
      if (isRecord(config) && isDeleted(id, config))
        eachFile({ files: ['file'] }, item, (path) => void photos.push(relKey(path)));
    }
  return photos;
}

/** When the disk refuses, the marks of deletions tell it for a while. */
export function noteKeptForIssues(
  { dataDir, now, log }: Pick<Host, 'dataDir' | 'now' | 'log'>,
  paths: readonly string[],
): void {
  if (!paths.length) return;
  const kept = keptForIssues(dataDir);
  for (const path of paths) kept[relKey(path)] ??= now();
  try {
    _atomicWriteSync(nameOf(dataDir), JSON.stringify(kept));
  } catch (error) {
    log('archive', error);
  }
}
