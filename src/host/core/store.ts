// The keyed store: the page's records, one JSON file each, read and written whole.

import {
  closeSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  readSync,
  renameSync,
  rmSync,
  statSync,
  unlinkSync,
} from 'node:fs';
import { join } from 'node:path';
import type { RecordPiece, storage } from '../../shared/bridge/storage';
import type { Handlers } from '../../shared/bridge/table';
import type { Moment } from '../../shared/document';
import { textOf } from '../../shared/record-text';
import { Written } from '../../shell/index';
import { _atomicWriteSync, beginWrite, type WholeWrite } from './atomic-write';
import type { Host } from './host';
import { openTimeline } from './long-timeline';
import { asideName, isRunning } from './private-file';
import { diskTrouble } from './room';

const LARGE = 64 * 1024;
/** What a record of the family begins with. One that begins otherwise isn't that record, whatever it is. */
const LISTS = new Set('family events people inbox dismissedEmails newsletters listOps'.split(' '));
const MAPS = new Set('config lists lettersCards memory'.split(' '));

export interface Store {
  /** The record; null when there is none or it can't be read. */
  get(key: string): unknown;
  /** True only when the record is on disk. */
  set(key: string, value: unknown): boolean;
  /** Takes a record piece by piece. True for the last one only when the record is on disk. */
  setPiece(key: string, piece: RecordPiece): boolean;
  delete(key: string): boolean;
  clearAll(): boolean;
  /** The keys whose record couldn't be read since the app started. */
  damaged(): string[];
  /** A feature that keeps a record of its own couldn't read it. */
  readonly tellDamaged: (key: string) => void;
}

/** The file of a record. No key can name a file outside the data folder. */
export function keyToFile(dataDir: string, key: string): string {
  if (typeof key !== 'string') throw new TypeError('A record is asked for by its name.');
  return join(dataDir, `${key.replace(/[^A-Za-z0-9_-]/g, '_')}.json`);
}

/** Makes the data folder and its `logs`; throws when that can't be done. */
export function ensureDataDir(dataDir: string): void {
  mkdirSync(join(dataDir, 'logs'), { recursive: true });
}

/** Removes what writes of earlier runs left when they were cut off; another running copy keeps its own. */
export function removeStaleTwins(dataDir: string): void {
  try {
    for (const name of readdirSync(dataDir)) {
      const pid = Number(/\.tmp-(\d+)$/.exec(name)?.[1]);
      if (pid && pid !== process.pid && !isRunning(pid)) rmSync(join(dataDir, name), { force: true });
    }
  } catch {
    // They only cost room; the next start tries again.
  }
}

