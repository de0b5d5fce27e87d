// @vitest-environment happy-dom
import { readFileSync } from 'node:fs';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { createFamily } from '../../../../tools/phone';
import { startRelay } from '../../../../tools/relay/server';
import { drainChannels } from '../../../host/relay/media/drain';
import { mediaComputer } from '../../../host/relay/media/test-media';
import type { Drained, DrainRequest } from '../../../shared/bridge/relay-drain';
import { fakeBridge } from '../../core/fake-bridge';
import { ensureLettersCards, state } from '../../core/state';
import { _sync } from '../../core/sync-state';
import { _drainLedger } from '../../moments/drain-ledger';
import { _bgWork } from '../../notices/background-work';
import { _snapDirty, setSnapDirty } from '../../sharing/ask-for-pass';
import { drain, drainPhoneMedia } from './drain';
import { isEverythingHere, stillToCome } from './everything-here';

drain();

beforeEach(() => {
  localStorage.clear();
  Object.assign(state, { config: {}, events: [], lettersCards: null, view: 'settings' });
  ensureLettersCards();
  Object.assign(_bgWork, { received: 0, drainRemaining: 0 });
});
afterEach(() => void vi.useRealTimers());

test('what phones publish ends as files that their records show, whichever of the two comes first', async () => {
  // The page waits a minute between two passes.
  vi.useFakeTimers({ toFake: ['Date'] });
  const relay = await startRelay();
  onTestFinished(() => relay.close());
  const phone = await createFamily(relay);
  const computer = await mediaComputer(relay, phone);
  const saved: string[] = [];
  fakeBridge({
    ...drainChannels({ ...computer, emit: () => undefined }),
    'storage:set': (key) => saved.push(key) > 0,
  });
  const pass = async () => {
    vi.setSystemTime(Date.now() + 61_000);
    await drainPhoneMedia();
  };
  const read = (path: unknown) => readFileSync(String(path), 'utf8');
  const mark = () => [...relay.account().drained.values()][0];
  const publish = (key: string, mime?: string) => phone.putMedia(key, Buffer.from(key), { mime });

  const way = () => [stillToCome(), isEverythingHere()];
  await publish('m1');
  await publish('clip-px');
  await publish('lc-1');
  await pass();
  expect(Object.keys(_drainLedger())).toEqual(['m1', 'clip-px']);
  const first = mark();
  Object.assign(_sync.relay, { paired: true });
  setSnapDirty(false);

  state.events = [
    { id: 'm1', _photoRef: { mediaId: 'm1' }, folderId: 'letters', lcItemId: 'lc-m1' },
    { id: 'clip', _videoRef: { mediaId: 'clip', n: 1 } },
    { id: 'h-1', type: 'health-record', photo: 1 },
  ];
  state.lettersCards.items = { 'lc-1': { id: 'lc-1', photo: 1 }, 'lc-m1': { id: 'lc-m1', photo: '' } };
  relay.next('GET /v1/media', { status: 503 });
  await pass();
  const [photo, clip, health] = state.events;
  expect(way()).toEqual([3, false]);
  const { items } = state.lettersCards;
  expect([photo!.photo, items['lc-m1']!.photo, clip!.photo].map(read)).toEqual(['m1', 'm1', 'clip-px']);
  // The phones read in their snapshot that the moments have pictures now.
  expect([saved.includes('events'), _snapDirty]).toEqual([true, true]);

  // Nothing more of these is on the relay so far.
  await pass();
  expect(way()).toEqual([0, true]);
  state.events.push({ id: 'm2', photo: 1 });
  expect(way()).toEqual([1, false]);
  await publish('m2');
  relay.next('GET /v1/media/m2/0', { status: 500 });
  await pass();
  expect(way()).toEqual([0, false]);
  await publish('clip', 'video/mp4');
  await publish('h-1');
  await publish('m1-ed');
  await pass();
  expect([clip!.video, clip!.poster, health!.photo, items['lc-1']!.photo].map(read)).toEqual([
    'clip',
    'clip-px',
    'h-1',
    'lc-1',
  ]);
  expect([photo!.photo, photo!.origPhoto, items['lc-m1']!.photo].map(read)).toEqual(['m1-ed', 'm1', 'm1-ed']);
  expect([clip!.photo, _bgWork.received, mark()! > first!]).toEqual([undefined, 4, true]);

  // A restore, a move or a person took the file away.
  photo!.origPhoto = '/old/computer/phone-m1.jpg';
  await pass();
  expect(read(photo!.origPhoto)).toBe('m1');
  const before = relay.calls.length;
  await pass();
  const calls = relay.calls.slice(before).map(({ path }) => path);
  expect(calls.filter((path) => path.startsWith('/v1/media'))).toEqual(['/v1/media', '/v1/media/drained']);
});

