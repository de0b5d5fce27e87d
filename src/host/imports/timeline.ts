// Which imported photos the family's timeline knows. An import that was cut off leaves photos in the archive that no moment
// shows; the next one hands them to the page again.

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as breathe } from 'node:timers/promises';
import type { Config, Moment } from '../../shared/document/index';
import { eachFile, FILES } from '../../shared/document/files';
import { isUnwritten } from '../../shared/moment-words';
import { relKey } from '../core/rel-key';
import type { ImportEntry } from './import-index';
import { jsonPieces } from './json-pieces';

export interface Timeline {
  /** The id of the moment that shows a file of the archive. */
  momentOf(path: string): string | undefined;
  /** Whether the file of an earlier import has a moment, or had one that a parent deleted. */
  knows(entry: ImportEntry): boolean;
  /** Whether its moment has no words and nobody took them away. */
  lacksWords(entry: ImportEntry): boolean;
  /** Whether its moment still stands under the day that was guessed. */
  lacksDay(entry: ImportEntry): boolean;
  /** The pictures and films of all imported moments, with their ids. */
  imported: ReadonlyMap<string, string>;
}

/** As the page last saved it; null when it can't be read: then nobody can tell what a parent has deleted. */
export async function readTimeline(dataDir: string): Promise<Timeline | null> {
  const ids = new Set<string>();
  const byPath = new Map<string, string>();
  const wordless = new Set<string>();
  const times = new Map<string, number>();
  const imported = new Map<string, string>();
  try {
    for await (const moment of momentsIn(join(dataDir, 'events.json'))) {
      if (!moment?.id) continue;
      ids.add(moment.id);
      times.set(moment.id, Date.parse(moment.ts ?? ''));
      if (isUnwritten(moment)) wordless.add(moment.id);
      const file = moment.origPhoto ?? moment.photo ?? moment.video;
      if (moment.source === 'import' && typeof file === 'string') imported.set(file, moment.id);
      eachFile(FILES.moment, moment, (path) => void byPath.set(relKey(path), moment.id!));
    }
    const config = JSON.parse((await contentOf(join(dataDir, 'config.json'), '{}')).toString()) as Config;
    for (const id of Object.keys(config.deletedMoments ?? {})) ids.add(id);
  } catch {
    return null;
  }
  const momentOf = (path: string) => byPath.get(relKey(path));
  return {
    momentOf,
    imported,
    lacksWords: ({ dest }) => wordless.has(momentOf(dest) ?? ''),
    lacksDay: ({ dest, guessedMs }) =>
      guessedMs !== undefined && times.get(momentOf(dest) ?? '') === guessedMs,
    knows: ({ dest, eventId }) => byPath.has(relKey(dest)) || (eventId !== undefined && ids.has(eventId)),
  };
}

async function* momentsIn(file: string): AsyncGenerator<Partial<Moment> | null> {
  for (const piece of jsonPieces(await contentOf(file, '[]'))) {
    yield* JSON.parse(piece) as Partial<Moment>[];
    await breathe();
  }
}

async function contentOf(file: string, otherwise: string): Promise<Buffer> {
  return readFile(file).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return Buffer.from(otherwise);
    throw error;
  });
}
