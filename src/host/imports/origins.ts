// Which export a photo came with, and where it lay there. Two parents' exports may be brought in together, with files of the
// same names, and the parts of one export months apart.

import { readdirSync } from 'node:fs';
import { basename, join, relative, sep } from 'node:path';
import { exportNamed } from '../../shared/export-name';
import type { ImportEntry } from './import-index';

type Origin = Pick<ImportEntry, 'export' | 'places'>;

export interface Origins {
  /**
   * What the index notes of a photo, so that a later part can tell of it; nothing where no name tells the export. `before`:
   * what it has noted already.
   */
  readonly of: (path: string, before?: Origin) => Origin;
  /** Where the photo of an earlier part would lie; nowhere when nothing of its export is here. */
  readonly placesOf: (entry: Origin) => readonly string[];
  /** The exports that are here, each with a folder in which the files of earlier parts would lie. */
  readonly exports: ReadonlyMap<string, string>;
  /** The export that a file is of; blank where no name tells it. */
  readonly exportOf: (path: string) => string;
  /** The export whose lists tell of a file. Blank for all where there is but one: the rest may be parts of it. */
  readonly shelfOf: (path: string) => string;
}

/** Such a folder is in no export: what lies there came before. */
const EARLIER = '.earlier parts';

/** `unpacked`: the folders that ZIPs were unpacked to, with their names. `chosen`: a folder that may hold unpacked exports. */
export function createOrigins(
  unpacked: readonly (readonly [folder: string, zip: string])[],
  chosen?: string,
): Origins {
  const loose = chosen ? [...foldersIn(chosen), chosen].map((folder) => [folder, folder] as const) : [];
  const tops = [...unpacked, ...loose]
    .map(([folder, name]) => ({ folder, name: exportNamed(basename(name)) }))
    .filter(({ name }) => name);
  const exports = new Map(tops.map(({ folder, name }) => [name, join(folder, EARLIER)]));
  const topOf = (path: string) => tops.find(({ folder }) => path.startsWith(folder + sep));
  const exportOf = (path: string) => topOf(path)?.name ?? '';

  return {
    of(path, before) {
      const top = topOf(path);
      if (!top) return {};
      const places = (before?.export === top.name && before.places) || [];
      return { export: top.name, places: [...new Set([...places, relative(top.folder, path)])] };
    },
    placesOf({ export: name, places = [] }) {
      const folder = exports.get(name ?? '');
      return folder ? places.map((place) => join(folder, place)) : [];
    },
    exports,
    exportOf,
    shelfOf: (path) => (exports.size < 2 ? '' : exportOf(path)),
  };
}

function foldersIn(folder: string): string[] {
  try {
    const entries = readdirSync(folder, { withFileTypes: true });
    return entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(folder, name));
  } catch {
    return [];
  }
}
