import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { areas, top } from '../shared/bridge/index';
import type { Table } from '../shared/bridge/table';
import { defaultSettings } from '../shared/settings';
import { fakeShell } from '../shell/fake';
import { createAfterStart } from './core/after-start';
import { createErrorLog } from './core/error-log';
import type { Host } from './core/host';
import { createDispatch } from './dispatch';
import { features } from './features';

test('the host answers everything that the page can ask, and nothing else', () => {
  const userDataDir = mkdtempSync(join(tmpdir(), 'kh-features-'));
  onTestFinished(() => rmSync(userDataDir, { recursive: true, force: true }));
  const shell = fakeShell({ userDataDir, keystore: { available: () => Promise.resolve(false) } });
  const dataDir = join(userDataDir, 'kinhaven-data');
  const host: Host = {
    dataDir,
    userDataDir,
    shell,
    platform: 'linux',
    version: '1.2.3',
    settings: defaultSettings,
    now: Date.now,
    log: () => undefined,
    emit: () => undefined,
  };
  const answered = features(host, createErrorLog(join(dataDir, 'logs')), createAfterStart());
  expect(() => createDispatch(answered)).not.toThrow();

  const tables: Table[] = [top, ...Object.values(areas)].map(({ rows }) => rows);
  const asked = new Set(
    tables.flatMap((rows) =>
      Object.values(rows).flatMap(({ kind, channel }) => (kind === 'request' ? channel : [])),
    ),
  );
  expect(new Set(answered.flatMap(Object.keys))).toEqual(asked);
});
