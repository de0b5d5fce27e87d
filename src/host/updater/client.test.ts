import { spawn } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { pack } from '../../../tools/package-folder';
import { enter, publicHalf } from '../../../tools/release-feed';
import { testCertificate } from '../../../tools/relay/certificate';
import { trustingFetch } from '../../../tools/relay/trust';
import { createUpdateClient, type UpdateEvent } from './client';
import { findInstallation, rootInArchive } from './installation';
import type { Feed } from './release';

const target = `${process.platform}-${process.arch}`;
const { privateKey } = generateKeyPairSync('ed25519');

/** A version folder as small as one can be: its runtime only has to run. */
function writeVersion(folder: string, version: string, runtime = '#!/bin/sh\necho v20\n'): string {
  const root = join(folder, rootInArchive(process.platform));
  const home = join(root, 'versions', version);
  mkdirSync(join(home, 'app'), { recursive: true });
  writeFileSync(join(home, 'node'), runtime, { mode: 0o755 });
  // Large enough for a transfer that breaks in the middle.
  writeFileSync(join(home, 'app', 'main.js'), Buffer.alloc(3_000_000, version));
  writeFileSync(join(root, 'current'), `${version}\n`);
  return root;
}

/** Version 1.0.0 is installed, and a server offers what `release` puts there. */
async function world() {
  const dir = mkdtempSync(join(tmpdir(), 'kh-update-'));
  const offered = join(dir, 'offered');
  mkdirSync(offered);
  const root = writeVersion(join(dir, 'home'), '1.0.0');

  /** What the disk has left beyond what the family needs. */
  const disk = { left: Infinity };
  /** Where each transfer of the archive began, and how many of its bytes leave before the line goes dead or breaks. */
  const line = { from: [] as number[], passes: Infinity, breaks: true };
  const { certificate, key } = await testCertificate();
  const server = createServer({ cert: certificate, key }, (request, answer) => {
    const file = join(offered, request.url!.slice(1));
    if (!existsSync(file)) return answer.writeHead(404).end();
    const body = readFileSync(file);
    if (request.url === '/feed.json') return answer.end(body);
    const from = Number(/^bytes=(\d+)-$/.exec(request.headers.range ?? '')?.[1] ?? 0);
    line.from.push(from);
    answer.writeHead(from ? 206 : 200, { 'content-length': body.length - from });
    const part = body.subarray(from, from + line.passes);
    if (part.length === body.length - from) return answer.end(part);
    answer.write(part, () => line.breaks && setTimeout(() => answer.destroy(), 50));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
    rmSync(dir, { recursive: true, force: true });
  });
  const feed = `https://localhost:${(server.address() as AddressInfo).port}/feed.json`;

  async function release(version: string, runtime?: string): Promise<string> {
    const folder = mkdtempSync(join(dir, 'build-'));
    writeVersion(folder, version, runtime);
    const archive = join(offered, `Kinhaven-${version}.tar.gz`);
    await pack(folder, archive, 0);
    await enter(archive, version, privateKey);
    return archive;
  }

  /** Starts the app that is installed, as far as updates go. */
  function start(version = '1.0.0') {
    const events: UpdateEvent[] = [];
    const installation = findInstallation(join(root, 'versions', version, 'app'))!;
    const client = createUpdateClient({
      settings: { feed, publicKey: publicHalf(privateKey) },
      version,
      installation,
      tell: (event) => void events.push(event),
      fetch: trustingFetch(certificate),
      hasRoom: (_, bytes = 0) => Promise.resolve(disk.left >= bytes),
    });
    const kinds = () => events.map(({ kind }) => kind).filter((kind) => kind !== 'progress');
    const settled = () => expect.poll(() => kinds().at(-1)).toMatch(/downloaded|error|none/);
    return { client, installation, events, kinds, settled };
  }

  const installed = () => ({
    starts: readFileSync(join(root, 'current'), 'utf8').trim(),
    versions: readdirSync(join(root, 'versions')).toSorted(),
  });
  const downloads = () => (existsSync(join(root, 'downloads')) ? readdirSync(join(root, 'downloads')) : []);
  /** Has a process of its own, as the app of somebody else who is logged in. */
  function run(version: string) {
    const program = join(root, 'versions', version, 'node');
    const running = spawn(process.execPath, ['-e', 'setInterval(String, 1e9)', program]);
    onTestFinished(() => void running.kill());
    return running;
  }
  return { dir, release, start, installed, run, downloads, disk, line, feedFile: join(offered, 'feed.json') };
}

