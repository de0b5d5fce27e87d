// For benchmarks against a relay: a computer of a family as the app sets it up, servers in processes of their own, and two
// ways of doing the same compared.

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Phone, RelayAddress } from '../../../tools/phone';
import { testCertificate } from '../../../tools/relay/certificate';
import { defaultSettings, type Settings } from '../../shared/settings';
import { fakeShell } from '../../shell/fake';
import { createFakeKeystore } from '../../shell/keystore-fake';
import type { Shell } from '../../shell/index';
import { createArchive } from '../archive/archive';
import { createVault } from '../core/vault';
import { createSyncMeta } from '../sync/sync-meta';
import { createRelay } from './relay';

export interface BenchComputerOptions {
  relay: Pick<RelayAddress, 'certificate'>;
  phone: Phone;
  /** Its own folder. */
  dir: string;
  /** As what it joins. */
  kind?: 'admin' | 'archive';
  settings?: Partial<Settings>;
  shell?: Shell;
}

export async function benchComputer({
  relay,
  phone,
  dir,
  kind = 'admin',
  settings,
  shell = fakeShell({}),
}: BenchComputerOptions) {
  const host = {
    dataDir: join(dir, 'kinhaven-data'),
    userDataDir: dir,
    platform: process.platform,
    version: '0.1.0',
    settings: { ...defaultSettings, ...settings },
    shell,
    now: Date.now,
    log: console.error,
    emit: () => true,
  };
  const keystore = createFakeKeystore(join(dir, 'keystore'));
  const vault = createVault({ ...host, keystore });
  const meta = createSyncMeta(host);
  const client = createRelay({ ...host, keystore, vault, meta, ca: relay.certificate });
  if (kind === 'admin') await client.channels['relay:pair-accept']({ code: phone.pairingCode() });
  else {
    const { inviteId, accessCode } = await phone.invite(kind);
    await client.channels['relay:invite-accept']({ inviteId, code: accessCode });
  }
  client.socket._closeRelaySocket();
  client.format.configure({ mediaFmt: 'm1' });
  return { ...host, ...client, meta, archive: createArchive(host) };
}

/**
 * How long each way takes, in seconds: the best of several rounds, by turns, because other programs take their share of the
 * machine. `clear`: what a round has left behind.
 */
export async function fastest(
  ways: Record<string, () => Promise<unknown>>,
  rounds: number,
  clear?: () => Promise<void>,
): Promise<[name: string, seconds: number][]> {
  const best = new Map<string, number>();
  for (let round = 0; round < rounds; round++)
    for (const [name, act] of Object.entries(ways)) {
      best.set(name, Math.min(best.get(name) ?? Infinity, await timed(act)));
      await clear?.();
    }
  return [...best];
}

export async function timed(act: () => unknown): Promise<number> {
  const began = performance.now();
  await act();
  return (performance.now() - began) / 1000;
}

export async function startRelayApart(): Promise<RelayAddress & { stop: () => void }> {
  const { greeting, stop } = await startApart('tools/relay/cli', '--port', '0');
  const [url] = /https:\S+:\d+/.exec(greeting)!;
  return { url, certificate: (await testCertificate()).certificate, stop };
}

/** A tool in a process of its own, as every server is: here it would take its turns with what is measured. */
export async function startApart(
  tool: string,
  ...args: string[]
): Promise<{ greeting: string; stop: () => void }> {
  const tools = pathToFileURL(join(process.cwd(), 'tools', 'build.mjs')).href;
  const { buildTool } = (await import(tools)) as { buildTool: (name: string) => Promise<string> };
  const server = spawn(process.execPath, [await buildTool(tool), ...args], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const [greeting] = (await once(server.stdout, 'data')) as [Buffer];
  return { greeting: String(greeting), stop: () => server.kill() };
}

/** Takes everything off the relay, so that the next round begins anew. */
export async function forgetMedia(phone: Phone): Promise<void> {
  for (const key of (await phone.listMedia()).eventIds)
    await phone.call('DELETE', `/v1/media/${encodeURIComponent(key)}`);
}
