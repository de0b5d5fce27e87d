import { randomBytes } from 'node:crypto';
import { createReadStream, createWriteStream, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import type { IncomingMessage } from 'node:http';
import { createServer, get } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { createFamily } from '../../../../tools/phone';
import { testCertificate } from '../../../../tools/relay/certificate';
import { startRelay } from '../../../../tools/relay/server';
import { defaultSettings } from '../../../shared/settings';
import { fakeShell } from '../../../shell/fake';
import { createFakeKeystore } from '../../../shell/keystore-fake';
import { createArchive } from '../../archive/archive';
import { createVault } from '../../core/vault';
import { createSyncMeta } from '../../sync/sync-meta';
import { createRelay } from '../relay';
import { createContexts } from './context';
import { drainChannels } from './drain';

const SIZE = 128 * 1024 * 1024;
const ROUNDS = 8;

/** A phone's clip on its way into the archive, and the same file as a bare https copy. The servers run in this process. */
export default async function bench(): Promise<{ name: string; value: string }[]> {
  const dir = mkdtempSync(join(tmpdir(), 'kh-bench-'));
  const relay = await startRelay();
  const phone = await createFamily(relay);
  const host = {
    dataDir: join(dir, 'kinhaven-data'),
    userDataDir: dir,
    platform: process.platform,
    shell: fakeShell({}),
    version: '0.1.0',
    settings: defaultSettings,
    now: Date.now,
    log: console.error,
    emit: () => undefined,
  };
  const vault = createVault({ ...host, keystore: createFakeKeystore(join(dir, 'keystore')) });
  const client = createRelay({ ...host, vault, meta: createSyncMeta(host), ca: relay.certificate });
  await client.channels['relay:pair-accept']({ code: phone.pairingCode() });
  client.socket._closeRelaySocket();
  const archive = createArchive(host);
  const _archiveRelayCtx = createContexts({ ...host, ...client });
  const channels = drainChannels({ ...host, ...client, archive, _archiveRelayCtx });

  const clip = randomBytes(SIZE);
  await phone.putMedia('clip', clip, { mime: 'video/mp4' });
  const path = join(dir, 'clip.mp4');
  writeFileSync(path, clip);
  const { certificate: cert, key } = await testCertificate();
  const server = createServer({ cert, key }, (_, answer) => {
    createReadStream(path, { highWaterMark: 1024 * 1024 }).pipe(answer);
  });
  await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready));
  const url = `https://127.0.0.1:${(server.address() as AddressInfo).port}`;

  async function bringHome(): Promise<void> {
    const answer = await channels['relay:media-drain']({});
    if (!answer.ok || answer.bytes !== SIZE) throw new Error('The clip didn’t come home.');
    rmSync(answer.taken[0]!.path);
  }

  async function copy(): Promise<void> {
    const answer = await new Promise<IncomingMessage>((answered, failed) => {
      get(url, { ca: cert }, answered).on('error', failed);
    });
    await pipeline(answer, createWriteStream(`${path}.copy`));
    rmSync(`${path}.copy`);
  }

  try {
    const best = { clip: 0, copy: 0 };
    // By turns, and the best of each, because other programs take their share of the machine.
    for (let round = 0; round < ROUNDS; round++) {
      best.copy = Math.max(best.copy, SIZE / 1e6 / (await timed(copy)));
      best.clip = Math.max(best.clip, SIZE / 1e6 / (await timed(bringHome)));
    }
    const share = `${((best.clip / best.copy) * 100).toFixed(0)} %`;
    return [
      { name: 'a phone’s clip on its way home', value: `${best.clip.toFixed(0)} MB/s` },
      {
        name: 'the same file as a bare https copy',
        value: `${best.copy.toFixed(0)} MB/s (the clip: ${share})`,
      },
    ];
  } finally {
    server.close();
    await relay.close();
    rmSync(dir, { recursive: true, force: true });
  }
}

async function timed(act: () => Promise<unknown>): Promise<number> {
  const began = performance.now();
  await act();
  return (performance.now() - began) / 1000;
}
