// What a computer that handed its family over to the phones is there for: the memories' service with an export that waits for
// the family, and downloads of another service to import and send.

import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { startMemoriesService, type MemoriesService } from './memories-service/server';
import { writeSampleExport, type Service } from './sample-exports';

/** How the export is: whole, without some of what its list names, with a part that never comes, or in a single ZIP. */
const MEMORIES = ['whole', 'lacking', 'failing', 'single'] as const;
export type Memories = (typeof MEMORIES)[number];

const SIZE = { width: 1200, height: 900 };

export async function openDemoMemories(dir: string, kind: Memories): Promise<MemoriesService> {
  const all = await exportIn(join(dir, kind), 'snapchat', { photos: 40, parts: kind === 'single' ? 1 : 4 });
  // Without its last part an export lacks some of what its list names.
  const service = await startMemoriesService({ parts: kind === 'lacking' ? all.slice(0, -1) : all });
  if (kind === 'failing')
    for (const how of [{}, { inWindow: true }] as const) service.next(2, { status: 404, ...how }, Infinity);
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
