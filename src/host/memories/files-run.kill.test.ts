import { build, type Plugin } from 'esbuild';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { phone, relay } from '../relay/test-relay';
import { archiveOf, mediaOf, partOf, snapIdOf } from './test-memories';

const MEMORIES = 150;

/** The app itself knows nothing of its tests. */
const withoutTests: Plugin = {
  name: 'without tests',
  setup(bundling) {
    bundling.onResolve({ filter: /^vitest$/ }, ({ path }) => ({ path, namespace: 'none' }));
    bundling.onLoad({ filter: /./, namespace: 'none' }, () => ({
      contents: 'export const expect = () => undefined, onTestFinished = () => undefined;',
    }));
  },
};

test('a run that is killed again and again brings each memory once', async () => {
  const mac = await archiveOf(relay, phone);
  const all = Array.from({ length: MEMORIES }, (_, n) => ({ n }));
  mac.put('mydata~17.zip', partOf(all.slice(0, 80), all));
  mac.put('mydata~17-2.zip', partOf(all.slice(80)));
  const { runId } = await mac.create();

  const sender = join(mac.dir, 'sender.mjs');
  // Where it looks for packages.
  symlinkSync(join(import.meta.dirname, '../../../node_modules'), join(mac.dir, 'node_modules'), 'junction');
  const { url, certificate, config } = relay;
  const address = JSON.stringify({ url, certificate, config, calls: [] });
  await build({
    stdin: {
      resolveDir: import.meta.dirname,
      contents: `
        import { archiveOf } from './test-memories';
        const mac = await archiveOf(${address}, null, { dir: ${JSON.stringify(mac.dir)} });
        await mac.start(${JSON.stringify(runId)});
        process.exit();`,
    },
    outfile: sender,
    bundle: true,
    platform: 'node',
    format: 'esm',
    packages: 'external',
    plugins: [withoutTests],
  });
  for (let kill = 0; kill < 8; kill++) {
    const seen = relay.calls.length;
    const child = spawn(process.execPath, [sender], { stdio: ['ignore', 'ignore', 'inherit'] });
    const ended = once(child, 'exit');
    // Each time somewhere else in the way of a memory.
    const made = () => relay.calls.length - seen;
    await expect.poll(made, { interval: 1, timeout: 20_000 }).toBeGreaterThan(20 + 11 * kill);
    child.kill('SIGKILL');
    await ended;
  }

  const next = await archiveOf(relay, phone, { dir: mac.dir });
  // As long as this computer doesn't reach its family nothing sends.
  expect(await next.channels['snap:run-status']({})).toMatchObject({ runs: [{ state: 'interrupted' }] });
  expect(await next.resume()).toMatchObject({ runs: [{ state: 'done', counts: { sent: MEMORIES } }] });
  const { items } = await phone.pull();
  const sent = new Map(items.flatMap(({ snapId, id }) => (snapId ? [[snapId, id as string]] : [])));
  expect(new Set(sent.keys())).toEqual(new Set(all.map(({ n }) => snapIdOf(n))));
  expect((await phone.listMedia()).eventIds).toHaveLength(3 * MEMORIES);
  for (const { n } of all)
    expect((await phone.getMedia(sent.get(snapIdOf(n))!)).bytes.equals(mediaOf({ n }))).toBe(true);
});
