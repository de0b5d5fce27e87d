import { expect, test, vi } from 'vitest';
import { fakeBridge } from '../core/fake-bridge';
import { state } from '../core/state';
import { noteGone } from './gone';

const DAY = 86_400_000;

test('a deletion is remembered for a month by the relay’s clock, whatever this computer’s says', async () => {
  const now = Date.now();
  let relayTime: number | null = null;
  fakeBridge({ 'relay:time': () => relayTime });
  // An issue may be sent again after years, and then goes without it.
  state.newsletters = [{ id: 'nl', items: [{ id: 'shown' }] }];
  state.config = { _gone: { young: now - 5 * DAY, old: now - 32 * DAY, shown: now - 400 * DAY } };
  const known = () => Object.keys(state.config._gone!).toSorted();
  const remove = async (id: string, days: number) => {
    vi.useFakeTimers({ toFake: ['Date'], now: now + days * DAY });
    noteGone(id, now);
    vi.useRealTimers();
    await new Promise((done) => setTimeout(done));
  };
  await remove('a', 0);
  expect(known()).toEqual(['a', 'old', 'shown', 'young']);
  relayTime = now;
  await remove('b', 365);
  expect(known()).toEqual(['a', 'b', 'shown', 'young']);
});
