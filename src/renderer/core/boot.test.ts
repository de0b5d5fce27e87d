// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Answers } from './fake-bridge';

// Each test gets a page of its own: heartbeat and subscriptions last as long as the page.
async function page(records: Record<string, unknown>, answers: Answers = {}, areas: object = {}) {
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
    'calendar:get': () => ({ events: [], deleted: [] }),
    ...answers,
  });
  // Areas whose features the bridge doesn't carry yet.
  Object.assign(globalThis, { kinhaven: { ...kinhaven, ...areas } });
  const done: string[] = [];
  view('timeline', () => done.push('timeline'));
  hooks.provide({
    buildWelcomeDeck: () => void done.push('welcome deck'),
    checkEmail: async () => void done.push(`mail at ${new Date().getHours()}`),
    activeTransport: () => 'relay',
    refreshSyncStatus: async () => ({ active: null }),
    syncNow: async () => void done.push('sync'),
    addEvent: async (fields) => {
      done.push(JSON.stringify(fields));
      return { id: 'm1', ...fields };
    },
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

test('the relay’s pokes are gathered into one pass, and a lost socket is made up for at once', async () => {
  const told: { poke?: () => void; socket?: (state: { live: boolean }) => void } = {};
  const relay = {
    onPoke: (callback: () => void) => void (told.poke = callback),
    onWsState: (callback: (state: { live: boolean }) => void) => void (told.socket = callback),
  };
  const { boot, done } = await page(
    { config: { setupComplete: true, accountId: 'a1b2c3d4e5' }, family },
    {},
    { relay },
  );
  await boot();
  for (let i = 0; i < 5; i++) {
    told.poke?.();
    await vi.advanceTimersByTimeAsync(79);
  }
  expect(syncs(done)).toBe(0);
  await vi.advanceTimersByTimeAsync(400);
  expect(syncs(done)).toBe(1);
  told.socket?.({ live: true });
  told.socket?.({ live: true });
  expect(syncs(done)).toBe(1);
  told.socket?.({ live: false });
  expect(syncs(done)).toBe(2);
});

test('a capture from the phone goes to the first child when it names none', async () => {
  let arrive: ((capture: object) => void) | undefined;
  const mobile = { onCapture: (callback: (capture: object) => void) => void (arrive = callback) };
  const { boot, enterMain, done } = await page({ config: { setupComplete: true }, family }, {}, { mobile });
  await boot();
  enterMain();
  done.length = 0;
  arrive?.({ type: 'drawing', photo: '/a/b.jpg', kidId: null });
  await vi.advanceTimersByTimeAsync(0);
  expect([done, document.getElementById('toast')?.textContent]).toEqual([
    ['{"kidId":"k1","type":"drawing","text":"","photo":"/a/b.jpg"}'],
    "📱 Ava's drawing arrived from your phone ✓",
  ]);
});

test('a computer without an account registers once, and its inbox address follows', async () => {
  const saved: unknown[] = [];
  const relay = { register: vi.fn(async () => ({ ok: true, account: 'a1b2c3d4e5' })) };
  const { boot, enterMain } = await page(
    { config: { setupComplete: true, accountId: '12345678' }, family },
    { 'storage:set': (key, value) => !!saved.push([key, structuredClone(value)]) },
    { relay },
  );
  await boot();
  enterMain();
  const { inboxAddress } = await import('./family-account');
  expect([relay.register.mock.calls.length, inboxAddress(), saved.at(-1)]).toEqual([
    1,
    'kinhaven-a1b2c3d4e5@in.kinhaven.example',
    [
      'config',
      expect.objectContaining({
        accountId: 'a1b2c3d4e5',
        inboxAddress: 'kinhaven-a1b2c3d4e5@in.kinhaven.example',
      }),
    ],
  ]);
});

test('the archive’s line tells how far the photo folder is', async () => {
  let tell: ((progress: object) => void) | undefined;
  const archive = {
    count: async () => ({ ok: true, count: 12480 }),
    onProgress: (callback: (progress: object) => void) => void (tell = callback),
    indexFolder: vi.fn(async () => ({ ok: true })),
  };
  const { boot } = await page(
    { config: { setupComplete: true, photoFolder: '/photos' }, family },
    {},
    { archive },
  );
  document.body.insertAdjacentHTML('beforeend', '<div id="archiveStatus" hidden></div>');
  const line = document.getElementById('archiveStatus') as HTMLElement;
  await boot();
  await vi.advanceTimersByTimeAsync(0);
  expect([archive.indexFolder.mock.calls, line.hidden]).toEqual([[['/photos']], true]);
  const said = [
    { phase: 'progress', done: 25, total: 0 },
    { phase: 'progress', done: 1250, total: 2000 },
    { phase: 'done', copied: 3 },
  ].map((progress) => {
    tell?.(progress);
    const part = line.querySelector('.progress')?.getAttribute('style') ?? '';
    return `${line.textContent?.trim()} ${part}`.trim();
  });
  await vi.advanceTimersByTimeAsync(1500);
  expect([...said, line.textContent]).toEqual([
    'archiving 25 / 0 --part: 0%',
    'archiving 1,250 / 2,000 --part: 63%',
    'archived 3 new photos ✓',
    '12,480 photos safe in your archive',
  ]);
});
