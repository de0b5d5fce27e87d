// Bundles the app into dist/: the host as one module, the page as one classic script with its styles and fonts.
import { build as bundle, context } from 'esbuild';
import { cp, mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = join(dirname(fileURLToPath(import.meta.url)), '..');

const page = {
  absWorkingDir: root,
  entryPoints: { index: 'src/renderer/index.ts' },
  outdir: 'dist/renderer',
  bundle: true,
  format: 'iife',
  target: 'chrome120',
  sourcemap: true,
  legalComments: 'none',
  loader: { '.woff2': 'file', '.svg': 'text' },
  assetNames: 'fonts/[name]',
};

const bridge = {
  absWorkingDir: root,
  entryPoints: { preload: 'src/preload.ts', guards: 'src/shell/page/guards.ts' },
  outdir: 'dist',
  bundle: true,
  format: 'iife',
  target: 'chrome120',
};

const host = {
  absWorkingDir: root,
  entryPoints: { main: 'src/main.ts' },
  outdir: 'dist',
  bundle: true,
  platform: 'node',
  target: 'node20',
  format: 'esm',
  packages: 'external',
  sourcemap: true,
};

/** Builds everything once. */
export async function build() {
  await Promise.all([bundle(page), bundle(bridge), bundle(host), copyStill()]);
}

/** Rebuilds on each change and says so to `changed`; answers a function that ends the watching. */
export async function watch(changed) {
  await copyStill();
  const tell = { name: 'tell', setup: (b) => b.onEnd((result) => result.errors.length || changed()) };
  const contexts = await Promise.all(
    [page, bridge, host].map((each) => context({ ...each, plugins: [tell] })),
  );
  await Promise.all(contexts.map((each) => each.watch()));
  return () => Promise.all(contexts.map((each) => each.dispose()));
}

/** Bundles a tool written in TypeScript and answers the path of the module that Node can run. */
export async function buildTool(name) {
  const outfile = join(root, 'dist', 'tools', `${name}.js`);
  await bundle({ ...host, entryPoints: [`tools/${name}.ts`], outdir: undefined, outfile });
  return outfile;
}

async function copyStill() {
  await mkdir(join(root, 'dist/renderer'), { recursive: true });
  await Promise.all([
    cp(join(root, 'src/renderer/index.html'), join(root, 'dist/renderer/index.html')),
    cp(join(root, 'src/renderer/start.html'), join(root, 'dist/renderer/start.html')),
    cp(join(root, 'assets'), join(root, 'dist/assets'), { recursive: true }),
  ]);
}
