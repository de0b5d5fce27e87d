// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Answers } from './fake-bridge';

// Each test gets a page of its own: heartbeat and subscriptions last as long as the page.
async function page(records: Record<string, unknown>, answers: Answers = {}) {
  vi.resetModules();
  document.body.innerHTML = `<div id="welcome"></div><i class="screen active" id="s-welcome"></i>
    <i class="screen" id="s-main"></i><i class="view" id="view-timeline"></i><i id="toast"></i>`;
  const [{ fakeBridge }, { boot, enterMain }, hooks, { view }, heartbeat] = await Promise.all([
    import('./fake-bridge'),
    import('./boot'),
    import('./hooks'),
    import('./views'),
    import('./heartbeat'),
  ]);
  fakeBridge({
    'storage:get': (key) => records[key] ?? null,
    'storage:set': () => true,
    'storage:delete': () => true,
    ...answers,
  });
  const done: string[] = [];
  view('timeline', () => done.push('timeline'));
  hooks.provide({
    buildWelcomeDeck: () => void done.push('welcome deck'),
    checkEmail: async () => void done.push(`mail at ${new Date().getHours()}`),
    activeTransport: () => 'relay',
    refreshSyncStatus: async () => ({ active: null }),
    syncNow: async () => void done.push('sync'),
  });
  const screen = (): string | undefined => document.querySelector('.active')?.id;
  return { boot, enterMain, heartbeat, done, screen };
}

const family = [{ id: 'k1', name: 'Ava' }];
const syncs = (done: string[]): number => done.filter((each) => each === 'sync').length;

beforeEach(() => {
  vi.useFakeTimers({ now: new Date(2026, 5, 1, 20, 30) });
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

test.each([
  [{ config: { setupComplete: true }, family }, 's-main', ['timeline']],
  [{ config: { setupComplete: true }, family: [] }, 's-welcome', ['welcome deck']],
  [{ config: {}, family }, 's-welcome', ['welcome deck']],
])('a computer with %j starts on %s', async (records, screen, done) => {
  const started = await page(records);
  await started.boot();
  expect([started.screen(), started.done]).toEqual([screen, done]);
});

test('records that can’t be read never look like an empty computer', async () => {
  const started = await page(
    {},
    {
      'storage:get': () => {
        throw new Error('gone');
      },
    },
  );
  await expect(started.boot()).rejects.toThrow('gone');
  expect([document.getElementById('welcome')?.textContent, started.done]).toEqual([
    expect.stringContaining('couldn’t read your family’s records'),
    [],
  ]);
});

test('mail is looked for each hour by day and in the evening, never at night', async () => {
  const { boot, done } = await page({ config: { setupComplete: true }, family });
  await boot();
  await vi.advanceTimersByTimeAsync(11 * 3_600_000);
  expect(done.filter((each) => each.startsWith('mail'))).toEqual([
    'mail at 21',
    'mail at 22',
    'mail at 6',
    'mail at 7',
  ]);
});

test('one heartbeat, timed by the window and the wake socket', async () => {
  const visibility = vi.spyOn(document, 'visibilityState', 'get').mockReturnValue('visible');
  const { boot, enterMain, heartbeat, done } = await page({ config: { setupComplete: true }, family });
  await boot();
  enterMain();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(syncs(done)).toBe(2);
  heartbeat.setWsLive(true);
  await vi.advanceTimersByTimeAsync(299_999);
  expect(syncs(done)).toBe(2);
  await vi.advanceTimersByTimeAsync(1);
  expect(syncs(done)).toBe(3);
  heartbeat.setWsLive(false);
  visibility.mockReturnValue('hidden');
  document.dispatchEvent(new Event('visibilitychange'));
  await vi.advanceTimersByTimeAsync(299_999);
  expect(syncs(done)).toBe(3);
  visibility.mockReturnValue('visible');
  document.dispatchEvent(new Event('visibilitychange'));
  expect(syncs(done)).toBe(4);
  await vi.advanceTimersByTimeAsync(30_000);
  expect(syncs(done)).toBe(5);
});