export function createStore({ dataDir, log, now }: Pick<Host, 'dataDir' | 'log' | 'now'>): Store {
  const damaged = new Set<string>();
  /** Records that can't be read and still stand in their place. Nothing is written over one. */
  const inTheWay = new Set<string>();
  /** Records that come piece by piece, by their file. */
  const coming = new Map<string, { save: string; pieces: number; write: WholeWrite }>();

  function giveUp(file: string): void {
    coming.get(file)?.write.drop();
    coming.delete(file);
  }

  function makeWay(key: string, file: string): void {
    if (inTheWay.has(file) && existsSync(file)) setAside(key, file);
  }

  function setAside(key: string, file: string): void {
    const aside = asideName(file, now());
    renameSync(file, aside);
    inTheWay.delete(file);
    log('store', `The record "${key}" can't be read. It is kept as ${aside}.`);
  }

  return {
    get(key) {
      const file = keyToFile(dataDir, key);
      let text: string;
      try {
        text = readFileSync(file, 'utf8');
      } catch (error) {
        if (isMissing(error)) return null;
        // The disk may be well again at the next start, so the file moves only when something is to take its place.
        damaged.add(key);
        inTheWay.add(file);
        log('store', error);
        return null;
      }
      try {
        const value: unknown = JSON.parse(text);
        if (!isItself(key, value)) throw new TypeError('This is another record.');
        inTheWay.delete(file);
        return value;
      } catch {
        damaged.add(key);
        inTheWay.add(file);
        try {
          setAside(key, file);
        } catch (error) {
          log('store', error);
        }
        return null;
      }
    },

    set(key, value) {
      const file = keyToFile(dataDir, key);
      ensureDataDir(dataDir);
      try {
        const text = [...textOf(value)];
        giveUp(file);
        makeWay(key, file);
        _atomicWriteSync(file, text);
        return true;
      } catch (error) {
        console.error(`Saving the record "${key}" failed:`, error);
        return false;
      }
    },

    setPiece(key, { save, at, text, isLast }) {
      const file = keyToFile(dataDir, key);
      ensureDataDir(dataDir);
      try {
        if (at === 0) {
          giveUp(file);
          coming.set(file, { save, pieces: 0, write: beginWrite(file) });
        }
        const record = coming.get(file);
        // A later save took its place, or the disk refused an earlier piece.
        if (record?.save !== save || record.pieces !== at) return false;
        record.write.add(text);
        record.pieces++;
        if (!isLast) return true;
        makeWay(key, file);
        coming.delete(file);
        record.write.commit();
        return true;
      } catch (error) {
        giveUp(file);
        console.error(`Saving the record "${key}" failed:`, error);
        return false;
      }
    },

    delete(key) {
      const file = keyToFile(dataDir, key);
      giveUp(file);
      try {
        unlinkSync(file);
        return true;
      } catch (error) {
        return isMissing(error);
      }
    },

    clearAll() {
      for (const file of coming.keys()) giveUp(file);
      try {
        for (const name of readdirSync(dataDir)) if (name.endsWith('.json')) unlinkSync(join(dataDir, name));
        rmSync(join(dataDir, 'inbox'), { recursive: true, force: true });
        return true;
      } catch {
        return false;
      }
    },

    damaged: () => [...damaged],
    tellDamaged: (key) => void damaged.add(key),
  };
}

export function storageChannels(
  store: Store,
  { dataDir, now }: Pick<Host, 'dataDir' | 'now'>,
): Handlers<typeof storage> {
  const moments = keyToFile(dataDir, 'events');
  const timeline = openTimeline(moments, new Date(now()));
  const get = (key: string): unknown => large(key, keyToFile(dataDir, key), () => store.get(key));
  return {
    'storage:get': get,
    'storage:first-moments': async () => (await timeline.first()) ?? (get('events') as Moment[] | null),
    'storage:moments-file': async () =>
      (await timeline.isThere()) ? (new Written(moments, () => null, 'bytes') as never) : null,
    'storage:set': (key, value) => store.set(key, value),
    'storage:set-piece': (key, piece) => store.setPiece(key, piece),
    'storage:delete': (key) => store.delete(key),
    'storage:clear-all': () => store.clearAll(),
    'storage:data-path': () => dataDir,
    'storage:damaged': () => store.damaged(),
    'storage:trouble': () => diskTrouble(dataDir),
  };
}

/** A whole timeline is read once, by the page; only when it can't read the record is it looked at here. */
function large(key: string, file: string, read: () => unknown): unknown {
  const size = statSync(file, { throwIfNoEntry: false })?.size ?? 0;
  return size > LARGE && isItself(key, beginsWith(file)) ? new Written(file, read) : read();
}

function isItself(key: string, value: unknown): boolean {
  if (value === null || !(LISTS.has(key) || MAPS.has(key))) return true;
  return typeof value === 'object' && Array.isArray(value) === LISTS.has(key);
}

/** An empty list or map, as the file's first sign tells; null when it can't be read. */
function beginsWith(file: string): unknown {
  let opened: number | null = null;
  try {
    opened = openSync(file, 'r');
    const start = Buffer.alloc(1);
    readSync(opened, start);
    return start.toString() === '[' ? [] : {};
  } catch {
    return null;
  } finally {
    if (opened !== null) closeSync(opened);
  }
}

function isMissing(error: unknown): boolean {
  return (error as NodeJS.ErrnoException).code === 'ENOENT';
}
