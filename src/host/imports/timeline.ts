// Which imported photos the family's timeline knows. An import that was cut off leaves photos in the archive that no moment
// shows; the next one hands them to the page again.

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as breathe } from 'node:timers/promises';
import type { Config } from '../../shared/document/index';
import { eachFile, FILES } from '../../shared/document/files';
import { relKey } from '../backup/export-plan';
import type { ImportEntry } from './import-index';
import { jsonPieces } from './json-pieces';

export interface Timeline {
  /** The id of the moment that shows a file of the archive. */
  momentOf(path: string): string | undefined;
  /** Whether the file of an earlier import has a moment, or had one that a parent deleted. */
  knows(entry: ImportEntry): boolean;
}

/** As the page last saved it; null when it can't be read: then nobody can tell what a parent has deleted. */
export async function readTimeline(dataDir: string): Promise<Timeline | null> {
  const ids = new Set<string>();
  const byPath = new Map<string, string>();
  try {
    for await (const moment of momentsIn(join(dataDir, 'events.json'))) {
      if (!moment?.id) continue;
      ids.add(moment.id);
      eachFile(FILES.moment, moment, (path) => void byPath.set(relKey(path), moment.id!));
    }
    const config = JSON.parse((await contentOf(join(dataDir, 'config.json'), '{}')).toString()) as Config;
    for (const id of Object.keys(config.deletedMoments ?? {})) ids.add(id);
  } catch {
    return null;
  }
  return {
    momentOf: (path) => byPath.get(relKey(path)),
    knows: ({ dest, eventId }) => byPath.has(relKey(dest)) || (eventId !== undefined && ids.has(eventId)),
  };
}

async function* momentsIn(file: string): AsyncGenerator<{ id?: string } | null> {
  for (const piece of jsonPieces(await contentOf(file, '[]'))) {
    yield* JSON.parse(piece) as { id?: string }[];
    await breathe();
  }
}

async function contentOf(file: string, otherwise: string): Promise<Buffer> {
  return readFile(file).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return Buffer.from(otherwise);
    throw error;
  });
}
