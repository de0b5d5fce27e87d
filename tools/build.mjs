// Bundles the app into dist/ or another folder of the project: the host as one module, the page as one classic script
// with its styles and fonts.
import { build as bundle, context } from 'esbuild';
import { cp, mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = join(dirname(fileURLToPath(import.meta.url)), '..');

const page = {
  absWorkingDir: root,
  entryPoints: { index: 'src/renderer/index.ts' },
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
  bundle: true,
  format: 'iife',
  target: 'chrome120',
};

const host = {
  absWorkingDir: root,
  entryPoints: { main: 'src/main.ts' },
  bundle: true,
  platform: 'node',
  target: 'node20',
  format: 'esm',
  packages: 'external',
  sourcemap: true,
};

/** Builds everything once. */
export async function build(outdir = 'dist') {
  await Promise.all([...parts(outdir).map((part) => bundle(part)), copyStill(outdir)]);
}

/** Rebuilds on each change and says so to `changed`; answers a function that ends the watching. */
export async function watch(changed) {
  await copyStill('dist');
  const tell = { name: 'tell', setup: (b) => b.onEnd((result) => result.errors.length || changed()) };
  const contexts = await Promise.all(parts('dist').map((each) => context({ ...each, plugins: [tell] })));
  await Promise.all(contexts.map((each) => each.watch()));
  return () => Promise.all(contexts.map((each) => each.dispose()));
}

/** Bundles what is written in TypeScript, such as `tools/demo`, and answers the path of the module that Node can run. */
export async function buildTool(name, outdir = 'dist') {
  const outfile = join(root, outdir, `${name}.js`);
  await bundle({ ...host, entryPoints: [`${name}.ts`], outfile });
  return outfile;
}

function parts(outdir) {
  return [
    { ...page, outdir: `${outdir}/renderer` },
    { ...bridge, outdir },
    { ...host, outdir },
  ];
}

async function copyStill(outdir) {
  const [source, home] = [join(root, 'src/renderer'), join(root, outdir, 'renderer')];
  await mkdir(home, { recursive: true });
  await Promise.all([
    cp(join(source, 'index.html'), join(home, 'index.html')),
    cp(join(root, 'assets'), join(root, outdir, 'assets'), { recursive: true }),
  ]);
}
