// Exports as photo services hand them out, of any size and in any number of parts, to try an import with. Each comes with
// what a family should find in it.

import { closeSync, mkdirSync, openSync, utimesSync, writeFileSync, writeSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { ZipItem } from '../src/host/imports/zip/testing/zip-writer';
import { zipPieces } from '../src/host/imports/zip/testing/zip-writer';
import type { ExportFile, Found, Service, Shot } from './sample-exports-shapes';
import { clockOf, shapes } from './sample-exports-shapes';
import { samplePhoto } from './sample-photos';

export type { Found, Service } from './sample-exports-shapes';

export interface SampleExport {
  /** The ZIPs, or the one folder of an export that isn't packed. */
  paths: string[];
  /** By the name of each photo in the export. */
  found: Record<string, Found>;
}

export const SERVICES = Object.keys(shapes) as Service[];

const SCENES = ['hills', 'sea', 'meadow', 'night', 'lake', 'forest', 'party'] as const;
const CAPTIONS = ['', 'First steps', '', 'Grandma’s birthday 🎂', '', 'Première dent', '', 'Am See – schön!'];
const [FIRST_DAY, DAYS, DAY_MS] = [Date.UTC(2011, 0, 1), 15 * 365, 86_400_000];

/** Writes the export into a folder: into `parts` ZIPs, or unpacked when there are none. */
export async function writeSampleExport(
  folder: string,
  service: Service,
  { photos = 60, parts = 0, size = { width: 160, height: 120 } } = {},
): Promise<SampleExport> {
  const pictures = await Promise.all(SCENES.map((scene, seed) => samplePhoto(scene, seed, size)));
  const { files, found } = shapes[service](shotsOf(photos));
  mkdirSync(folder, { recursive: true });
  if (parts === 0) {
    const path = join(folder, nameOf(service, 1, 1));
    for (const file of files) writeLoose(join(path, file.name), file, pictures);
    return { paths: [path], found };
  }
  const perPart = Math.ceil(files.length / parts);
  const paths = Array.from({ length: Math.ceil(files.length / perPart) }, (_, at) => {
    const path = join(folder, `${nameOf(service, at + 1, parts)}.zip`);
    writeZip(path, files.slice(at * perPart, (at + 1) * perPart), pictures);
    return path;
  });
  return { paths, found };
}

/** Spread over years, by day and never at night, when clocks are set to summer time. */
function shotsOf(count: number): Shot[] {
  const inDay = Math.ceil(count / DAYS);
  const apart = Math.max(1, Math.floor(count / inDay));
  return Array.from({ length: count }, (_, at) => {
    const day = Math.floor((Math.floor(at / inDay) * DAYS) / apart);
    const second = 8 * 3600 + 2 * Math.floor(((at % inDay) * 6 * 3600) / inDay) + 2 * (at % 1000);
    return {
      at,
      clock: clockOf(FIRST_DAY + day * DAY_MS + second * 1000),
      caption: CAPTIONS[at % CAPTIONS.length]!,
      isClip: at % 20 === 9,
    };
  });
}

/** By these names the app guesses where an export is from. */
function nameOf(service: Service, part: number, parts: number): string {
  const number = part > 1 ? `-${part}` : '';
  return {
    snapchat: `mydata~1767225600000${number}`,
    google: `takeout-20260101T090000Z-${String(part).padStart(3, '0')}`,
    icloud: `iCloud Photos Part ${part} of ${parts}`,
    facebook: `facebook-anna-2026-01-01-Ab12Cd${number}`,
    instagram: `instagram-anna-2026-01-01-Ab12Cd${number}`,
    folder: `Old photos${number}`,
  }[service];
}

function writeLoose(path: string, { bytes, clock }: ExportFile, pictures: Buffer[]): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, bytes(pictures));
  const changed = clock && new Date(clock.replace(' ', 'T'));
  if (changed) utimesSync(path, changed, changed);
}

function writeZip(path: string, files: ExportFile[], pictures: Buffer[]): void {
  function* items(): Generator<ZipItem> {
    for (const { name, bytes, clock } of files)
      yield { name, data: bytes(pictures), method: clock ? 0 : 8, time: clock ?? '2026-01-01 09:00:00' };
  }
  const zip = openSync(path, 'w');
  try {
    for (const piece of zipPieces(items())) writeSync(zip, piece);
  } finally {
    closeSync(zip);
  }
}
