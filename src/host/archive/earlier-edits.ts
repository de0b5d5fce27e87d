// A moment's earlier edits. An edit takes the place of the one before, which no record names any more: only the names of the
// files tell whose they are.

import { readdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { editOwner, mediaKey } from '../../shared/media-objects';
import { photoStem } from './places';

/** Finds them among the photos. Deletions that come together are served by one look. */
export function findEarlierEdits(photosDir: string): (momentId: string) => Promise<string[]> {
  let looking: Promise<string[]> | null = null;
  return async (momentId) => {
    looking ??= editsIn(photosDir).finally(() => (looking = null));
    const made = photoStem(`edited-${editOwner(momentId)}.jpg`);
    const edited = mediaKey.edited(momentId);
    const fetched = [edited, mediaKey.proxy(edited)].map((key) => photoStem(`phone-${key}.jpg`));
    return (await looking).filter(
      (path) =>
        follows(path, made, /^-\d+(-\d+)?\.\w+$/) ||
        fetched.some((stem) => follows(path, stem, /^(-\d+)?\.\w+$/)),
    );
  };
}

function follows(path: string, stem: string, rest: RegExp): boolean {
  const name = basename(path);
  return name.startsWith(stem) && rest.test(name.slice(stem.length));
}

async function editsIn(photosDir: string): Promise<string[]> {
  const years = await readdir(photosDir).catch(() => []);
  const found = years.map(async (year) => {
    const names = await readdir(join(photosDir, year)).catch(() => []);
    return names
      .filter((name) => /^(edited-|phone-.*-ed)/.test(name))
      .map((name) => join(photosDir, year, name));
  });
  return (await Promise.all(found)).flat();
}
