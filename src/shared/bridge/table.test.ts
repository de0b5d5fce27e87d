import { expect, test } from 'vitest';
import { area, connect, event, off, request, type Handlers, type Transport } from './table';

interface SampleArea {
  read(id: string): Promise<number>;
  accept(code: string): Promise<{ ok: boolean }>;
  onNews(callback: (news: { live?: boolean }) => void): void;
  offNews(callback: (news: { live?: boolean }) => void): void;
}

const sample = area<SampleArea>()({
  read: request('sample:read'),
  accept: request('sample:accept', (code: string) => [{ code }]),
  onNews: event('sample:news', (news: object | undefined) => [news ?? {}]),
  offNews: off('sample:news'),
});

// The compiler holds each handler to the form in which the page sends.
const handlers: Handlers<typeof sample> = {
  'sample:read': (id) => id.length,
  'sample:accept': ({ code }) => ({ ok: code === 'x' }),
};

test('methods send positional or packed arguments, and each subscription counts once', async () => {
  const sent: unknown[] = [];
  const listeners = new Map<string, (payload: unknown) => void>();
  const transport: Transport = {
    request: (channel, args) => {
      sent.push([channel, ...args]);
      return Promise.resolve((handlers as Record<string, (...a: unknown[]) => unknown>)[channel]!(...args));
    },
    listen: (channel, listener) => void listeners.set(channel, listener),
  };
  const bridge = connect<SampleArea>(sample.rows, transport, new Map());
  expect([await bridge.read('abc'), await bridge.accept('x')]).toEqual([3, { ok: true }]);
  expect(sent).toEqual([
    ['sample:read', 'abc'],
    ['sample:accept', { code: 'x' }],
  ]);

  const heard: unknown[] = [];
  const callback = (news: object) => void heard.push(news);
  bridge.onNews(callback);
  bridge.onNews(callback);
  listeners.get('sample:news')!(undefined);
  bridge.offNews(callback);
  bridge.offNews(() => undefined);
  listeners.get('sample:news')!({ live: true });
  expect(heard).toEqual([{}, {}, { live: true }]);
});
