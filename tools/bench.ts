// Runs every benchmark of the project, or those whose path holds one of the given words, and prints what it measured.
import { build } from 'esbuild';
import { readdirSync } from 'node:fs';
import { join, sep } from 'node:path';
import { pathToFileURL } from 'node:url';

type Bench = () => Promise<{ name: string; value: string }[]>;

const wanted = process.argv.slice(2);
const files = ['src', 'test', 'tools']
  .flatMap((dir) => readdirSync(dir, { recursive: true, encoding: 'utf8' }).map((file) => join(dir, file)))
  .filter((file) => file.endsWith('.bench.ts'))
  .filter((file) => wanted.length === 0 || wanted.some((word) => file.includes(word)))
  .toSorted();

for (const file of files) {
  const outfile = join('dist', 'bench', file.split(sep).join('-').replace(/\.ts$/, '.js'));
  await build({
    entryPoints: [file],
    outfile,
    bundle: true,
    platform: 'node',
    format: 'esm',
    target: 'node20',
    packages: 'external',
    sourcemap: 'inline',
  });
  const { default: bench } = (await import(pathToFileURL(outfile).href)) as { default: Bench };
  console.log(`\n${file}`);
  for (const { name, value } of await bench()) console.log(`  ${name.padEnd(64)} ${value}`);
}
process.exit(0);
