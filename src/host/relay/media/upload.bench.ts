import { randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { Agent, request } from 'node:https';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createFamily, type RelayAddress } from '../../../../tools/phone';
import { MEDIA_CHUNK } from '../../../shared/media-objects';
import { benchComputer, fastest, startRelayApart } from '../bench-computer';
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
  const ctx = createContexts(await benchComputer({ relay, phone, dir }))();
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

  const best = await fastest(ways, ROUNDS);
  const clip = best[0]![1];
  return best.map(([name, seconds]) => ({
    name,
    value: `${(SIZE / 1e6 / seconds).toFixed(0)} MB/s${seconds === clip ? '' : ` (the clip: ${((seconds / clip) * 100).toFixed(0)} %)`}`,
  }));
}
