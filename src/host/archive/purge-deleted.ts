// Files that nothing names any more leave the archive, or the next backup would carry them on; with a deleted moment its earlier
// edits and the words that lay over its photo, too. Every doubt keeps a file: a record that can't be read, a path outside the data
// folder, a record that names it.

import { existsSync, lstatSync, readdirSync, realpathSync, unlinkSync } from 'node:fs';
import { basename, dirname, join, parse, relative, resolve } from 'node:path';
import type { KeptBecause, PurgeVerdict, relayPurge } from '../../shared/bridge/relay-purge';
import type { Handlers } from '../../shared/bridge/table';
import { eachFile, FILES, type Places } from '../../shared/document/files';
import { editOwner } from '../../shared/media-objects';
import { isRecord } from '../../shared/ops-reducer/foreign';
import { relKey } from '../core/rel-key';
import type { Host } from '../core/host';
import { readText } from '../core/private-file';
import { inWords } from '../core/failures';
import { findEarlierEdits } from './earlier-edits';
import { stampOf } from './library-index';
import { _MIME, extensionOf } from './media-types';
import { isFamilysFile, isInside, overlayStem, type Places as ArchivePlaces } from './places';

/** By a file's key, the moment that names it; null when more than one record does, or one that is no moment. */
type Claims = ReadonlyMap<string, string | null>;
interface AllClaims {
  moments: Claims;
  others: readonly Claims[];
}
type Read = (name: string, read: (record: unknown) => Claims, parse?: (text: string) => unknown) => Claims;

const EVENTS = 'events.json';
const LIBRARY = 'archive-index.json';
/** The family's other records. A change that waits in the outbox, or went out long ago, holds no file back. */
const OTHERS = Object.entries({ ...FILES.stored, newsletterDrafts: FILES.stored.newsletters }).filter(
  ([key]) => !['events', 'listOps'].includes(key),
);

export function purgeChannels(
  { dataDir }: Pick<Host, 'dataDir'>,
  { ARCHIVE_DIR }: Pick<ArchivePlaces, 'ARCHIVE_DIR'>,
): Handlers<typeof relayPurge> {
  const earlierEdits = findEarlierEdits(ARCHIVE_DIR);
  /** One pass may delete hundreds, and the records of a large family take long to read. */
  const known = new Map<string, { stamp: string; claims: Claims }>();

  const claimsOf: Read = (name, read, parse = JSON.parse) => {
    const file = join(dataDir, name);
    const stamp = stampOf(file);
    const last = known.get(name);
    if (last?.stamp === stamp) return last.claims;
    const text = readText(file);
    // A young family has no letters and no library yet.
    const claims = text === null && name !== EVENTS ? new Map() : read(parse(text ?? 'null'));
    known.set(name, { stamp, claims });
    return claims;
  };

  return {
    'media:purge-deleted': async ({ eventId, paths }) => {
      const asked = paths.filter((path) => typeof path === 'string' && path !== '');
      const edits = eventId ? await earlierEdits(eventId) : [];
      try {
        return purgeDeletedMedia(dataDir, eventId, { asked, edits }, () => {
          const claims = allClaims(claimsOf);
          // What a parent has deleted goes all the same.
          return eventId ? claims : { ...claims, others: [...claims.others, ...setAside(dataDir, claimsOf)] };
        });
      } catch (error) {
        return { ok: false, error: inWords(error), removed: [], kept: [] };
      }
    },
  };
}

function purgeDeletedMedia(
  dataDir: string,
  eventId: string,
  { asked, edits }: Record<'asked' | 'edits', readonly string[]>,
  claimsNow: () => AllClaims,
): PurgeVerdict {
  const verdict: PurgeVerdict = { ok: true, removed: [], kept: [] };
  if (!asked.length && !edits.length) return verdict;
  let claims: AllClaims;
  try {
    claims = claimsNow();
  } catch {
    return { ...verdict, ok: false, kept: asked.map((path) => ({ path, why: 'no-gate' })) };
  }
  // Another moment of that beginning still has its own edits.
  const isAlone = ![...claims.moments.values()].some(
    (id) => id && id !== eventId && editOwner(id) === editOwner(eventId),
  );
  for (const path of new Set([...asked, ...(isAlone ? edits : [])].map((each) => resolve(each)))) {
    const why = remove(path, dataDir, claims, eventId);
    if (why) verdict.kept.push({ path, why });
    else verdict.removed.push(path);
  }
  for (const path of verdict.removed.flatMap((photo) => overlaysOf(photo, dataDir)))
    if (!remove(path, dataDir, claims, eventId)) verdict.removed.push(path);
  return verdict;
}

