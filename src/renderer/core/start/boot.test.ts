// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Settling } from '../../../shared/bridge/relay-account';
import type { Moment } from '../../../shared/document';
import type { Answers } from '../fake-bridge';

const answering = {
  'storage:set': () => true,
  'storage:delete': () => true,
  'storage:damaged': () => [],
  'calendar:get': () => ({ events: [], deleted: [] }),
  'archive:count': () => ({ ok: true, count: 0 }),
  'relay:register': () => ({ ok: false, error: 'No relay configured yet' }),
  'sync:status': () => ({ ok: true, paired: false }) as never,
  'relay:arrival': () => null,
} satisfies Answers;

// Each test gets a page of its own: heartbeat and subscriptions last as long as the page.
async function page(records: Record<string, unknown>, answers: Answers = {}) {
  vi.resetModules();
  document.body.innerHTML = `<i class="screen active" id="s-welcome"><i id="welcome"></i></i><i class="screen" id="s-main"></i>
    <i class="view" id="view-timeline"></i><i id="toast"></i><i id="archiveStatus" hidden></i>`;
  const [{ fakeBridge }, { boot, enterMain }, hooks, { view }, heartbeat, { inboxAddress }, { _sync }] =
    await Promise.all([
      import('../fake-bridge'),
      import('./boot'),
      import('../hooks'),
      import('../views'),
      import('./heartbeat'),
      import('../family/family-account'),
      import('../sync-state'),
    ]);
  _sync.relay.paired = true;
  const bridge = fakeBridge({
    'storage:get': (key) => records[key] ?? null,
    'storage:first-moments': () => (records['events'] ?? null) as Moment[] | null,
    'storage:moments-file': () => null,
    ...answering,
    ...answers,
  });
  const done: string[] = [];
  view('timeline', () => done.push('timeline'));
  hooks.provide({
    buildWelcomeDeck() {
      done.push('welcome deck');
      document.getElementById('welcome')!.textContent = 'Join a family';
    },
    checkEmail: async () => void done.push(`mail at ${new Date().getHours()}`),
    checkMailAtStart: async () => void done.push('mail at the start'),
    refreshSyncStatus: async () => ({ active: inboxAddress() ? 'relay' : null }),
    syncNow: async () => void done.push('sync'),
  });
  const screen = (): string | undefined => document.querySelector('.active')?.id;
  const sent = (channel: string) =>
    bridge.calls.filter((call) => call.channel === channel).map(({ args }) => args);
  const emit: typeof bridge.emit = (channel, payload) => bridge.emit(channel, payload);
  return { boot, enterMain, heartbeat, done, screen, emit, sent };
}

const family = [{ id: 'k1', name: 'Ava' }];
const joined = { config: { setupComplete: true }, family };
const syncs = (done: string[]): number => done.filter((each) => each === 'sync').length;

