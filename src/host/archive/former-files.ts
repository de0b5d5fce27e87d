// Which files the moments of a damaged timeline had. Moments that come back from the phones or another computer find their
// originals here again, which lie in the archive as before.

import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as breathe } from 'node:timers/promises';
import type { FormerFiles, media } from '../../shared/bridge/media';
import type { Handlers } from '../../shared/bridge/table';
import { eachFile, FILES, filesIn } from '../../shared/document/files';
import { asId, asText, asTime, isRecord, type Fields } from '../../shared/ops-reducer/foreign';
import { wholeIn } from '../../shared/record-text';
import { wellFormed } from '../../shared/well-formed';
import type { Host } from '../core/host';
import { relKey } from '../core/rel-key';
import { isFamilysFile, isInside } from './places';

/** What hasn't come back after this long doesn't come by itself. */
const HOPE = 14 * 86_400_000;
const AT_ONCE = 200;

type Former = ReadonlyMap<string, FormerFiles>;

export function formerFileChannels({
  dataDir,
  now,
  log,
}: Pick<Host, 'dataDir' | 'now' | 'log'>): Pick<Handlers<typeof media>, 'media:former-files'> {
  /** The family comes back in many deliveries. */
  const known = new Map<string, Promise<Former>>();

  function read(name: string): Promise<Former> {
    const former = known.get(name) ?? formerIn(join(dataDir, name));
    known.set(name, former);
    return former.catch((error: unknown) => {
      known.delete(name);
      log('archive', error);
      return new Map();
    });
  }

  return {
    'media:former-files': async ({ ids }) => {
      const found: [string, FormerFiles][] = [];
      const records: Former[] = [];
      for (const name of await setAside(dataDir, now())) records.push(await read(name));
      if (!records.length) return found;
      for (const id of ids) {
        const moment = records.find((record) => record.has(id))?.get(id);
        if (moment && (await areHere(moment, dataDir))) found.push([id, moment]);
      }
      return found;
    },
  };
}

/** The damaged timelines of late, the newest first. */
async function setAside(dataDir: string, now: number): Promise<string[]> {
  const at = (name: string) => Number(/^events\.json\.unreadable-(\d+)$/.exec(name)?.[1]);
  const names = (await readdir(dataDir)).filter((name) => Math.abs(now - at(name)) < HOPE);
  return names.toSorted((a, b) => at(b) - at(a));
}

/**
 * A changed sign can make one moment's id or file another's. What two moments name is therefore given to neither: a small
 * photo does less harm than a wrong one.
 */
async function formerIn(file: string): Promise<Former> {
  const former = new Map<string, FormerFiles>();
  const owners = new Map<string, string>();
  const doubtful = new Set<string>();
  let count = 0;
  for (const moment of wholeIn(await readFile(file, 'utf8'))) {
    if (++count % AT_ONCE === 0) await breathe();
    const id = isRecord(moment) ? asId(moment.id) : '';
    if (!isRecord(moment) || !id) continue;
    if (former.has(id)) doubtful.add(id);
    former.set(id, filesOf(wellFormed(moment)));
    eachFile(FILES.moment, moment, (path) => {
      const key = relKey(path);
      const owner = owners.get(key) ?? id;
      if (owner !== id) doubtful.add(owner).add(id);
      owners.set(key, owner);
    });
  }
  for (const id of doubtful) former.delete(id);
  return former;
}

/** A picture that is elsewhere leaves only a mark in its field. */
function filesOf(moment: Fields): FormerFiles {
  const named = Object.keys(FILES.moment).filter(
    (name) => isRecord(moment[name]) || asText(moment[name]).length > 1,
  );
  const files = Object.fromEntries(named.map((name) => [name, moment[name]]));
  return { ...files, photoEdited: moment.photoEdited === true, photoEditedAt: asTime(moment.photoEditedAt) };
}

/** All that it names, and nothing outside the archive of this family. */
async function areHere(files: FormerFiles, dataDir: string): Promise<boolean> {
  const paths = filesIn(FILES.moment, files);
  for (const path of paths) {
    if (!isFamilysFile(dataDir, path) || !isInside(join(dataDir, 'archive'), path)) return false;
    const found = await stat(path).catch(() => null);
    if (!found?.isFile() || !found.size) return false;
  }
  return paths.length > 0;
}