/** The words that lay over an imported photo are a picture of their own, and no record names it. */
function overlaysOf(photo: string, dataDir: string): string[] {
  if (!isInside(join(dataDir, 'archive', 'imports'), photo)) return [];
  const { dir, name } = parse(photo);
  const overlays = ['.png', '.webp'].map((ext) => join(dir, overlayStem(photo) + ext)).filter(existsSync);
  // They may belong to a photo that stays, when a video beside it had the same name.
  return overlays.length && !readdirSync(dir).some((other) => parse(other).name === name) ? overlays : [];
}

/** Answers why the file stays; null when it is gone now. */
function remove(
  path: string,
  dataDir: string,
  { moments, others }: AllClaims,
  eventId: string,
): KeptBecause | null {
  if (!isInside(dataDir, path)) return 'outside';
  // Letters and reports lie in the archive too; what lies beside it are records.
  const isMedia = Object.hasOwn(_MIME, extensionOf(path));
  if (!isMedia && !isDocument(dataDir, path)) return 'not-media';
  try {
    // A folder within may be a link to one of the family's own, and another family that was left here keeps all it has.
    const [home, real] = [realpathSync(dataDir), join(realpathSync(dirname(path)), basename(path))];
    if (!isFamilysFile(home, real)) return 'outside';
    if (!isMedia && !isDocument(home, real)) return 'not-media';
    const keys = [path, relative(home, real)].map(relKey);
    // The moment itself may still be on disk, and doesn't speak for its own files.
    const isNamedIn = (named: Claims) => keys.some((key) => named.has(key) && named.get(key) !== eventId);
    if ([moments, ...others].some(isNamedIn)) return 'claimed';
    const found = lstatSync(path);
    if (!found.isFile() && !found.isSymbolicLink()) return 'not-a-file';
    // Of a link only the link: the family's own library stays as it is.
    unlinkSync(path);
    return null;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT' ? 'gone' : 'error';
  }
}

function isDocument(dataDir: string, path: string): boolean {
  return isInside(join(dataDir, 'archive'), path) && extensionOf(path) !== '.json';
}

/** Throws when a record is there and can't be read. */
function allClaims(claimsOf: Read): AllClaims {
  return {
    moments: claimsOf(EVENTS, momentClaims),
    others: [
      claimsOf(LIBRARY, (library) =>
        claimsIn([{ dest: 'file' }], isRecord(library) && (library['hashes'] ?? library)),
      ),
      ...OTHERS.map(([key, places]) => claimsOf(`${key}.json`, (record) => claimsIn(places, record))),
    ],
  };
}

/** A record that couldn't be read may be mended one day. Whatever is left of it tells which files it showed. */
function setAside(dataDir: string, claimsOf: Read): Claims[] {
  const names = readdirSync(dataDir).filter((name) => /\.json\.unreadable-\d+$/.test(name));
  const wordsOf = (text: string) =>
    text.split('"').flatMap((words) => (/[/\\]/.test(words) ? words.replaceAll('\\\\', '\\') : []));
  return names.map((name) => claimsOf(name, (words) => claimsIn(['file'], words), wordsOf));
}

function momentClaims(events: unknown): Claims {
  if (!Array.isArray(events)) throw new Error('The moments can’t be read.');
  const claims = new Map<string, string | null>();
  for (const moment of events.filter(isRecord)) {
    const owner = typeof moment['id'] === 'string' ? moment['id'] : null;
    eachFile(FILES.moment, moment, (path) => {
      const key = relKey(path);
      claims.set(key, claims.has(key) && claims.get(key) !== owner ? null : owner);
    });
  }
  return claims;
}

function claimsIn(places: Places, record: unknown): Claims {
  const claims = new Map<string, null>();
  eachFile(places, record, (path) => void claims.set(relKey(path), null));
  return claims;
}
