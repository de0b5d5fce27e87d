import { expect, test, vi } from 'vitest';
import type { Roster } from '../../shared/bridge/relay-mailbox';
import { fakeBridge } from '../core/fake-bridge';
import { provide } from '../core/hooks';
import { state } from '../core/state';
import { noteGone } from './gone';

const DAY = 86_400_000;
let looked = 1;
provide({ itemsOfDrafts: async () => [{ id: 'drafted' }] });

test('a deletion is remembered for a month by the relay’s clock, whatever this computer’s says', async () => {
  const now = Date.now();
  let relayTime: number | null = null;
  fakeBridge({
    'relay:time': () => relayTime,
    'relay:devices': () => ({ ok: true, self: 'me', roster: {}, devices: {} }),
  });
  // An issue may be sent again after years, and a draft first then. They go without it.
  state.newsletters = [{ id: 'nl', items: [{ id: 'shown' }] }];
  const ago = (days: number) => now - days * DAY;
  state.config = { _gone: { young: ago(5), old: ago(32), shown: ago(400), drafted: ago(400) } };
  const since = (id: string, days: number) => ({ [`told ${id}`]: ago(days), [`written ${id}`]: ago(400) });
  state.config._at = { ...since('old', 32), ...since('young', 5), [`name f`]: ago(400) };
  const known = () => Object.keys(state.config._gone!).toSorted();
  const remove = async (id: string, days: number) => {
    vi.useFakeTimers({ toFake: ['Date'], now: now + days * DAY });
    noteGone(id, now, { kind: 'event-del' });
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

test.each<[string, Roster['roster'][string], number, string[]]>([
  ['is in use', {}, 1, ['young']],
  ['was off for half a year', {}, 180, ['since spring', 'young']],
  ['is back and waits for its copy', { rejoinedAt: 1, seedDue: { at: 1 } }, 0, ['since spring', 'young']],
  ['wasn’t seen since that was sent', { rejoinedAt: 20.5 }, 20, ['since spring', 'young']],
  ['has had it', { rejoinedAt: 20.5 }, 1, ['young']],
  ['was sold', {}, 3000, ['since spring', 'young']],
])('a deletion is remembered for a computer that %s', async (_, device, seen, known) => {
  const now = Date.now();
  const ago = (days: unknown) => now - Number(days) * DAY;
  const { rejoinedAt, seedDue } = device;
  const his = {
    ...(!!rejoinedAt && { rejoinedAt: ago(rejoinedAt) }),
    ...(seedDue && { seedDue: { at: ago(seedDue.at) } }),
  };
  fakeBridge({
    'relay:time': () => now,
    'relay:devices': () => ({
      ok: true,
      self: 'hers',
      roster: { hers: {}, his, 'phone-1': {} },
      devices: { hers: { at: now }, his: { at: ago(seen) } },
    }),
  });
  state.config = { _gone: { old: ago(1200), 'since spring': ago(150), young: ago(5) } };
  // Once a day it is looked whether anything can be forgotten.
  vi.useFakeTimers({ toFake: ['Date'], now: now + ++looked * 400 * DAY });
  noteGone('young', ago(5), { kind: 'event-del' });
  vi.useRealTimers();
  await new Promise((done) => setTimeout(done));
  expect(Object.keys(state.config._gone!)).toEqual(known);
});
