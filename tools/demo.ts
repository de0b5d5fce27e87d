// Opens the app on a sample family that lives in a folder of its own; a parent's real data is never touched.
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { writeSampleFamily } from './sample-family';

const userData = join(import.meta.dirname, '..', '..', '.demo', 'first');
const dataDir = join(userData, 'kinhaven-data');

if (!existsSync(join(dataDir, 'config.json'))) {
  console.log('Writing the sample family …');
  await writeSampleFamily(dataDir, new Date());
}
console.log(`The sample family lives in ${userData}; remove that folder to begin again.`);

const app = spawn(process.execPath, [join(import.meta.dirname, '..', 'main.js')], {
  stdio: 'inherit',
  env: { ...process.env, KINHAVEN_USER_DATA: userData },
});
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, () => app.kill(signal));
app.on('exit', (code) => process.exit(code ?? 0));
