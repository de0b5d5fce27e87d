// A computer of a test: its data folder, vault and sync record are real files.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { defaultSettings } from '../../shared/settings';
import { createFakeKeystore } from '../../shell/keystore-fake';
import { createVault } from '../core/vault';
import { createSyncMeta } from '../sync-folder/sync-meta';

export function testComputer(defaultRelay = '') {
  const dir = mkdtempSync(join(tmpdir(), 'kh-relay-'));
  onTestFinished(() => rmSync(dir, { recursive: true, force: true }));
  const log: string[] = [];
  const host = {
    dataDir: join(dir, 'kinhaven-data'),
    version: '0.1.38',
    settings: { ...defaultSettings, defaultRelay },
    now: Date.now,
    log: (kind: string, detail: unknown) =>
      void log.push(`${kind}: ${detail instanceof Error ? detail.stack : String(detail)}`),
  };
  const keystore = createFakeKeystore(join(dir, 'keystore'));
  const vault = createVault({ ...host, keystore });
  return { ...host, dir, keystore, logged: log, vault, meta: createSyncMeta(host) };
}
