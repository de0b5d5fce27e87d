import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { startMemoriesService } from '../../../../tools/memories-service/server';
import type { SnapSummary } from '../../../shared/bridge/snap-run';
import { phone, relay } from '../../relay/test-relay';
import { testExport } from './test-export';
import { arrived, digest, startComputer, type StreamComputer } from './test-stream';

const FAULTS = 30;

/** The same numbers for the same seed. */
function chance(seed: number) {
  let state = seed * 7919;
  const below = (limit: number) => {
    state = (Math.imul(state ^ (state >>> 15), 0x2c1b3c6d) + 0x6d2b79f5) | 0;
    return Math.floor((((state ^ (state >>> 13)) >>> 0) / 2 ** 32) * limit);
  };
  return { below, oneOf: <T>(list: readonly T[]): T => list[below(list.length)]! };
}

const isOver = ({ state, retryable }: SnapSummary) => state === 'done' && retryable === 0;

/** Does what the page asks of a parent, until the family has everything. */
async function parent(at: () => StreamComputer): Promise<void> {
  for (;;) {
    await wait(30);
    const { channels, status, click, signInAgain } = at();
    const run = await status();
    const { runId, state, head, windowOpen, auto } = run;
    if (isOver(run)) return;
    if (state === 'running') continue;
    if (run.retryable > 0 || state === 'paused')
      await channels['snap:run-continue']({ runId, retryHeld: run.retryable > 0 });
    else if (state === 'interrupted') await channels['snap:run-resume']();
    else if (!windowOpen) await channels['snap:window-open']({ runId });
    else if (head?.autoStop === 'signed-out' || !auto?.everListed) await signInAgain();
    else if (head?.ask) click(head.n!);
  }
}

test.each([1, 2, 3, 4])('whatever goes wrong, the family gets the same (%i)', async (seed) => {
  const { below, oneOf } = chance(seed);
  const { parts, memories } = await testExport({ photos: 45, parts: 3 });
  const service = await startMemoriesService({ parts });
  onTestFinished(() => service.close());
  let free: number | null = null;
  const cap = oneOf([200_000, 600_000]);
  const options = { service, relay, phone, free: () => free, env: { KINHAVEN_SNAP_BUFFER_MAX: String(cap) } };
  let mac = await startComputer(options);
  const said: unknown[] = [mac.logged, mac.events];
  await mac.openWindow();
  // Before, there is nothing to lose: the parent would begin anew.
  await expect.poll(async () => (await mac.status()).queue!.length).toBe(3);

  const PUT = 'PUT /v1/media/*';
  const faults: Record<string, () => unknown> = {
    cut: () => service.next('any', { cutAt: below(300_000) }),
    stall: () => service.next('any', { stallAt: below(300_000) }),
    wholePart: () => service.next('any', { ignoreRange: true }),
    otherPart: () => service.next('any', { total: 5 }),
    refusedLink: () => service.next('any', { status: oneOf([403, 404, 410, 500]), body: '<html>No' }),
    pageForPart: () => service.next('any', { status: 200, body: '<html>Log in' }),
    expiredLinks: () => service.expireLinks(),
    lostSignIn: () => service.signOut(),
    busyRelay: () => relay.next(PUT, { status: oneOf([429, 500, 503]) }, 1 + below(8)),
    cutUpload: () => relay.next(PUT, { cutRequestAt: below(5000) }),
    lostAnswer: () => relay.next(oneOf([PUT, 'POST /v1/push']), { cutAnswerAt: 0 }),
    noReservation: () => relay.next('POST /v1/import/plan', { status: 503 }),
    refused: () => relay.next(PUT, { status: oneOf([401, 403, 507]), body: {} }),
    deadLink: () => void (mac.dead.part = below(4)),
    pause: async () => mac.channels['snap:run-pause']({ runId: (await mac.status()).runId }),
    async fullDisk() {
      free = 1000;
      await wait(below(100));
      free = null;
    },
    async powerCut() {
      mac = await startComputer(options, mac.switchOff());
      said.push(mac.logged, mac.events);
      await mac.channels['snap:run-resume']();
    },
  };
  const story: string[] = [];
  const finished = parent(() => mac);
  for (let i = 0; i < FAULTS && !isOver(await mac.status()); i++) {
    await wait(below(80));
    story.push(oneOf(Object.keys(faults)));
    await faults[story.at(-1)!]!();
    expect(mac.held()).toBeLessThanOrEqual(cap);
  }
  relay.behave();
  mac.dead.part = 0;
  await finished;

  expect(await arrived(phone), story.join()).toEqual(digest(memories));
  expect([(await mac.status()).counts.held, mac.held()]).toEqual([0, 0]);
  expect(JSON.stringify(said) + mac.written()).not.toMatch(/x-goog-signature|session=|\/exports\//);
});
