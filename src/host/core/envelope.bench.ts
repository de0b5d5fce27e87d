import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { _encMediaChunk, sealedPieces } from '../relay/media/chunk-format';
import { _decMediaChunk } from './envelope';

const SIZE = 8 * 1024 * 1024;
const ROUNDS = 150;

/**
 * Media chunks beside the bare cipher on the same bytes, in turns. The fastest turn of each counts: the others mostly
 * measure how slowly a busy machine hands out memory for the results.
 */
export default function bench(): Promise<{ name: string; value: string }[]> {
  const [key, iv, raw] = [randomBytes(32), randomBytes(12), randomBytes(SIZE)];
  const cipher = createCipheriv('aes-256-gcm', key, iv);
  const data = cipher.update(raw);
  cipher.final();
  const tag = cipher.getAuthTag();
  const chunk = Buffer.from(_encMediaChunk(raw, key, 0));

  const bareSeal = () => {
    const each = createCipheriv('aes-256-gcm', key, iv);
    each.update(raw);
    each.final();
    each.getAuthTag();
  };
  const bareOpen = () => {
    const each = createDecipheriv('aes-256-gcm', key, iv, { authTagLength: 16 });
    each.setAuthTag(tag);
    each.update(data);
    each.final();
  };
  const seal = () => {
    let size = 0;
    for (const piece of sealedPieces(raw, key, 0)) size += piece.length;
    if (size !== chunk.length) throw new Error('Not all of it was sealed.');
  };
  return Promise.resolve([
    compare('sealing media chunks of 8 MiB', seal, bareSeal),
    compare('opening media chunks of 8 MiB', () => _decMediaChunk(chunk, key, 0), bareOpen),
  ]);
}

function compare(name: string, ours: () => unknown, bare: () => unknown): { name: string; value: string } {
  const best = [Infinity, Infinity];
  for (let round = 0; round < ROUNDS; round++) {
    for (const [which, step] of [ours, bare].entries()) {
      const start = performance.now();
      step();
      best[which] = Math.min(best[which]!, performance.now() - start);
    }
  }
  const [speed, bareSpeed] = best.map((time) => SIZE / 1e6 / (time / 1000)) as [number, number];
  const share = ((speed / bareSpeed) * 100).toFixed(0);
  return {
    name,
    value: `${speed.toFixed(0)} MB/s, ${share}% of the bare cipher (${bareSpeed.toFixed(0)} MB/s)`,
  };
}
