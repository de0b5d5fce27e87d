// What the lists and records of an export tell of its photos, kept for its other parts: these may come days later, and a
// parent who has brought in one may delete it before the next.

import { createHash } from 'node:crypto';
import { mkdir, readdir, readFile, rename, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as breathe } from 'node:timers/promises';
import { isRecord } from '../../shared/ops-reducer/foreign';
import { writePieces } from '../archive/places';
import type { Host } from '../core/host';
import { jsonPieces } from './json-pieces';

/** A row of a list, or a photo's own record. */
export type Told =
  | { uri: string; ms: number | null; caption: string }
  /** Of a memory, which a list names by its ids or only by its second. */
  | { snapIds: string[]; ms: number | null; mediaType: 'image' | 'video' | null }
  | { album: string; name: string; record: object };

export interface ToldBefore {
  /** `name`: the export's. */
  read(name: string): AsyncGenerator<Told>;
  /** In place of what was kept of this export. */
  keep(name: string, told: AsyncIterable<Told>): Promise<void>;
}

/** By then all parts have come: services take an export back after some days. */
const YEAR_MS = 366 * 86_400_000;
const PIECE = 256 * 1024;

export function createToldBefore({ dataDir, now, log }: Pick<Host, 'dataDir' | 'now' | 'log'>): ToldBefore {
  const folder = join(dataDir, 'import-lists');
  const fileOf = (name: string) =>
    join(folder, `${createHash('sha256').update(name).digest('hex').slice(0, 16)}.json`);

  async function forgetOld(): Promise<void> {
    for (const name of await readdir(folder)) {
      const file = join(folder, name);
      if (now() - (await stat(file)).mtimeMs > YEAR_MS) await rm(file);
    }
  }

  return {
    async *read(name) {
      const bytes = await readFile(fileOf(name)).catch(() => Buffer.from('[]'));
      try {
        for (const piece of jsonPieces(bytes)) {
          yield* (JSON.parse(piece) as unknown[]).filter(isTold);
          await breathe();
        }
      } catch (error) {
        log('import', error);
      }
    },
    async keep(name, told) {
      const [file, twin] = [fileOf(name), `${fileOf(name)}.tmp-${process.pid}`];
      try {
        await mkdir(folder, { recursive: true });
        await writePieces(twin, bytesOf(told));
        await rename(twin, file);
        await forgetOld();
      } catch (error) {
        log('import', error);
        await rm(twin, { force: true }).catch(() => undefined);
      }
    },
  };
}

/** A backup may have been in other hands. */
function isTold(told: unknown): told is Told {
  if (!isRecord(told)) return false;
  const { uri, ms, caption, album, name, record, snapIds } = told;
  const isTimed = ms === null || typeof ms === 'number';
  const isRow =
    isTimed && ((typeof uri === 'string' && typeof caption === 'string') || Array.isArray(snapIds));
  return isRow || (typeof album === 'string' && typeof name === 'string' && isRecord(record));
}

async function* bytesOf(told: AsyncIterable<Told>): AsyncGenerator<Uint8Array> {
  let text = '[';
  let before = '';
  for await (const each of told) {
    text += before + JSON.stringify(each);
    before = ',';
    if (text.length < PIECE) continue;
    yield Buffer.from(text);
    text = '';
  }
  yield Buffer.from(`${text}]`);
}
