import { build } from 'esbuild';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { jpegBytes } from '../archive/testing/media-files';
import { testImports } from './test-imports';
import { zipBytes } from './zip/testing/zip-writer';

const PHOTOS = 600;

test('an import that is killed again and again loses no photo, doubles none and leaves nothing behind', async () => {
  const root = mkdtempSync(join(tmpdir(), 'kh-kill-'));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
  const [source, temp] = [join(root, 'export'), join(root, 'temp')];
  for (const folder of [source, temp]) mkdirSync(folder);
  const photo = (at: number) =>
    Buffer.concat([jpegBytes({ dto: '2019:07:14 09:15:33' }), Buffer.alloc(9000, `${at} `)]);
  // Names that meet in one year.
  const items = Array.from({ length: PHOTOS }, (_, at) => ({
    name: `roll ${at % 3}/${at % 200}.jpg`,
    data: photo(at),
  }));
  writeFileSync(join(source, 'one.zip'), zipBytes(items.slice(0, PHOTOS / 2)));
  for (const [at, { data }] of items.slice(PHOTOS / 2).entries())
    writeFileSync(join(source, `${at % 250}-${at}.jpg`), data);

  const options = { root, unpacking: { tempDir: temp } };
  const importer = join(root, 'importer.mjs');
  await build({
    stdin: {
      resolveDir: import.meta.dirname,
      contents: `
        import { testImports } from './test-imports';
        const onProgress = ({ phase }) => process.stdout.write(phase);
        testImports({ ...${JSON.stringify(options)}, onProgress }).bringIn(${JSON.stringify(source)});`,
    },
    outfile: importer,
    bundle: true,
    platform: 'node',
    format: 'esm',
    packages: 'external',
  });
  const archive = join(root, 'user', 'kinhaven-data', 'archive', 'imports');
  mkdirSync(archive, { recursive: true });
  const stored = () =>
    readdirSync(archive, { recursive: true, encoding: 'utf8' }).filter((name) => name.endsWith('.jpg'));
  const reached = new Set<number>();
  for (let kill = 0; kill < 10; kill++) {
    const child = spawn(process.execPath, [importer], { stdio: ['ignore', 'pipe', 'inherit'] });
    const ended = once(child, 'exit');
    await Promise.race([once(child.stdout, 'data'), ended]);
    // Every third while it unpacks, the others among the photos.
    const enough = kill % 3 ? stored().length + kill * 4 : 0;
    while (stored().length < enough && child.exitCode === null)
      await new Promise((wait) => setTimeout(wait, 1));
    child.kill('SIGKILL');
    await ended;
    reached.add(stored().length);
  }
  expect(reached.size).toBeGreaterThan(5);

  const { bringIn } = testImports(options);
  const answer = await bringIn(source);
  expect(answer).toMatchObject({ ok: true, added: PHOTOS, skipped: 0, failed: 0 });
  const contents = stored().map((name) => readFileSync(join(archive, name), 'latin1'));
  expect([contents.length, new Set(contents).size]).toEqual([PHOTOS, PHOTOS]);
  expect([readdirSync(temp), readdirSync(join(archive, 'Old_photos'))]).toEqual([[], ['2019']]);
});
