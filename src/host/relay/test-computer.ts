// A computer of a test: its data folder, vault and sync record are real files, and so is what it asks of a local relay.

import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { defaultSettings, type Settings } from '../../shared/settings';
import { createFakeKeystore } from '../../shell/keystore-fake';
import { createVault } from '../core/vault';
import { createSyncMeta } from '../sync/sync-meta';
import { createRelay, type RelayOptions } from './relay';
import type { After } from './request';

/** With the folder of an earlier one: that computer after a restart. */
export function testComputer(settings: Partial<Settings> = {}, dir = newFolder(), now = Date.now) {
  const logged: string[] = [];
  const host = {
    dataDir: join(dir, 'kinhaven-data'),
    version: '0.1.38',
    settings: { ...defaultSettings, ...settings },
    now,
    log: (kind: string, detail: unknown) =>
      void logged.push(`${kind}: ${detail instanceof Error ? detail.stack : String(detail)}`),
  };
  mkdirSync(host.dataDir, { recursive: true });
  const keystore = createFakeKeystore(join(dir, 'keystore'));
  const vault = createVault({ ...host, keystore });
  return { ...host, dir, keystore, logged, vault, meta: createSyncMeta(host) };
}

/** A computer with its relay client, asked as the page asks. */
export function testClient(
  relay: { url: string; certificate: string },
  { settings, dir, ...more }: Partial<RelayOptions> & { dir?: string } = {},
) {
  const computer = testComputer({ defaultRelay: relay.url, ...settings }, dir, more.now);
  const events: [channel: string, payload?: unknown][] = [];
  const emit: RelayOptions['emit'] = (...event) => void events.push(event);
  const client = createRelay({
    ...computer,
    ca: relay.certificate,
    emit,
    print: (text) => void computer.logged.push(text),
    restart: () => void events.push(['restart']),
    ...more,
  });
  onTestFinished(client.socket._closeRelaySocket);
  return { ...computer, ...client, ask: client.channels, emit, events };
}

export function writeRecord(dataDir: string, key: string, value: unknown): void {
  writeFileSync(join(dataDir, `${key}.json`), JSON.stringify(value));
}

/** Time that passes only when the test says so. */
export function handTimers() {
  let waiting: { ms: number; act: () => void }[] = [];
  const after: After = (ms, act) => {
    const timer = { ms, act };
    waiting.push(timer);
    return () => void (waiting = waiting.filter((each) => each !== timer));
  };
  return {
    after,
    waits: () => waiting.map(({ ms }) => ms),
    /** Lets the first timer of that length end. */
    end: (ms: number): void => {
      const timer = waiting.find((each) => each.ms === ms);
      if (!timer) throw new Error(`Nothing waits ${ms} ms, only ${waiting.map((each) => each.ms).join()}.`);
      waiting = waiting.filter((each) => each !== timer);
      timer.act();
    },
  };
}

function newFolder(): string {
  const dir = mkdtempSync(join(tmpdir(), 'kh-relay-'));
  onTestFinished(() => rmSync(dir, { recursive: true, force: true }));
  return dir;
}