test('a newer build comes home while the app runs, takes its place at the quit, and then clears away the old one', async () => {
  const { release, start, installed } = await world();
  await release('1.10.0');
  const first = start();
  expect(await first.client.check()).toBe('1.10.0');
  await first.settled();
  expect(first.kinds()).toEqual(['checking', 'found', 'downloaded']);
  expect(first.events).toContainEqual({
    kind: 'progress',
    percent: expect.any(Number) as number,
    bps: expect.any(Number) as number,
  });
  expect(installed()).toEqual({ starts: '1.0.0', versions: ['1.0.0', '1.10.0'] });

  const [runtime, entry] = first.client.install()!;
  expect([dirname(runtime!), installed().starts]).toEqual([dirname(dirname(entry!)), '1.10.0']);
  // A link still starts the version before: what is in place isn't fetched again, and nothing is taken from under it.
  const old = start();
  await old.client.check();
  await old.settled();
  expect([old.kinds(), installed().versions]).toEqual([
    ['checking', 'found', 'downloaded'],
    ['1.0.0', '1.10.0'],
  ]);

  const second = start('1.10.0');
  expect(await second.client.check()).toBe('1.10.0');
  expect([second.kinds(), second.client.install()]).toEqual([['checking', 'none'], null]);
  await expect.poll(installed).toEqual({ starts: '1.10.0', versions: ['1.10.0'] });
});

test('whoever else is logged in keeps the version that they run, and the one that waits for their quit', async () => {
  const { release, start, installed, run } = await world();
  await release('2.0.0');
  const other = start();
  await other.client.check();
  await other.settled();
  await start().installation.tidy();
  expect(other.client.install()).not.toBe(null);

  const running = run('1.0.0');
  await once(running, 'spawn');
  await start('2.0.0').installation.tidy();
  expect(installed()).toEqual({ starts: '2.0.0', versions: ['1.0.0', '2.0.0'] });
  running.kill();
  await once(running, 'exit');
  await start('2.0.0').installation.tidy();
  expect(installed()).toEqual({ starts: '2.0.0', versions: ['2.0.0'] });
});

test('two who are logged in bring the same update home at once, and neither harms the other’s', async () => {
  const { release, start, installed, dir } = await world();
  const [tried, go] = [join(dir, 'tried'), join(dir, 'go')];
  await release('2.0.0', `#!/bin/sh\necho >>'${tried}'\nuntil rm '${go}' 2>/dev/null; do sleep 0.05; done\n`);
  const unpacking = () => existsSync(tried) && readFileSync(tried).length;
  const one = start();
  await one.client.check();
  await expect.poll(unpacking).toBe(1);
  const other = start();
  await other.client.check();
  await expect.poll(unpacking).toBe(2);
  const home = () => [one, other].filter(({ kinds }) => kinds().at(-1) === 'downloaded').length;
  writeFileSync(go, '');
  await expect.poll(home).toBe(1);
  // The first of them starts it at once.
  const [runtime] = (one.client.install() ?? other.client.install())!;
  const { ino } = statSync(runtime!);
  writeFileSync(go, '');
  await expect.poll(home).toBe(2);
  expect(statSync(runtime!).ino).toBe(ino);
  expect(installed()).toEqual({ starts: '2.0.0', versions: ['1.0.0', '2.0.0'] });
});

