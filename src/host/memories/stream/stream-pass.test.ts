import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { startMemoriesService } from '../../../../tools/memories-service/server';
import { createFamily } from '../../../../tools/phone';
import { startRelay, type LocalRelay } from '../../../../tools/relay/server';
import { type ExportShape, testExport } from './test-export';
import { arrived, digest, startComputer, type StartOptions } from './test-stream';

let relay: LocalRelay;
beforeAll(async () => void (relay = await startRelay()));
afterAll(() => relay.close());

async function scene(shape: ExportShape, more: Partial<StartOptions> = {}) {
  const { parts, memories } = await testExport(shape);
  const service = await startMemoriesService({ parts });
  onTestFinished(() => service.close());
  const phone = await createFamily(relay);
  const options = { service, relay, phone, ...more };
  return {
    ...options,
    parts,
    expected: digest(memories),
    start: (dir?: string) => startComputer(options, dir),
  };
}

test('every memory of an export arrives once, with its date and what was drawn over it', async () => {
  const { start, phone, expected, service } = await scene({ photos: 40, parts: 4 });
  const mac = await start();
  await mac.openWindow();
  for (const part of [1, 2, 3, 4]) mac.click(part);
  const run = await mac.until('done');
  expect(run).toMatchObject({ autoFinish: 'all-matched', windowOpen: false, counts: { sent: 40 } });
  expect(await arrived(phone)).toEqual(expected);
  expect(service.requests.map(({ from }) => from)).toEqual([0, 0, 0, 0]);
  expect(mac.held()).toBe(0);
});
