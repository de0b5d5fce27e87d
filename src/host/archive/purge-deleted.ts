// The files of a deleted moment leave the archive with it, or the next backup would carry them on. Every doubt keeps a
// file: a record that can't be read, a path outside the data folder, another record that names the same file.

import { lstatSync, unlinkSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { KeptBecause, PurgeVerdict, relayPurge } from '../../shared/bridge/relay-purge';
import type { Handlers } from '../../shared/bridge/table';
import { relKey } from '../backup/export-plan';
import type { Host } from '../core/host';
import { readText } from '../core/private-file';
import { inWords } from '../core/failures';
import { stampOf } from './library-index';
import { _MIME, extensionOf } from './media-types';
import { isInside } from './places';

/** By a file's key, the moment that names it; null when more than one record does, or one that is no moment. */
type Claims = Map<string, string | null>;
type Fields = Record<string, unknown>;

const RECORDS = ['events.json', 'lettersCards.json', 'archive-index.json', 'family.json'] as const;

export function purgeChannels({ dataDir }: Pick<Host, 'dataDir'>): Handlers<typeof relayPurge> {
  /** One pass may delete hundreds, and the records of a large family take long to read. */
  let last: { stamp: string; claims: Claims } | null = null;

  function claimsNow(): Claims {
    const stamp = RECORDS.map((name) => stampOf(join(dataDir, name))).join();
    if (last?.stamp !== stamp) last = { stamp, claims: readClaims(dataDir) };
    return last.claims;
  }

  return {
    'media:purge-deleted': ({ eventId, paths }) => {
      const asked = paths.filter((path) => typeof path === 'string' && path !== '');
      try {
        return purgeDeletedMedia(dataDir, eventId, asked, claimsNow);
      } catch (error) {
        return { ok: false, error: inWords(error), removed: [], kept: [] };
      }
    },
  };
}

function purgeDeletedMedia(
  dataDir: string,
  eventId: string,
  asked: readonly string[],
  claimsNow: () => Claims,
): PurgeVerdict {
  const verdict: PurgeVerdict = { ok: true, removed: [], kept: [] };
  if (!asked.length) return verdict;
  let claims: Claims;
  try {
    claims = claimsNow();
  } catch {
    return { ok: false, removed: [], kept: asked.map((path) => ({ path, why: 'no-gate' })) };
  }
  for (const path of new Set(asked.map((each) => resolve(each)))) {
    const why = remove(path, dataDir, claims, eventId);
    if (why) verdict.kept.push({ path, why });
    else verdict.removed.push(path);
  }
  return verdict;
}

/** Answers why the file stays; null when it is gone now. */
function remove(path: string, dataDir: string, claims: Claims, eventId: string): KeptBecause | null {
  if (!isInside(dataDir, path)) return 'outside';
  if (!Object.hasOwn(_MIME, extensionOf(path))) return 'not-media';
  const key = relKey(path);
  // The moment itself may still be on disk, and doesn't speak for its own files.
  if (claims.has(key) && claims.get(key) !== eventId) return 'claimed';
  try {
    const found = lstatSync(path, { throwIfNoEntry: false });
    if (!found) return 'gone';
    if (!found.isFile() && !found.isSymbolicLink()) return 'not-a-file';
    // Of a link only the link: the family's own library stays as it is.
    unlinkSync(path);
    return null;
  } catch {
    return 'error';
  }
}

/** Throws when a record is there and can't be read. A young family has no letters and no library yet. */
function readClaims(dataDir: string): Claims {
  const [events, letters, library, family] = RECORDS.map((name) => {
    const text = readText(join(dataDir, name));
    return text === null ? null : (JSON.parse(text) as unknown);
  });
  if (!Array.isArray(events)) throw new Error('The moments can’t be read.');
  const claims: Claims = new Map();
  const claim = (field: unknown, owner: string | null): void => {
    if (typeof field !== 'string' || !field || field.startsWith('data:')) return;
    const key = relKey(field);
    claims.set(key, claims.has(key) && claims.get(key) !== owner ? null : owner);
  };
  for (const { id, photo, origPhoto, video, poster, attachment } of records(events))
    for (const field of [photo, origPhoto, video, poster, (attachment as Fields | null)?.['path']])
      claim(field, typeof id === 'string' ? id : null);
  for (const { photo } of records((letters as Fields | null)?.['items'])) claim(photo, null);
  for (const { photo } of records(family)) claim(photo, null);
  for (const { dest } of records((library as Fields | null)?.['hashes'] ?? library)) claim(dest, null);
  return claims;
}

function records(value: unknown): Fields[] {
  return Object.values((value ?? {}) as Fields).filter(
    (each): each is Fields => typeof each === 'object' && each !== null,
  );
}
