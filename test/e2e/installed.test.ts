import { generateKeyPairSync } from 'node:crypto';
import { once } from 'node:events';
import {
  cpSync,
  createReadStream,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { rootInArchive, runtimeName } from '../../src/host/updater/installation';
import type { Kinhaven } from '../../src/shared/bridge/index';
import { layOut, pack } from '../../tools/package-folder';
import { root } from '../../tools/build.mjs';
import { enter, publicHalf } from '../../tools/release-feed';
import { testCertificate } from '../../tools/relay/certificate';
import { launch, spawnHost } from './app';

declare const kinhaven: Kinhaven;

test('the installed app runs outside the project, and is the newer version after it was closed', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'kh-installed-'));
  const [home, build, offered] = ['home', 'build', 'offered'].map((name) => join(dir, name));
  mkdirSync(offered!);
  const launcher = await layOut(home!, '1.0.0');
  const versions = join(home!, rootInArchive(process.platform), 'versions');
  // The newer one borrows runtime and packages, which would take most of the test's time.
  const newer = join(build!, rootInArchive(process.platform), 'versions', '1.1.0');
  cpSync(join(versions, '1.0.0', 'app'), join(newer, 'app'), { recursive: true });
  writeFileSync(join(newer, 'package.json'), JSON.stringify({ version: '1.1.0', type: 'module' }));
  symlinkSync(process.execPath, join(newer, 'node'));
  symlinkSync(join(root, 'node_modules'), join(newer, 'node_modules'));
  const archive = join(offered!, 'Kinhaven-1.1.0.tar.gz');
  await pack(build!, archive, 1);
  const { privateKey } = generateKeyPairSync('ed25519');
  await enter(archive, '1.1.0', privateKey);

  const { certificate, key, file } = await testCertificate();
  const server = createServer({ cert: certificate, key }, (request, answer) =>
    createReadStream(join(offered!, basename(request.url!))).pipe(answer),
  ).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
    rmSync(dir, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
  });

  const feed = `https://localhost:${(server.address() as AddressInfo).port}/feed.json`;
  const updating = {
    env: { NODE_EXTRA_CA_CERTS: file },
    settings: { updates: { feed, publicKey: publicHalf(privateKey) } },
  };
  const app = await launch({ program: [launcher], ...updating });
  const ready = app.page.evaluate(
    () =>
      new Promise((resolve) =>
        kinhaven.updater.onStatus((status) => /ready|error/.test(status.state) && resolve(status)),
      ),
  );
  expect(await app.page.evaluate(async () => [kinhaven.version, await kinhaven.updater.check()])).toEqual([
    '1.0.0',
    { ok: true, version: '1.1.0' },
  ]);
  expect(await ready).toEqual({ state: 'ready', version: '1.1.0' });

  await app.close();
  // A link still names the version before.
  const old = join(versions, '1.0.0');
  spawnHost(app.userData, {
    ...updating,
    program: [join(old, runtimeName(process.platform)), join(old, 'app', 'main.js')],
    args: ['kinhaven://join?invite=0123456789abcdef'],
  });
  await app.reopened();
  expect(await app.page.evaluate(() => kinhaven.version)).toBe('1.1.0');
  await expect.poll(() => app.page.locator('#joinInviteId').inputValue()).toBe('0123456789abcdef');
  await expect.poll(() => readdirSync(versions), { timeout: 20_000 }).toEqual(['1.1.0']);
});
