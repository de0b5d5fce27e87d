import { randomBytes } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createFamily } from '../../../tools/phone';
import { startRelay } from '../../../tools/relay/server';
import { defaultSettings } from '../../shared/settings';
import { fakeShell } from '../../shell/fake';
import { createFakeKeystore } from '../../shell/keystore-fake';
import { createArchive } from '../archive/archive';
import { createVault } from '../core/vault';
import { createSyncMeta } from '../sync/sync-meta';
import { mailboxChannels } from './push-pull';
import { PUSH_LEDGER_CAP } from './push-ledger';
import { createRelay } from './relay';

const PHOTOS = 20;
const PHOTO_SIZE = 3_000_000;
const PASSES = 10;

/**
 * One pass of a family with many moments in which nothing changed, as it comes every half minute; and a day's photos from
 * one computer to another. The relay runs in the same process and takes its share.
 */
export default async function bench(): Promise<{ name: string; value: string }[]> {
  const dir = mkdtempSync(join(tmpdir(), 'kh-bench-'));
  const relay = await startRelay();
  const phone = await createFamily(relay);

  async function computer(name: string) {
    const host = {
      dataDir: join(dir, name, 'kinhaven-data'),
      userDataDir: join(dir, name),
      platform: 'linux' as const,
      version: '0.1.0',
      settings: defaultSettings,
      shell: fakeShell({}),
      now: Date.now,
      log: console.error,
      emit: () => undefined,
    };
    const photos = join(host.dataDir, 'archive', 'photos', '2026');
    mkdirSync(photos, { recursive: true });
    const vault = createVault({ ...host, keystore: createFakeKeystore(join(dir, name, 'keystore')) });
    const meta = createSyncMeta(host);
    const { binding, channels, socket } = createRelay({ ...host, vault, meta, ca: relay.certificate });
    await channels['relay:pair-accept']({ code: phone.pairingCode() });
    socket._closeRelaySocket();
    return { meta, photos, ask: mailboxChannels({ ...host, binding, archive: createArchive(host) }) };
  }

  try {
    const [mum, dad] = [await computer('mum'), await computer('dad')];
    const day = Array.from({ length: PHOTOS }, (_, i) => {
      const photo = join(mum.photos, `${i}.jpg`);
      writeFileSync(photo, randomBytes(PHOTO_SIZE));
      return { id: `photo${i}`, photo };
    });
    const megabytes = (PHOTOS * PHOTO_SIZE) / 1e6;
    const pushing = await timed(() => mum.ask['relay:push']({ events: day }));
    const pulling = await timed(() => dad.ask['relay:pull']());

    const moments = Array.from({ length: PUSH_LEDGER_CAP }, (_, i) => ({
      id: `moment-${i}-${'0'.repeat(24)}`,
      text: 'x'.repeat(200),
    }));
    mum.meta.updateSyncMeta((meta) => void (meta.relayPushed = moments.map(({ id }) => id)));
    const idle = await timed(async () => {
      for (let pass = 0; pass < PASSES; pass++) {
        await mum.ask['relay:push']({ events: moments });
        await mum.ask['relay:pull']();
      }
    });
    return [
      { name: 'pushing photos', value: `${(megabytes / pushing).toFixed(0)} MB/s` },
      { name: 'pulling them', value: `${(megabytes / pulling).toFixed(0)} MB/s` },
      {
        name: `a pass with ${PUSH_LEDGER_CAP} moments and nothing new`,
        value: `${((idle / PASSES) * 1000).toFixed(0)} ms`,
      },
    ];
  } finally {
    await relay.close();
    rmSync(dir, { recursive: true, force: true });
  }
}

async function timed(act: () => unknown): Promise<number> {
  const began = performance.now();
  await act();
  return (performance.now() - began) / 1000;
}
