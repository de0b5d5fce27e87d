import { randomBytes } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createFamily } from '../../../tools/phone';
import { startRelay } from '../../../tools/relay/server';
import { benchComputer, timed } from './bench-computer';
import { mailboxChannels } from './push-pull';
import { PUSH_LEDGER_CAP } from './push-ledger';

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
    const computer = await benchComputer({ relay, phone, dir: join(dir, name) });
    const photos = join(computer.dataDir, 'archive', 'photos', '2026');
    mkdirSync(photos, { recursive: true });
    return { meta: computer.meta, photos, ask: mailboxChannels(computer) };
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
