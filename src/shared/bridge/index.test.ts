import { expect, test } from 'vitest';
import { createKinhaven, type Kinhaven } from './index';

/** What a method sends, and what the callback of a subscription gets. */
function watch() {
  const sent: unknown[][] = [];
  const listeners = new Map<string, (payload: unknown) => void>();
  const transport = {
    request: (...call: unknown[]) => Promise.resolve(void sent.push(call)),
    listen: (channel: string, listener: (payload: unknown) => void) => void listeners.set(channel, listener),
  };
  return { sent, listeners, bridge: createKinhaven(transport, { platform: 'linux', version: '1.2.3' }) };
}

test.each<[string, (bridge: Kinhaven) => unknown, unknown[]]>([
  [
    'media to publish',
    ({ relay }) => relay.mediaSync([] as never),
    [{ desired: [], noPrune: false, withdrawn: [], overwrite: false }],
  ],
  [
    'a tile',
    ({ relay }) => relay.thumbPut('m1', 'data:' as never),
    [{ eventId: 'm1', dataUrl: 'data:', proxy: false, priv: '' }],
  ],
  ['a visibility', ({ relay }) => relay.mediaVis(['m1'], undefined as never), [{ ids: ['m1'], priv: false }]],
  ['the hub', ({ relay }) => relay.hubSnapshot(), [{}]],
  ['the archive', ({ archive }) => archive.list(), [{}]],
  ['a question for the address', ({ relay }) => relay.accountEmail(), []],
  ['a new address', ({ relay }) => relay.setAccountEmail('a@b.example'), [{ email: 'a@b.example' }]],
  ['a delete made here', ({ calendar }) => calendar.deleteEvent('e1'), ['e1']],
  ['a delete made elsewhere', ({ calendar }) => calendar.deleteEvent('e1', 7), ['e1', 7]],
  ['an import', ({ importCloud }) => importCloud.run('ic-1'), [{ runId: 'ic-1', retryHeld: false }]],
  ['a thumbnail', ({ photos }) => photos.thumb('/a.jpg', { max: 90 }), [{ path: '/a.jpg', max: 90 }]],
])('%s reaches the host in its fixed form', async (_, ask, args) => {
  const { sent, bridge } = watch();
  await ask(bridge);
  expect(sent).toEqual([[expect.any(String), args]]);
});

test('a poke says nothing, and the state of the socket is always a record', () => {
  const { listeners, bridge } = watch();
  const heard: unknown[][] = [];
  bridge.relay.onPoke((...got: unknown[]) => void heard.push(got));
  bridge.relay.onWsState((...got) => void heard.push(got));
  listeners.get('relay:poke')!({ news: 1 });
  for (const state of [{ live: true }, undefined]) listeners.get('relay:ws')!(state);
  expect(heard).toEqual([[], [{ live: true }], [{}]]);
});
