// Records name the files of the archive by their whole path, which on another computer, or under another user's name, is
// another one. Here what came back learns where it lies now.

import {
  closeSync,
  existsSync,
  fstatSync,
  openSync,
  readdirSync,
  readSync,
  statSync,
  utimesSync,
} from 'node:fs';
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

/** The path of a file in some data folder, as JSON writes it. */
const NAMED = /"(?:[^"\\\n]|\\.){0,300}?(?:\/|\\\\)kinhaven-data(?:\/|\\\\)(?:[^"\\\n]|\\.){1,300}"/g;
const LOOKED_AT = 64 * 1024;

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
  rewriteRecords(
    restored,
    (path) => {
      const here = pathHere(dataDir, path);
      if (!here) elsewhere.add(path);
      return here;
    },
    leftOut,
  );
  return elsewhere.size;
}

/**
 * A data folder that was copied by hand, to another user's name for instance, has records that name the place where it was. To
 * call before anything reads them.
 */
export function settleMoved(dataDir: string): void {
  const placeOf = (path: string): string => {
    const here = pathHere(dataDir, path);
    return here !== path && existsSync(here) ? here : path;
  };
  if (pathsAtEnds(dataDir).some((path) => placeOf(path) !== path)) rewriteRecords(dataDir, placeOf);
}

/** Of those that stand at the two ends of each record: the records of many years take long to read. */
function pathsAtEnds(dataDir: string): string[] {
  const records = readdirSync(dataDir).filter((name) => name.endsWith('.json'));
  return records.flatMap((name) => {
    const file = openSync(join(dataDir, name), 'r');
    try {
      const end = Math.max(LOOKED_AT, fstatSync(file).size - LOOKED_AT);
      return [0, end].flatMap((from) => {
        const part = Buffer.alloc(LOOKED_AT);
        const text = part.toString('utf8', 0, readSync(file, part, 0, LOOKED_AT, from));
        return Array.from(text.matchAll(NAMED), ([path]) => JSON.parse(path) as string);
      });
    } finally {
      closeSync(file);
    }
  });
}

function rewriteRecords(
  folder: string,
  placeOf: (path: string) => string,
  leftOut: ReadonlySet<string> = new Set(),
): void {
  const family = Object.entries(FILES.stored).map(([key, places]) => [`${key}.json`, [places]] as const);
  for (const [name, tables] of [...family, ...BESIDE]) {
    const file = join(folder, name);
    const record = readJson(file, null);
    let changed = name === LIBRARY && forget(record, (dest) => leftOut.has(join(folder, relKey(dest))));
    for (const places of tables)
      eachFile(places, record, (path) => {
        const place = placeOf(path);
        changed ||= place !== path;
        return place;
      });
    if (changed) replaceRecord(file, record);
  }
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
