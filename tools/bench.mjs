// Runs every benchmark of the project, or those whose path holds one of the given words, and prints what it measured.
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { buildTool } from './build.mjs';

const wanted = process.argv.slice(2);
const files = ['src', 'test', 'tools']
  .flatMap((dir) => readdirSync(dir, { recursive: true }).map((file) => join(dir, file)))
  .filter((file) => file.endsWith('.bench.ts'))
  .filter((file) => wanted.length === 0 || wanted.some((word) => file.includes(word)))
  .toSorted((a, b) => a.localeCompare(b));

for (const file of files) {
  const built = await buildTool(file.replace(/\.ts$/, ''));
  const { default: bench } = await import(pathToFileURL(built).href);
  console.log(`\n${file}`);
  for (const { name, value } of await bench()) console.log(`  ${name.padEnd(64)} ${value}`);
}
process.exit(0);
