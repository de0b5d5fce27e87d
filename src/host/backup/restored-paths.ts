// Records name the files of the archive by their whole path, which on another computer, or under another user's name, is
// another one. Here what came back learns where it lies now.

import { readdirSync, statSync, utimesSync } from 'node:fs';
import { join, resolve, sep } from 'node:path';
import { eachFile, FILES, type Places } from '../../shared/document/files';
import { textOf } from '../../shared/record-text';
import { _atomicWriteSync } from '../core/atomic-write';
import { readJson } from './preflight';
import { relKey } from '../core/rel-key';
import { FAMILIES } from '../sync/families';

/** Rows for what was taken into the archive; an older form of such an index keeps them one level deeper. */
const TAKEN: readonly Places[] = [[{ dest: 'file' }], { hashes: [{ dest: 'file' }] }];

/** The records beside the family's own that name files, by the name of their file. */
const BESIDE: readonly [name: string, places: readonly Places[]][] = [
  ['archive-index.json', TAKEN],
  ['import-index.json', TAKEN],
  ['archive-outbox.json', [{ items: [{ ev: FILES.moment }] }]],
  ['newsletterDrafts.json', [FILES.stored.newsletters]],
];
/** One record for each import that is on its way to the family. */
const IMPORTS = 'import-cloud';
const IMPORT: readonly Places[] = [{ items: [{ path: 'file', poster: 'file' }] }];

/**
 * Rewrites the records below `restored` as they are to be once that folder stands at `dataDir`. One that can't be read
 * stays as it is: the app sets it aside at its start, and says so. Throws when the disk refuses one.
 */
export function rewritePaths(restored: string, dataDir: string): void {
  // They take the data folder's place when this computer returns to them.
  for (const name of namesIn(join(restored, FAMILIES), ''))
    rewritePaths(join(restored, FAMILIES, name), dataDir);
  const moved = (path: string): string | undefined => {
    if (!/(^|[\\/])kinhaven-data[\\/]/.test(path)) return undefined;
    const here = resolve(dataDir, relKey(path));
    // Nobody knows who had the drive: no path may lead out of the archive.
    return here.startsWith(resolve(dataDir) + sep) ? here : undefined;
  };
  const family = Object.entries(FILES.stored).map(([key, places]) => [`${key}.json`, [places]] as const);
  const imports = namesIn(join(restored, IMPORTS), '.json').map(
    (name) => [join(IMPORTS, name), IMPORT] as const,
  );
  for (const [name, tables] of [...family, ...BESIDE, ...imports]) {
    const file = join(restored, name);
    const record = readJson(file, null);
    let changed = false;
    for (const places of tables)
      eachFile(places, record, (path) => {
        const here = moved(path);
        changed ||= here !== undefined && here !== path;
        return here;
      });
    if (changed) replaceRecord(file, record);
  }
}

/** The file keeps its time: it says when the family changed something. */
export function replaceRecord(file: string, record: unknown): void {
  const found = statSync(file, { throwIfNoEntry: false });
  _atomicWriteSync(file, textOf(record));
  if (found) utimesSync(file, found.atime, found.mtime);
}

function namesIn(folder: string, ending: string): string[] {
  try {
    return readdirSync(folder).filter((name) => name.endsWith(ending));
  } catch {
    return [];
  }
}