test('one pass a minute, at once while more is waiting, and no call is forgotten', async () => {
  vi.useFakeTimers({ now: Date.now() + 1e9 });
  // No work is so long here that the page needs a turn.
  vi.spyOn(performance, 'now').mockReturnValue(0);
  const file = {
    eventId: 'm1',
    path: '/m1.jpg',
    mime: 'image/jpeg',
    bytes: 1,
    proxyOnly: false,
    item: false,
  };
  const done: Drained = {
    ok: true,
    taken: [],
    failed: 1,
    bytes: 0,
    remaining: 0,
    stopped: false,
    through: 0,
    healed: [],
  };
  let answer: () => Drained | { ok: false; error: string } = () => done;
  const { calls } = fakeBridge({ 'relay:media-drain': () => answer(), 'storage:set': () => true });
  const passesAfter = async (ms: number) => {
    const before = calls.length;
    await vi.advanceTimersByTimeAsync(ms);
    return calls.length - before;
  };

  await drainPhoneMedia();
  await passesAfter(10_000);
  await drainPhoneMedia();
  await drainPhoneMedia();
  expect(calls.length).toBe(1);
  expect([await passesAfter(50_499), await passesAfter(1), await passesAfter(200_000)]).toEqual([0, 1, 0]);

  // More is waiting: the next pass follows by itself, unless this one got nowhere.
  answer = () => ({ ...done, taken: [file], remaining: 3 });
  await drainPhoneMedia();
  expect(_bgWork.drainRemaining).toBe(3);
  answer = () => ({ ...done, remaining: 3 });
  expect([await passesAfter(1_500), await passesAfter(200_000)]).toEqual([1, 0]);
  await drainPhoneMedia();
  await drainPhoneMedia();
  expect(await passesAfter(0)).toBe(0);

  answer = () => ({ ok: false, error: 'list 503' });
  const before = calls.length;
  await Promise.all([drainPhoneMedia(), drainPhoneMedia()]);
  expect([calls.length - before, await passesAfter(61_000)]).toEqual([1, 1]);

  // Deleted while its photo was on the way: no row brings it back, also where the family's own marks are used up. Of a letter
  // that was written again the new one stays.
  await passesAfter(61_000);
  Object.assign(state.config, { deletedMoments: { m1: 1 }, _gone: { m2: 1, 'lc-1': 1 } });
  state.lettersCards.items = { 'lc-1': { id: 'lc-1', photo: 1 } };
  const came = ['m1', 'm1-ed', 'm2', 'lc-1'].map((eventId) => ({
    ...file,
    eventId,
    path: `/${eventId}.jpg`,
  }));
  answer = () => ({ ...done, taken: came });
  await drainPhoneMedia();
  expect(Object.keys(_drainLedger())).toEqual(['lc-1']);
  const asked = () => {
    const { args } = calls.findLast(({ channel }) => channel === 'relay:media-drain')!;
    return JSON.parse(new TextDecoder().decode(args[0] as Uint8Array)) as DrainRequest;
  };
  expect(asked().skip).toEqual(['m2', 'm1']);

  // Nor does a file without a record come again once the ledger has forgotten it.
  localStorage.clear();
  answer = () => done;
  await passesAfter(61_000);
  await drainPhoneMedia();
  expect(asked().have).toContainEqual(['m1-ed', '/m1-ed.jpg']);
});
