// Pictures that travel inside their records: of recipes, notes, contacts, and small ones of letters. Each lies in a file that is
// called by what it holds, so that a record and the changes that tell of it share one, and nothing ever writes over it.

import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import { setImmediate as turn } from 'node:timers/promises';
import type { carried } from '../../shared/bridge/carried';
import type { Handlers } from '../../shared/bridge/table';
import { isCarried, nameOfCarried, sizeOfCarried } from '../../shared/document/carried';
import { eachFile, FILES } from '../../shared/document/files';
import { mapIn, type Fields } from '../../shared/ops-reducer/foreign';
import type { Host } from '../core/host';
import { freeBytes } from '../core/room';
import { removeStaleTwins } from '../core/store';
import { _EXT_FOR_MIME, _MIME, extensionOf } from './media-types';
import { storeWhole, writePieces } from './places';

/** Below the data folder. */
export const CARRIED = 'archive/carried';
/** What a newsletter looked like. No browser runs it when somebody opens it out of a backup. */
const PAGE = '.page';
/** As text a picture is a third longer. */
const AS_TEXT = 1.34;

export function carriedChannels({ dataDir }: Pick<Host, 'dataDir'>): Handlers<typeof carried> {
  const folder = join(resolve(dataDir), CARRIED);
  let isSwept = false;

  async function keep(picture: string): Promise<string> {
    const [, type, content = ''] = /^data:(image\/[a-z]+);base64,(.+)$/is.exec(picture) ?? [];
    // Phones say "jpg" too.
    const extension = type ? (_EXT_FOR_MIME[type.toLowerCase()] ?? '.jpg') : PAGE;
    const bytes = type ? Buffer.from(content, 'base64') : Buffer.from(picture);
    const file = join(folder, nameOf(bytes, extension));
    // A disk can lose what it had: the same picture from elsewhere puts it right.
    if (existsSync(file) && heldIn(file, await readFile(file).catch(() => null)) !== null) return file;
    if (((await freeBytes(dataDir)) ?? Infinity) < bytes.length + largestRecord(dataDir))
      throw new Error('There is no room to take pictures out of the records.');
    await mkdir(folder, { recursive: true });
    // What a cut has left of the last ones.
    if (!isSwept) removeStaleTwins(folder);
    isSwept = true;
    return storeWhole(
      () => file,
      (twin) => writePieces(twin, [bytes]),
    );
  }

  return {
    async 'carried:keep'(pictures) {
      const files: string[] = [];
      for (const picture of pictures) {
        files.push(await keep(picture));
        await turn();
      }
      return files;
    },

    'carried:read': (paths) =>
      Promise.all(
        paths.map(async (path) => {
          const file = fileOf(dataDir, path);
          return heldIn(file, await readFile(file).catch(() => null));
        }),
      ),

    'carried:all': async () =>
      existsSync(folder)
        ? readdirSync(folder).flatMap((name) => (isCarried(join(folder, name)) ? join(folder, name) : []))
        : [],
  };
}

/** How much longer a change gets by its pictures. */
export function carriedSize(item: object): number {
  let size = 0;
  eachFile(FILES.op, item, (path) => void (size += sizeOfCarried(path)));
  return Math.ceil(size * AS_TEXT);
}

/**
 * A change as it travels, with its pictures in it. For one that can't be read stands the flag that says that it is elsewhere: a
 * blank would take it from the family's other devices.
 */
export function withCarried<Item extends object>(item: Item, dataDir: string): Item {
  let isCarrying = false;
  eachFile(FILES.op, item, (path) => void (isCarrying ||= isCarried(path)));
  if (!isCarrying) return item;
  const copy = structuredClone(item);
  eachFile(FILES.op, copy, (path) => {
    if (!isCarried(path)) return undefined;
    const file = fileOf(dataDir, path);
    try {
      const held = heldIn(file, readFileSync(file));
      if (held !== null) return held;
    } catch {
      // It is gone.
    }
    return extensionOf(path) === PAGE ? null : '1';
  });
  // Phones would take the flag for a contact's face, and keep what they aren't told.
  const person = mapIn(copy as Fields, 'person');
  if (person.photo === '1') delete person.photo;
  return copy;
}

/** By its name alone: the path may come from another data folder, or from a stranger. */
function fileOf(dataDir: string, path: string): string {
  return join(resolve(dataDir), CARRIED, nameOfCarried(path) || 'none');
}

/** The record has to be written once more before it is shorter. */
function largestRecord(dataDir: string): number {
  const records = readdirSync(dataDir).filter((name) => name.endsWith('.json'));
  return Math.max(0, ...records.map((name) => statSync(join(dataDir, name)).size));
}

/** Null for a file that no longer holds what its name says. */
function heldIn(path: string, bytes: Buffer | null): string | null {
  const extension = extensionOf(path);
  if (!bytes || nameOf(bytes, extension) !== basename(path)) return null;
  return extension === PAGE
    ? bytes.toString()
    : `data:${_MIME[extension]};base64,${bytes.toString('base64')}`;
}

function nameOf(bytes: Uint8Array, extension: string): string {
  return createHash('sha256').update(bytes).digest('hex').slice(0, 40) + `-${bytes.length}${extension}`;
}
