import { mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createPrinter } from './print';

test('what an app that was killed while it printed has left goes with the next start, and nothing of a running one', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'kh-print-'));
  vi.stubEnv('TMPDIR', dir);
  vi.stubEnv('TEMP', dir);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(dir, { recursive: true, force: true });
  });
  const kept = [`kinhaven-print-${process.pid}-a`, 'kinhaven-view'];
  for (const name of [...kept, 'kinhaven-print-999999999-b'])
    mkdirSync(join(dir, name, 'Default'), { recursive: true });
  createPrinter(
    () => ({ program: '', platform: process.platform, moreFlags: [] }),
    () => () => undefined,
  );
  await expect.poll(() => readdirSync(dir)).toEqual(kept);
});
