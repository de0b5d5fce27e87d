import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { _encMediaChunk } from '../relay/media/chunk-format';
import { _decMediaChunk } from './envelope';

const SIZE = 8 * 1024 * 1024;
const ROUNDS = 60;

/**
 * Media chunks beside the bare cipher on the same bytes, in turns, so that both meet the same machine. Where the system
 * hands out memory slowly, that costs more than the encryption; sealing then gains from the one buffer that it reuses.
 */
export default function bench(): Promise<{ name: string; value: string }[]> {
  const [key, iv, raw] = [randomBytes(32), randomBytes(12), randomBytes(SIZE)];
  const room = Buffer.alloc(SIZE + 32);
  const cipher = createCipheriv('aes-256-gcm', key, iv);
  const data = cipher.update(raw);
  cipher.final();
  const tag = cipher.getAuthTag();
  const chunk = Buffer.from(_encMediaChunk(raw, key, 0));

  const steps = {
    rawSeal: () => {
      const each = createCipheriv('aes-256-gcm', key, iv);
      each.update(raw);
      each.final();
      each.getAuthTag();
    },
    seal: () => void _encMediaChunk(raw, key, 0, room),
    rawOpen: () => {
      const each = createDecipheriv('aes-256-gcm', key, iv, { authTagLength: 16 });
      each.setAuthTag(tag);
      each.update(data);
      each.final();
    },
    open: () => void _decMediaChunk(chunk, key, 0),
  };
  const times = { rawSeal: [0], seal: [0], rawOpen: [0], open: [0] };
  for (let round = 0; round < ROUNDS; round++) {
    for (const [name, step] of Object.entries(steps)) {
      const start = performance.now();
      step();
      times[name as keyof typeof times].push(performance.now() - start);
    }
  }
  const speed = (name: keyof typeof times) => {
    const middle = times[name].toSorted((a, b) => a - b)[ROUNDS >> 1]!;
    return SIZE / 1e6 / (middle / 1000);
  };
  const row = (name: string, ours: number, bare: number) => ({
    name,
    value: `${ours.toFixed(0)} MB/s, ${((ours / bare) * 100).toFixed(0)}% of the bare cipher (${bare.toFixed(0)} MB/s)`,
  });
  return Promise.resolve([
    row('sealing media chunks of 8 MiB', speed('seal'), speed('rawSeal')),
    row('opening media chunks of 8 MiB', speed('open'), speed('rawOpen')),
  ]);
}
