// Runs the stand-in of the memories' service on its own until it is interrupted, and prints where it is, as JSON:
//
//   node -e "import('./tools/build.mjs').then(({ buildTool }) => buildTool('tools/memories-service/cli'))"
//   node dist/tools/memories-service/cli.js <part.zip> …
import { startMemoriesService } from './server';

const service = await startMemoriesService({ parts: process.argv.slice(2) });
console.log(JSON.stringify(service.settings));
for (const signal of ['SIGINT', 'SIGTERM'] as const)
  process.once(signal, () => void service.close().then(() => process.exit(0)));