test('whatever is wrong with an update, the working copy stays as it was', async () => {
  const { release, start, installed, feedFile } = await world();
  const change = (edit: (entry: Feed[string]) => void) => () => {
    const feed = JSON.parse(readFileSync(feedFile, 'utf8')) as Feed;
    edit(feed[target]!);
    writeFileSync(feedFile, JSON.stringify(feed));
  };
  const cases: [version: string, harm: (archive: string) => void, told: string][] = [
    ['0.9.9', () => undefined, ''],
    ['1.0.0', () => undefined, ''],
    [
      '2.0.0',
      (archive) => writeFileSync(archive, readFileSync(archive).fill(1, 1_000_000, 1_000_001)),
      'isn’t the file',
    ],
    ['2.0.0', change((entry) => (entry.signature = Buffer.alloc(64).toString('base64'))), 'isn’t signed'],
    // An old build, well signed, under a new number.
    ['0.9.9', change((entry) => (entry.version = '2.0.0')), 'isn’t signed'],
    ['2.0.0', change((entry) => (entry.file = '../feed.json')), 'makes no sense'],
    ['2.0.0', () => writeFileSync(feedFile, '<html>'), 'can’t be read'],
    ['2.0.0', (archive) => rmSync(archive), 'answered 404'],
  ];
  for (const [version, harm, told] of cases) {
    rmSync(feedFile, { force: true });
    harm(await release(version));
    const { client, events, settled } = start();
    await client.check().catch(() => undefined);
    await settled();
    const end = events.at(-1)!;
    expect(end.kind === 'error' ? end.error.message : end.kind).toContain(told || 'none');
    expect([client.install(), installed()]).toEqual([null, { starts: '1.0.0', versions: ['1.0.0'] }]);
  }

  await release('2.0.0', '#!/bin/sh\nexit 1\n');
  const { client, settled, events } = start();
  await client.check();
  await settled();
  expect(events.at(-1)).toMatchObject({ error: { message: 'This computer can’t run the new version' } });
  expect([client.install(), installed()]).toEqual([null, { starts: '1.0.0', versions: ['1.0.0'] }]);
});

test('an update never takes the room that the family needs, nor keeps it', async () => {
  const { release, start, downloads, disk, line, feedFile } = await world();
  await release('2.0.0');
  line.passes = 1_000_000;
  const { client, events } = start();
  await client.check();
  await expect.poll(() => events.at(-1)).toMatchObject({ kind: 'error' });
  expect(downloads()).toHaveLength(1);

  disk.left = 4_000_000;
  await expect(client.download()).rejects.toThrow('isn’t enough room');
  expect([line.from, downloads().length]).toEqual([[0], 1]);

  // Somebody else has filled it meanwhile, and there is no line.
  disk.left = -1;
  rmSync(feedFile);
  await expect(client.check()).rejects.toThrow();
  expect(downloads()).toEqual([]);
});

test('a broken download goes on where it broke, and one that hangs is begun again', async () => {
  const { release, start, installed, line } = await world();
  await release('2.0.0');
  line.passes = 1_000_000;
  const { client, events, kinds, settled } = start();
  await client.check();
  await settled();
  expect(events.at(-1)).toMatchObject({ kind: 'error' });

  line.breaks = false;
  const hanging = client.download();
  await expect.poll(() => line.from.length).toBe(2);
  await expect.poll(() => events.at(-1)).toMatchObject({ kind: 'progress' });
  line.passes = Infinity;
  await Promise.all([client.download(), hanging]);
  const [, second, third] = line.from;
  expect([second! > 0, third! >= second!, line.from.length]).toEqual([true, true, 3]);
  expect(kinds()).toEqual(['checking', 'found', 'error', 'downloaded']);

  // The power fails before the app has quit: the old version starts, and takes the archive that is already here.
  const next = start();
  await next.client.check();
  await next.settled();
  expect([line.from.length, next.kinds().at(-1), installed().starts]).toEqual([3, 'downloaded', '1.0.0']);
});
