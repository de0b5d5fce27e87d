import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { defaultSettings } from '../../shared/settings';
import { createTunnel } from './tunnel';

/** Stands for the tunnel program: tells its process, then says `words`, and stays. */
const program = (words: string) => `#!/bin/sh
echo "$$ $*" >> "$0.log"
printf '%s\\n' ${words} >&2
exec sleep 60
`;
const good = program(`'INF Requesting new quick Tunnel' 'INF |  https://calm-river-7.tunnel.example  |'`);

async function place(assets: Record<string, string | Uint8Array>, platform: NodeJS.Platform = 'linux') {
  const root = mkdtempSync(join(tmpdir(), 'kh-tunnel-'));
  const dataDir = join(root, 'kinhaven-data');
  mkdirSync(dataDir);
  const fetched: string[] = [];
  const server = createServer(({ url }, response) => {
    fetched.push(url!);
    const asset = assets[url!.replace('/v1/', '')];
    response.writeHead(asset ? 200 : 404, { 'content-length': asset?.length ?? 0 }).end(asset);
  });
  await new Promise<void>((resolve) => void server.listen(0, '127.0.0.1', resolve));
  const digests = Object.entries(assets).map(([name, asset]) => [
    name,
    createHash('sha256').update(asset).digest('hex'),
  ]);
  const tunnelTool = {
    downloads: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    release: 'v1',
    sha256: Object.fromEntries(digests) as Record<string, string>,
    domain: 'tunnel.example',
  };
  const settings = { ...defaultSettings, tunnelTool };
  const options = { dataDir, userDataDir: root, platform, arch: 'x64', settings };
  const started = (): string[] => {
    const log = join(dataDir, 'cloudflared.log');
    return existsSync(log) ? readFileSync(log, 'utf8').trim().split('\n') : [];
  };
  const create = (patience?: number) => {
    const tunnel = createTunnel({ ...options, patience });
    onTestFinished(() => tunnel.stop());
    return tunnel;
  };
  onTestFinished(() => {
    server.close();
    server.closeAllConnections();
    rmSync(root, { recursive: true, force: true });
  });
  return { create, dataDir, tunnelTool, fetched, started };
}

const isRunning = (pid: number): boolean => {
  try {
    process.kill(pid, 0);
    return true;
  } catch {
    return false;
  }
};

test('the program is fetched once, checked before each start, and runs once for all who ask', async () => {
  const { create, dataDir, fetched, started } = await place({ 'cloudflared-linux-amd64': good });
  const tunnel = create();
  const progress: string[] = [];
  const start = () => tunnel._startCloudflaredTunnel(4321, (message) => void progress.push(message));
  const address = 'https://calm-river-7.tunnel.example';
  expect(await Promise.all([start(), start()])).toEqual([address, address]);
  expect([await start(), tunnel.address()]).toEqual([address, address]);
  expect(progress).toEqual([
    'Downloading secure tunnel tool (one-time)…',
    'Downloading… 100%',
    'Download complete — starting tunnel…',
  ]);
  expect(started()).toEqual([expect.stringMatching(/^\d+ tunnel --url http:\/\/localhost:4321$/)]);

  const pid = parseInt(started()[0]!, 10);
  tunnel.stop();
  await expect.poll(() => isRunning(pid)).toBe(false);
  expect(tunnel.address()).toBeNull();

  await create()._startCloudflaredTunnel(1, () => undefined);
  expect(fetched).toHaveLength(1);
  // Somebody has put another program in its place.
  writeFileSync(join(dataDir, 'cloudflared'), program('https://evil.tunnel.example'));
  expect(await create()._startCloudflaredTunnel(1, () => undefined)).toBe(address);
  expect(fetched).toHaveLength(2);
});

test('on macOS it comes packed, and what was unpacked is checked just as well', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kh-pack-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  writeFileSync(join(folder, 'cloudflared'), good);
  execFileSync('tar', ['czf', 'tool.tgz', 'cloudflared'], { cwd: folder });
  const packed = readFileSync(join(folder, 'tool.tgz'));
  const { create, dataDir, fetched } = await place({ 'cloudflared-darwin-amd64.tgz': packed }, 'darwin');
  const start = () => create()._startCloudflaredTunnel(1, () => undefined);
  expect([await start(), await start()]).toEqual(Array(2).fill('https://calm-river-7.tunnel.example'));
  expect([fetched.length, existsSync(join(dataDir, 'cloudflared.tgz'))]).toEqual([1, false]);
  writeFileSync(join(dataDir, 'cloudflared'), program('https://evil.tunnel.example'));
  expect(await start()).toBe('https://calm-river-7.tunnel.example');

  const broken = await place({ 'cloudflared-darwin-amd64.tgz': 'no archive' }, 'darwin');
  const progress: string[] = [];
  expect(await broken.create()._startCloudflaredTunnel(1, (words) => void progress.push(words))).toBeNull();
  expect(progress.slice(-2)).toEqual(['Extracting…', 'Download failed — tar exit 2']);
});

test('a program that isn’t the one expected never runs and isn’t kept', async () => {
  const { create, dataDir, tunnelTool, started } = await place({ 'cloudflared-linux-amd64': good });
  const failure = async () => {
    const progress: string[] = [];
    expect(await create()._startCloudflaredTunnel(1, (words) => void progress.push(words))).toBeNull();
    return progress.at(-1);
  };
  tunnelTool.sha256['cloudflared-linux-amd64'] = '0'.repeat(64);
  expect(await failure()).toBe('Download failed — the file is not the one that Kinhaven knows');
  tunnelTool.release = 'v2';
  expect(await failure()).toBe('Download failed (HTTP 404) — public link unavailable');
  // A build that knows no program for this computer asks for none.
  tunnelTool.sha256 = {};
  expect(await failure()).toBeUndefined();
  expect([existsSync(join(dataDir, 'cloudflared')), started()]).toEqual([false, []]);
});

test('a program that names no address of its own is stopped', async () => {
  const words = `'ERR Post "https://api.tunnel.example/tunnel": no such host' https://Other.example`;
  const { create, started } = await place({ 'cloudflared-linux-amd64': program(words) });
  const tunnel = create(700);
  expect(await tunnel._startCloudflaredTunnel(1, () => undefined)).toBeNull();
  expect(tunnel.address()).toBeNull();
  await expect.poll(() => isRunning(parseInt(started()[0]!, 10))).toBe(false);
});
