// Records name the files of the archive by their whole path, which on another computer, or under another user's name, is
// another one. Here what came back learns where it lies now.

import { existsSync, readdirSync, statSync, utimesSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { isCarried } from '../../shared/document/carried';
import { eachFile, FILES, type Places } from '../../shared/document/files';
import { asText, isRecord, type Fields } from '../../shared/ops-reducer/foreign';
import { textOf } from '../../shared/record-text';
import { isFamilysFile } from '../archive/places';
import { _atomicWriteSync } from '../core/atomic-write';
import { readJson } from './preflight';
import { relKey } from '../core/rel-key';
import { FAMILIES } from '../sync/family-folders';

/** Rows for what was taken into the archive; an older form of such an index keeps them one level deeper. */
const TAKEN: readonly Places[] = [[{ dest: 'file' }], { hashes: [{ dest: 'file' }] }];

const LIBRARY = 'archive-index.json';
/** The records beside the family's own that name files, by the name of their file. */
const BESIDE: readonly [name: string, places: readonly Places[]][] = [
  [LIBRARY, TAKEN],
  ['import-index.json', TAKEN],
  ['archive-outbox.json', [{ items: [{ ev: FILES.moment }] }]],
  ['newsletterDrafts.json', [FILES.stored.newsletters]],
];
/**
 * Rewrites the records below `restored` as they are to be once that folder stands at `dataDir`. One that can't be read
 * stays as it is: the app sets it aside at its start, and says so. Throws when the disk refuses one. Answers how many files
 * they named that lie elsewhere. `leftOut`: where files would stand that aren't brought in.
 */
export function rewritePaths(restored: string, dataDir: string, leftOut: ReadonlySet<string>): number {
  const elsewhere = new Set<string>();
  const family = Object.entries(FILES.stored).map(([key, places]) => [`${key}.json`, [places]] as const);
  for (const [name, tables] of [...family, ...BESIDE]) {
    const file = join(restored, name);
    const record = readJson(file, null);
    let changed = name === LIBRARY && forget(record, (dest) => leftOut.has(join(restored, relKey(dest))));
    for (const places of tables)
      eachFile(places, record, (path) => {
        const here = pathHere(dataDir, path);
        if (!here) elsewhere.add(path);
        changed ||= here !== path;
        return here;
      });
    if (changed) replaceRecord(file, record);
  }
  return elsewhere.size;
}

/** Where a file of the restored archive lies from now on; blank for any other. Nobody knows who had the drive. */
export function pathHere(dataDir: string, path: string): string {
  if (!isCarried(path) && /^([\\/]|[a-z]:)/i.test(path) && !/[\\/]kinhaven-data[\\/]/.test(path)) return '';
  const here = resolve(dataDir, relKey(path));
  return isFamilysFile(dataDir, here) ? here : '';
}

/** What the library only linked to is taken in anew, where the family's photo folder is there. */
function forget(library: unknown, isLeftOut: (dest: string) => boolean): boolean {
  const rows = isRecord(library) ? Object.entries(library) : [];
  const left = rows.filter(([, row]) => isRecord(row) && isLeftOut(asText(row['dest'])));
  for (const [key] of left) delete (library as Fields)[key];
  return left.length > 0;
}

/** The folder itself, and those of the families that this computer has left: they take its place when it returns to them. */
export function familiesIn(restored: string): string[] {
  const others = join(restored, FAMILIES);
  const found = existsSync(others) ? readdirSync(others, { withFileTypes: true }) : [];
  return [restored, ...found.filter((each) => each.isDirectory()).map(({ name }) => join(others, name))];
}

/** The file keeps its time: it says when the family changed something. */
export function replaceRecord(file: string, record: unknown): void {
  const found = statSync(file, { throwIfNoEntry: false });
  _atomicWriteSync(file, textOf(record));
  if (found) utimesSync(file, found.atime, found.mtime);
}
