// Writes exports to try the import with, and beside each what a family should find in it.

import { writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { Service } from './sample-exports';
import { SERVICES, writeSampleExport } from './sample-exports';

const [folder, wanted = 'all', photos = '200', parts = '2'] = process.argv.slice(2);
const services = wanted === 'all' ? SERVICES : SERVICES.filter((service) => service === wanted);
const [photoCount, partCount] = [Number(photos), Number(parts)];

if (!folder || services.length === 0 || !(photoCount > 0) || !(partCount >= 0)) {
  console.error(
    `Say where to write, and perhaps which service (${SERVICES.join(', ')} or all), how many photos and how many ZIPs (0 for a folder):\n  npm run exports -- ~/Downloads google 20000 4`,
  );
  process.exit(2);
}

for (const service of services) await write(resolve(folder), service);

async function write(target: string, service: Service): Promise<void> {
  const { paths, found } = await writeSampleExport(target, service, { photos: photoCount, parts: partCount });
  writeFileSync(join(target, `${service}.found.json`), JSON.stringify(found, null, 1));
  console.log(paths.join('\n'));
}
