// What a computer that handed its family over to the phones is there for: the memories' service with an export that waits for
// the family, and downloads of another service to import and send.

import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { startMemoriesService, type MemoriesService } from './memories-service/server';
import { writeSampleExport, type Service } from './sample-exports';

/**
 * How the export is: whole, without some of what its list names, with a part that never comes (`undated`: the one with the
 * dates), or in a single ZIP; and how the service is: with one error (`shaky`), or too busy for an hour.
 */
const MEMORIES = ['whole', 'lacking', 'failing', 'undated', 'single', 'shaky', 'busy'] as const;
export type Memories = (typeof MEMORIES)[number];

const HOUR_MS = 60 * 60_000;
const SIZE = { width: 1200, height: 900 };

export async function openDemoMemories(dir: string, kind: Memories): Promise<MemoriesService> {
  const all = await exportIn(join(dir, kind), 'snapchat', { photos: 40, parts: kind === 'single' ? 1 : 4 });
  // Without its last part an export lacks some of what its list names.
  const service = await startMemoriesService({ parts: kind === 'lacking' ? all.slice(0, -1) : all });
  if (kind === 'failing' || kind === 'undated')
    for (const how of [{}, { inWindow: true }] as const)
      service.next(kind === 'failing' ? 2 : 1, { status: 404, ...how }, Infinity);
  let errors = kind === 'shaky' ? 1 : 0;
  if (errors) service.failsWith = (path) => (path.endsWith('/part') && errors-- > 0 ? 500 : null);
  let end = 0;
  if (kind === 'busy') service.failsWith = () => (Date.now() < (end ||= Date.now() + HOUR_MS) ? 429 : null);
  return service;
}

export function memoriesNamed(name = 'whole'): Memories {
  const known = MEMORIES.find((each) => each === name);
  if (!known) throw new Error(`The memories can be ${MEMORIES.join(', ')}.`);
  return known;
}

/** Answers the ZIPs. */
export async function exportIn(
  folder: string,
  service: Service,
  shape: { photos: number; parts: number },
): Promise<string[]> {
  if (!existsSync(folder)) await writeSampleExport(folder, service, { ...shape, size: SIZE });
  return readdirSync(folder)
    .toSorted((a, b) => a.length - b.length || a.localeCompare(b))
    .map((name) => join(folder, name));
}
