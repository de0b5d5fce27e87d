// Makes the archive that a family installs: the built app with everything it needs to run.
import { mkdir, mkdtemp, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { archiveName, layOut, pack } from './package-folder';

const packages = join('dist', 'package');
await mkdir(packages, { recursive: true });
const folder = await mkdtemp(join(packages, 'folder-'));
try {
  console.log('Packing the app with its runtime …');
  await layOut(folder);
  const archive = join(packages, archiveName());
  await pack(folder, archive);
  console.log(`${archive} (${Math.round((await stat(archive)).size / 1e6)} MB)`);
} finally {
  await rm(folder, { recursive: true, force: true });
}
