import { build } from 'esbuild';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';

let dir: string;
beforeEach(() => void (dir = mkdtempSync(join(tmpdir(), 'kh-kill-'))));
afterEach(() => rmSync(dir, { recursive: true, force: true }));

test('killing the host in the middle of saves, again and again, never leaves a torn record', async () => {
  const saver = join(dir, 'saver.mjs');
  await build({
    stdin: {
      resolveDir: import.meta.dirname,
      contents: `
        import { createStore } from './store';
        const store = createStore({ dataDir: ${JSON.stringify(dir)}, log: console.error, now: Date.now });
        const moments = Array.from({ length: 4000 }, (_, id) => ({ id, text: 'x'.repeat(200) }));
        const inPieces = (record) => {
          const text = Buffer.from(JSON.stringify(record));
          for (let from = 0, at = 0, isLast = false; !isLast; from += 100_000, at++) {
            isLast = from + 100_000 >= text.length;
            const part = text.subarray(from, from + 100_000);
            if (!store.setPiece('events', { save: String(record.round), at, text: part, isLast })) return false;
          }
          return true;
        };
        for (let round = 0; ; round++) {
          const record = { round, moments, last: round };
          if (!(round % 2 ? inPieces(record) : store.set('events', record))) process.exit(1);
          if (round === 0) process.stdout.write('saved');
        }`,
    },
    outfile: saver,
    bundle: true,
    platform: 'node',
    format: 'esm',
  });
  const rounds = new Set<number>();
  // The kills are to meet different saves, not always the first, also on a busy computer.
  for (let kill = 0; kill < 12 || rounds.size < 2; kill++) {
    const child = spawn(process.execPath, [saver], { stdio: ['ignore', 'pipe', 'inherit'] });
    const ended = once(child, 'exit');
    await Promise.race([once(child.stdout, 'data'), ended]);
    await new Promise((done) => setTimeout(done, 3 + kill * 5));
    child.kill('SIGKILL');
    await ended;
    const record = JSON.parse(readFileSync(join(dir, 'events.json'), 'utf8')) as Record<string, unknown>;
    expect(record).toMatchObject({ last: record.round, moments: { length: 4000 } });
    rounds.add(record.round as number);
  }
});
