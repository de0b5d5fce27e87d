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
import { benchComputer, fastest } from '../bench-computer';
import { createContexts } from './context';
import { drainChannels } from './drain';

const SIZE = 128 * 1024 * 1024;
const ROUNDS = 8;

/** A phone's clip on its way into the archive, and the same file as a bare https copy. The servers run in this process. */
export default async function bench(): Promise<{ name: string; value: string }[]> {
  const dir = mkdtempSync(join(tmpdir(), 'kh-bench-'));
  const relay = await startRelay();
  const phone = await createFamily(relay);
  const computer = await benchComputer({ relay, phone, dir });
  const channels = drainChannels({ ...computer, _archiveRelayCtx: createContexts(computer) });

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
    const answer = await channels['relay:media-drain'](Buffer.from('{}'));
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
    const best = await fastest(
      { 'the same file as a bare https copy': copy, 'a phone’s clip on its way home': bringHome },
      ROUNDS,
    );
    const copied = best[0]![1];
    return best.map(([name, seconds]) => ({
      name,
      value: `${(SIZE / 1e6 / seconds).toFixed(0)} MB/s${seconds === copied ? '' : ` (${((copied / seconds) * 100).toFixed(0)} % of that)`}`,
    }));
  } finally {
    server.close();
    await relay.close();
    rmSync(dir, { recursive: true, force: true });
  }
}