beforeEach(() => {
  vi.useFakeTimers({ now: new Date(2026, 5, 1, 20, 30) });
  localStorage.clear();
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

test.each([
  [joined, 's-main', ['timeline']],
  [{ config: { setupComplete: true }, family: [], events: [{ id: 'm1' }] }, 's-main', ['timeline']],
  [{ config: { setupComplete: true }, family: [] }, 's-welcome', ['welcome deck']],
  [{ config: {}, family }, 's-welcome', ['welcome deck']],
])('a computer with %j starts on %s', async (records, screen, done) => {
  const started = await page(records);
  await started.boot();
  expect([started.screen(), started.done]).toEqual([screen, done]);
});

test.each([
  [{ setupComplete: true, accountId: 'millers' }, 's-main', []],
  [{}, 's-welcome', ['settles in']],
  [{ setupComplete: true, accountId: 'coles' }, 's-welcome', ['settles in']],
])(
  'a computer in an account, with the settings %j, is never greeted as new',
  async (config, screen, done) => {
    const arrival: Settling = {
      account: 'millers',
      by: 'invite',
      kids: [],
      access: null,
      archiveOnly: false,
    };
    const started = await page({ config, family: [] }, { 'relay:arrival': () => arrival });
    const { provide } = await import('../hooks');
    provide({ settleIn: async () => void started.done.push('settles in') });
    await started.boot();
    expect([started.screen(), started.done.filter((each) => each !== 'timeline')]).toEqual([screen, done]);
  },
);

test('records that can’t be read never look like an empty computer', async () => {
  const failing = await page(
    {},
    {
      'storage:get': () => {
        throw new Error('gone');
      },
    },
  );
  await expect(failing.boot()).rejects.toThrow('gone');
  expect([document.body.textContent, failing.done]).toEqual([
    expect.stringContaining('couldn’t read your family’s records'),
    [],
  ]);

  // The first screen of a long timeline is there before the rest of it turns out to be damaged.
  vi.spyOn(console, 'error').mockReturnValue();
  const cut = await page(joined, {
    'storage:first-moments': () => ({ total: 2, newest: [], ready: 0, readyIfShown: [], wordless: 0 }),
    'storage:moments-file': () => new TextEncoder().encode('[\n  {},\n  {'),
    'diag:log-error': () => ({ ok: true }),
  });
  await cut.boot();
  expect(cut.screen()).toBe('s-main');
  await vi.advanceTimersByTimeAsync(100);
  expect([cut.screen(), document.body.textContent]).toEqual([
    's-welcome',
    expect.stringContaining('couldn’t read your family’s records'),
  ]);

  // The next start finds the fresh settings that were written meanwhile, and no damaged record.
  for (const damaged of [['config'], []]) {
    const lost = await page({ family }, { 'storage:damaged': () => damaged });
    await lost.boot();
    expect([lost.screen(), document.getElementById('welcome')?.textContent?.trim()]).toEqual([
      's-welcome',
      expect.stringMatching(/^Kinhaven can’t read which family this computer belongs to/),
    ]);
  }

  const back = await page(joined, { 'storage:damaged': () => ['events', 'people'] });
  await back.boot();
  expect([back.screen(), document.querySelector('.dialog')?.textContent]).toEqual([
    's-main',
    expect.stringContaining('couldn’t read your moments and contacts'),
  ]);
  // The disk may give them at the next start. What it doesn't then comes from the other devices.
  const childless = { family: [], events: [{ id: 'm1' }] };
  for (const [lost, records] of [
    ['events', joined],
    ['family', childless],
  ] as const)
    for (const known of [undefined, 'maybe', 'gone'] as const) {
      const config = { ...joined.config, _lostRecords: known };
      const damaged = known ? [] : [lost];
      await (await page({ ...records, config }, { 'storage:damaged': () => damaged })).boot();
      expect(config._lostRecords).toBe(known ? 'gone' : 'maybe');
    }
  // Nobody else has them where there is no account: with one from before the loss all of them are back.
  for (const [addedAt, accountId, isBack] of [
    [8, '', true],
    [12, '', false],
    [8, 'acc', false],
  ] as const) {
    const config = { ...joined.config, _lostMoments: 10, ...(accountId && { accountId }) };
    await (await page({ family, config, events: [{ id: 'm1', addedAt }] })).boot();
    await vi.advanceTimersByTimeAsync(100);
    expect(!('_lostMoments' in config)).toBe(isBack);
  }
  const unpaired = await page(joined, { 'storage:damaged': () => ['pairing'] });
  await unpaired.boot();
  expect([...document.querySelectorAll('.dialog h2')].map(({ textContent }) => textContent)).toEqual([
    'This computer has lost its connection to your family',
  ]);
  const after = await page({});
  await after.boot();
  expect(after.done).toEqual(['welcome deck']);
});

test('mail is looked for at the start and each hour, by day and in the evening, never at night', async () => {
  const mails = ['mail at the start', 'mail at 21', 'mail at 22', 'mail at 6', 'mail at 7'];
  const { boot, enterMain, done } = await page(joined);
  await boot();
  enterMain();
  await vi.advanceTimersByTimeAsync(11 * 3_600_000);
  expect(done.filter((each) => each.startsWith('mail'))).toEqual(mails);

  // A computer that joins its family while it runs need not be started again for that.
  vi.setSystemTime(new Date(2026, 5, 1, 20, 30));
  const empty = await page({});
  await empty.boot();
  empty.enterMain();
  await vi.advanceTimersByTimeAsync(11 * 3_600_000);
  expect(empty.done.filter((each) => each.startsWith('mail'))).toEqual(mails);
});

test('one heartbeat, timed by the window and the wake socket', async () => {
  const visibility = vi.spyOn(document, 'visibilityState', 'get').mockReturnValue('visible');
  const { boot, enterMain, heartbeat, done } = await page(joined);
  await boot();
  enterMain();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(syncs(done)).toBe(2);
  heartbeat.setWsLive(true);
  await vi.advanceTimersByTimeAsync(299_999);
  expect(syncs(done)).toBe(2);
  await vi.advanceTimersByTimeAsync(1);
  expect(syncs(done)).toBe(3);
  visibility.mockReturnValue('hidden');
  document.dispatchEvent(new Event('visibilitychange'));
  await vi.advanceTimersByTimeAsync(899_999);
  expect(syncs(done)).toBe(3);
  heartbeat.setWsLive(false);
  await vi.advanceTimersByTimeAsync(299_999);
  expect(syncs(done)).toBe(3);
  visibility.mockReturnValue('visible');
  document.dispatchEvent(new Event('visibilitychange'));
  expect(syncs(done)).toBe(4);
  await vi.advanceTimersByTimeAsync(30_000);
  expect(syncs(done)).toBe(5);
});

test('the relay’s pokes are gathered into one pass, and a lost socket is made up for at once', async () => {
  const { boot, done, emit } = await page(joined);
  await boot();
  for (let i = 0; i < 5; i++) {
    emit('relay:poke');
    await vi.advanceTimersByTimeAsync(79);
  }
  expect(syncs(done)).toBe(0);
  await vi.advanceTimersByTimeAsync(400);
  expect(syncs(done)).toBe(1);
  emit('relay:ws', { live: true });
  emit('relay:ws', { live: true });
  expect(syncs(done)).toBe(1);
  emit('relay:ws', { live: false });
  expect(syncs(done)).toBe(2);
});

test('the visible view follows the window’s return and the turn of the day', async () => {
  const { boot, done } = await page(joined);
  const { watchDay } = await import('./day-watch');
  const { provide } = await import('../hooks');
  provide({ renderSidebar: () => void done.push('children’s ages') });
  watchDay();
  await boot();
  done.length = 0;
  window.dispatchEvent(new Event('focus'));
  expect(done).toEqual(['timeline']);
  await vi.advanceTimersByTimeAsync(3.5 * 3_600_000 - 1);
  const drawn = () => done.filter((each) => each === 'timeline').length;
  expect(drawn()).toBe(1);
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  expect(drawn()).toBe(2);
  expect(done).toContain('children’s ages');
});

test('a computer without an account registers once, syncs, and its inbox address follows', async () => {
  const { boot, enterMain, done, sent } = await page(
    { config: { setupComplete: true, accountId: '12345678' }, family },
    { 'relay:register': () => ({ ok: true, account: 'a1b2c3d4e5' }) },
  );
  await boot();
  await vi.advanceTimersByTimeAsync(0);
  expect(syncs(done)).toBe(1);
  enterMain();
  const { inboxAddress } = await import('../family/family-account');
  const address = 'kinhaven-a1b2c3d4e5@in.kinhaven.example';
  expect([sent('relay:register').length, inboxAddress(), sent('storage:set').at(-1)]).toEqual([
    1,
    address,
    ['config', expect.objectContaining({ accountId: 'a1b2c3d4e5', inboxAddress: address })],
  ]);
});

test('a computer that shares a folder with another gets no account of its own by itself', async () => {
  const { boot, sent } = await page(
    { config: { setupComplete: true }, family },
    { 'sync:status': () => ({ ok: true, paired: true, folder: '/drive' }) as never },
  );
  await boot();
  await vi.advanceTimersByTimeAsync(0);
  expect(sent('relay:register')).toEqual([]);
});

test('the archive’s line tells how far the photo folder is', async () => {
  const { boot, emit, sent } = await page(
    { config: { setupComplete: true, photoFolder: '/photos' }, family },
    {
      'archive:count': () => ({ ok: true, count: 12482, linked: 2 }),
      'archive:index-folder': () => ({ ok: true, total: 0, copied: 0, skipped: 0, archived: 0 }),
    },
  );
  const line = document.getElementById('archiveStatus') as HTMLElement;
  await boot();
  await vi.advanceTimersByTimeAsync(0);
  expect([sent('archive:index-folder'), line.hidden]).toEqual([[[{ folder: '/photos' }]], true]);
  const said = [
    { phase: 'start', total: 2000 },
    { phase: 'progress', done: 25, total: 0 },
    { phase: 'progress', done: 1250, total: 2000 },
    { phase: 'done', total: 2000, copied: 3 },
  ].map((progress) => {
    emit('archive:progress', progress);
    const part = line.querySelector('.progress')?.getAttribute('style') ?? '';
    return `${line.textContent?.trim()} ${part}`.trim();
  });
  await vi.advanceTimersByTimeAsync(1500);
  expect([...said, line.textContent]).toEqual([
    'archiving your photos... --part: 0%',
    'archiving 25 / 0 --part: 0%',
    'archiving 1,250 / 2,000 --part: 63%',
    'archived 3 new photos ✓',
    '12,480 photos safe in your archive. 2 photos only linked: keep the folder that they are in',
  ]);
});
