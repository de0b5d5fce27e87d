// A family of 25,000 moments with pictures wherever the phones get any: how long its snapshot takes to build, and whether a
// phone can read it from the relay.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createFamily } from '../../../../tools/phone';
import { startRelay } from '../../../../tools/relay/server';
import { sampleFamily } from '../../../../tools/sample-family';
import { createVault } from '../../../host/core/vault';
import { snapshotChannels } from '../../../host/relay/snapshot';
import { createRelay } from '../../../host/relay/relay';
import { createSyncMeta } from '../../../host/sync/sync-meta';
import { createKinhaven } from '../../../shared/bridge';
import { defaultSettings } from '../../../shared/settings';
import { createFakeKeystore } from '../../../shell/keystore-fake';
import { state } from '../../core/state';
import { buildPhoneSnapshot } from './build';
import { _snapBytes, SNAP_PLAIN_CAP } from './fit';

const MOMENTS = 25_000;
const ROUNDS = 15;
/** What a small photo of 600 pixels comes to. */
const PICTURE = `data:image/jpeg;base64,${'A'.repeat(60_000)}`;

export default async function bench(): Promise<{ name: string; value: string }[]> {
  const request = async () => ({ ok: true, dataUrl: PICTURE });
  const kinhaven = createKinhaven({ request, listen() {} }, { platform: 'linux', version: '1' });
  Object.assign(globalThis, { kinhaven });
  Object.assign(state, sampleFamily(new Date(), MOMENTS));
  addPictures();

  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const begun = performance.now();
    await buildPhoneSnapshot();
    times.push(performance.now() - begun);
  }
  const median = times.toSorted((a, b) => a - b)[ROUNDS >> 1] ?? 0;
  const snapshot = await buildPhoneSnapshot();
  const { bytes, ms, rows } = await throughRelay(snapshot);
  return [
    { name: 'building, per thousand moments', value: `${((median / MOMENTS) * 1000).toFixed(1)} ms` },
    { name: `building with ${MOMENTS} moments`, value: `${median.toFixed(0)} ms` },
    {
      name: 'its size',
      value: `${(_snapBytes(snapshot) / 1e6).toFixed(1)} MB (at most ${(SNAP_PLAIN_CAP / 1e6).toFixed(1)} MB)`,
    },
    { name: 'as the relay stores it', value: `${(bytes / 2 ** 20).toFixed(1)} MiB (at most 30 MiB)` },
    { name: `sealing, sending and reading it on a phone, ${rows} moments`, value: `${ms.toFixed(0)} ms` },
  ];
}

function addPictures(): void {
  const ids = (count: number): number[] => Array.from({ length: count }, (_, i) => i);
  for (const i of ids(300))
    state.events.push({ id: `h${i}`, type: 'health-record', ts: new Date(i).toISOString(), photo: `/h${i}` });
  for (const i of ids(200))
    state.lettersCards.items[`l${i}`] = { id: `l${i}`, photo: `/l${i}`, createdAt: i };
  const html = `<html>${ids(20)
    .map((i) => `<img src="data:image/png;base64,${i}">`)
    .join('')}</html>`;
  state.newsletters = ids(36).map((i) => ({ id: `n${i}`, html }));
}

async function throughRelay(snapshot: object): Promise<{ bytes: number; ms: number; rows: number }> {
  const dir = mkdtempSync(join(tmpdir(), 'kh-bench-'));
  const relay = await startRelay();
  try {
    const phone = await createFamily(relay);
    const host = {
      dataDir: dir,
      version: '0.1.0',
      settings: defaultSettings,
      platform: 'linux' as const,
      now: Date.now,
      log: console.error,
      emit: () => undefined,
    };
    const keystore = createFakeKeystore(join(dir, 'keystore'));
    const vault = createVault({ ...host, keystore });
    const { binding, channels, socket } = createRelay({
      ...host,
      keystore,
      vault,
      meta: createSyncMeta(host),
      ca: relay.certificate,
    });
    await channels['relay:pair-accept']({ code: phone.pairingCode() });
    socket._closeRelaySocket();
    const begun = performance.now();
    const answer = await snapshotChannels({ ...host, binding })['relay:snapshot-push']({
      snapshot: Buffer.from(JSON.stringify(snapshot)),
    });
    if (!answer.ok) throw new Error(answer.error);
    const read = await phone.readSnapshot();
    const rows = (read?.['index'] as unknown[] | undefined)?.length ?? 0;
    return { bytes: answer.bytes ?? 0, ms: performance.now() - begun, rows };
  } finally {
    await relay.close();
    rmSync(dir, { recursive: true, force: true });
  }
}
