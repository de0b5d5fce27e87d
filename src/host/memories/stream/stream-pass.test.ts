import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { startMemoriesService } from '../../../../tools/memories-service/server';
import { startRelay, type LocalRelay } from '../../../../tools/relay/server';
import { type ExportShape, testExport } from './test-export';
import { digest, streamScene, type StreamSceneOptions } from './test-stream';

let relay: LocalRelay;
beforeAll(async () => void (relay = await startRelay()));
afterAll(() => relay.close());

async function scene(shape: ExportShape, more: Partial<StreamSceneOptions> = {}) {
  const whole = await testExport(shape);
  const service = await startMemoriesService({ parts: whole.parts });
  onTestFinished(() => service.close());
  const { arrived, ...rest } = await streamScene({ service, relay, parts: shape.parts, ...more });
  return {
    ...rest,
    ...whole,
    service,
    expected: digest(whole.memories),
    arrived: async () => digest([...(await arrived())].map(([snapId, memory]) => ({ snapId, ...memory }))),
  };
}

test('every memory of an export arrives once, with its date and what was drawn over it', async () => {
  const { start, arrived, expected, service } = await scene({ photos: 40, parts: 4 });
  const { run, bring, engine } = start();
  await bring();
  expect([run.state, run.autoFinish, run.windowOpen]).toEqual(['done', 'all-matched', false]);
  expect(await arrived()).toEqual(expected);
  expect(service.requests.map(({ from }) => from)).toEqual([0, 0, 0, 0]);
  expect(engine._srOwnedOnDisk()).toBe(0);
});
