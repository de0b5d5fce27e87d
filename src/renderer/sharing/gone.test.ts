import { expect, test, vi } from 'vitest';
import { fakeBridge } from '../core/fake-bridge';
import { provide } from '../core/hooks';
import { state } from '../core/state';
import { noteGone } from './gone';

const DAY = 86_400_000;

test('a deletion is remembered for a month by the relay’s clock, whatever this computer’s says', async () => {
  const now = Date.now();
  let relayTime: number | null = null;
  fakeBridge({ 'relay:time': () => relayTime });
  // An issue may be sent again after years, and a draft first then. They go without it.
  state.newsletters = [{ id: 'nl', items: [{ id: 'shown' }] }];
  provide({ itemsOfDrafts: async () => [{ id: 'drafted' }] });
  const ago = (days: number) => now - days * DAY;
  state.config = { _gone: { young: ago(5), old: ago(32), shown: ago(400), drafted: ago(400) } };
  const since = (id: string, days: number) => ({ [`told ${id}`]: ago(days), [`written ${id}`]: ago(400) });
  state.config._at = { ...since('old', 32), ...since('young', 5), [`name f`]: ago(400) };
  const known = () => Object.keys(state.config._gone!).toSorted();
  const remove = async (id: string, days: number) => {
    vi.useFakeTimers({ toFake: ['Date'], now: now + days * DAY });
    noteGone(id, now);
    vi.useRealTimers();
    await new Promise((done) => setTimeout(done));
  };
  await remove('a', 0);
  expect(known()).toEqual(['a', 'drafted', 'old', 'shown', 'young']);
  relayTime = now;
  await remove('b', 365);
  expect(known()).toEqual(['a', 'b', 'drafted', 'shown', 'young']);
  // Nor is it kept for longer when late words were written.
  expect(Object.keys(state.config._at)).toEqual(['told young', 'written young', 'name f']);
});
