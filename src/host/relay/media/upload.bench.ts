import { randomBytes } from 'node:crypto';
import { createReadStream, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { request } from 'node:https';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createFamily } from '../../../../tools/phone';
import { startRelay } from '../../../../tools/relay/server';
import { defaultSettings } from '../../../shared/settings';
import { createFakeKeystore } from '../../../shell/keystore-fake';
import { createVault } from '../../core/vault';
import { createSyncMeta } from '../../sync-folder/sync-meta';
import { createRelay } from '../relay';
import { createContexts } from './context';
import { _putObject } from './upload';

const SIZE = 256 * 1024 * 1024;
const ROUNDS = 3;

/** A clip on its way up, and the same file sent as it is to the same server, which runs in this process. */
export default async function bench(): Promise<{ name: string; value: string }[]> {
  const dir = mkdtempSync(join(tmpdir(), 'kh-bench-'));
  const relay = await startRelay();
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
  client.format.configure(relay.config);
  const ctx = createContexts({ ...host, ...client })();
  const path = join(dir, 'clip.mp4');
  writeFileSync(path, randomBytes(SIZE));

  const copy = () =>
    new Promise<void>((sent, failed) => {
      const call = request(`${relay.url}/v1/copy`, { method: 'PUT', ca: relay.certificate }, (answer) =>
        answer.resume().on('end', sent),
      );
      call.on('error', failed);
      createReadStream(path, { highWaterMark: 1024 * 1024 }).pipe(call);
    });

  try {
    const seconds = { upload: Infinity, copy: Infinity };
    for (let round = 0; round < ROUNDS; round++) {
      seconds.copy = Math.min(seconds.copy, await timed(copy));
      seconds.upload = Math.min(
        seconds.upload,
        await timed(() => _putObject(ctx, 'clip', { path }, 'video/mp4')),
      );
    }
    const speed = (time: number) => `${(SIZE / 1e6 / time).toFixed(0)} MB/s`;
    return [
      { name: 'a clip on its way up, sealed', value: speed(seconds.upload) },
      { name: 'the same file as a bare https copy', value: speed(seconds.copy) },
      { name: 'share of the copy’s speed', value: `${((seconds.copy / seconds.upload) * 100).toFixed(0)} %` },
    ];
  } finally {
    await relay.close();
    rmSync(dir, { recursive: true, force: true });
  }
}

async function timed(act: () => Promise<unknown>): Promise<number> {
  const began = performance.now();
  await act();
  return (performance.now() - began) / 1000;
}
