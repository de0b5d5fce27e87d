import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { Agent, request } from 'node:https';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { createFamily, type RelayAddress } from '../../../../tools/phone';
import { testCertificate } from '../../../../tools/relay/certificate';
import { MEDIA_CHUNK } from '../../../shared/media-objects';
import { defaultSettings } from '../../../shared/settings';
import { createFakeKeystore } from '../../../shell/keystore-fake';
import { createVault } from '../../core/vault';
import { createSyncMeta } from '../../sync/sync-meta';
import { createRelay } from '../relay';
import { createContexts } from './context';
import { _putObject } from './upload';

const SIZE = 256 * 1024 * 1024;
const ROUNDS = 8;

/** A clip on its way up, and the same file sent bare to the same server, which keeps both in parts of the same size. */
export default async function bench(): Promise<{ name: string; value: string }[]> {
  const dir = mkdtempSync(join(tmpdir(), 'kh-bench-'));
  const relay = await startRelayApart();
  try {
    return await measure(relay, dir);
  } finally {
    relay.stop();
    rmSync(dir, { recursive: true, force: true });
  }
}

async function measure(relay: RelayAddress, dir: string): Promise<{ name: string; value: string }[]> {
  const phone = await createFamily(relay);
  const host = {
    dataDir: join(dir, 'kinhaven-data'),
    version: '0.1.0',
    settings: defaultSettings,
    now: Date.now,
    log: console.error,
    emit: () => undefined,
  };
  const vault = createVault({ ...host, keystore: createFakeKeystore(join(dir, 'keystore')) });
  const meta = createSyncMeta(host);
  const client = createRelay({ ...host, vault, meta, ca: relay.certificate });
  await client.channels['relay:pair-accept']({ code: phone.pairingCode() });
  client.socket._closeRelaySocket();
  client.format.configure({ mediaFmt: 'm1' });
  const ctx = createContexts({ ...host, ...client })();
  const path = join(dir, 'clip.mp4');
  writeFileSync(path, randomBytes(SIZE));

  const agent = new Agent({ ca: relay.certificate, keepAlive: true });
  const headers = { authorization: `Bearer ${phone.token}`, 'x-device-id': 'copy', 'x-app-version': '0' };
  const put = (to: string, body: Buffer) =>
    new Promise<number | undefined>((sent, failed) => {
      const call = request(relay.url + to, { method: 'PUT', agent, headers }, (answer) =>
        answer.resume().on('end', () => sent(answer.statusCode)),
      );
      call.on('error', failed).end(body);
    });

  const ways: Record<string, () => Promise<unknown>> = {
    'a clip on its way up, sealed': () => _putObject(ctx, 'clip', { path }, 'video/mp4'),
    async 'the same file as a bare https copy'() {
      const file = await open(path);
      const part = Buffer.alloc(4 + MEDIA_CHUNK, 'KHM1');
      for (let i = 0; i < SIZE / MEDIA_CHUNK; i++) {
        await file.read(part, 4, MEDIA_CHUNK, i * MEDIA_CHUNK);
        if ((await put(`/v1/media/copy/${i}`, part)) !== 200) throw new Error('The server kept nothing.');
      }
      await file.close();
    },
  };

  const best = new Map<string, number>();
  // By turns, and the best of each, because other programs take their share of the machine.
  for (let round = 0; round < ROUNDS; round++)
    for (const [name, send] of Object.entries(ways))
      best.set(name, Math.max(best.get(name) ?? 0, SIZE / 1e6 / (await timed(send))));
  const [clip = 0] = best.values();
  return [...best].map(([name, speed]) => ({
    name,
    value: `${speed.toFixed(0)} MB/s${speed === clip ? '' : ` (the clip: ${((clip / speed) * 100).toFixed(0)} %)`}`,
  }));
}

/** In a process of its own, as every relay is: here it would take its turns with the uploads that are measured. */
export async function startRelayApart(): Promise<RelayAddress & { stop: () => void }> {
  const tools = pathToFileURL(join(process.cwd(), 'tools', 'build.mjs')).href;
  const { buildTool } = (await import(tools)) as { buildTool: (name: string) => Promise<string> };
  const server = spawn(process.execPath, [await buildTool('relay/cli'), '--port', '0'], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const [greeting] = (await once(server.stdout, 'data')) as [Buffer];
  const [url] = /https:\S+:\d+/.exec(String(greeting))!;
  const { certificate } = await testCertificate();
  return { url, certificate, stop: () => server.kill() };
}

async function timed(act: () => Promise<unknown>): Promise<number> {
  const began = performance.now();
  await act();
  return (performance.now() - began) / 1000;
}
