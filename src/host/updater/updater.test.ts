import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { defaultSettings } from '../../shared/settings';
import { fakeShell } from '../../shell/fake';
import type { UpdateClient, UpdateEvent } from './client';
import { createUpdater } from './updater';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function start({
  packaged = true,
  smoke = '',
  answer = 1,
  mayQuit = true,
  client = {} as Partial<UpdateClient>,
} = {}) {
  const told: unknown[] = [];
  const logged: unknown[] = [];
  const calls: string[] = [];
  const shell = fakeShell({
    packaged,
    ask: () => Promise.resolve(answer),
    mayQuit: () => Promise.resolve(mayQuit),
    relaunchAfterExit: () => undefined,
  });
  let tell: (event: UpdateEvent) => void = () => undefined;
  const updater = createUpdater(
    {
      shell,
      version: '1.0.0',
      settings: defaultSettings,
      log: (kind, detail) => void logged.push([kind, detail]),
      emit: (_, status) => void told.push(status),
    },
    {
      env: { KINHAVEN_SMOKE: smoke },
      createClient(_, listener) {
        calls.push('made');
        tell = listener;
        return {
          check: () => (calls.push('check'), Promise.resolve('1.1.0')),
          download: () => (calls.push('download'), Promise.resolve()),
          install: () => (calls.push('install'), ['/new/node', '/new/main.js']),
          ...client,
        };
      },
    },
  );
  updater.initAutoUpdate();
  updater.initAutoUpdate();
  return { updater, shell, told, logged, calls, tell: (event: UpdateEvent) => tell(event) };
}

test('it looks 8 seconds after the start and every 6 hours, once however often it is started', async () => {
  const { calls } = start();
  await vi.advanceTimersByTimeAsync(7_999);
  expect(calls).toEqual(['made']);
  await vi.advanceTimersByTimeAsync(12 * 60 * 60 * 1000);
  expect(calls).toEqual(['made', 'check', 'check', 'check']);
});

test('a development run and a launch check never look', async () => {
  const dev = start({ packaged: false });
  const smoke = start({ smoke: '1' });
  await vi.advanceTimersByTimeAsync(10_000);
  expect([dev.calls, smoke.calls]).toEqual([[], []]);
  const inDevelopment = { ok: false, error: 'Updates only run in the installed app (not in dev)' };
  expect([await dev.updater.checkNow(), await dev.updater.retryDownload()]).toEqual([
    inDevelopment,
    inDevelopment,
  ]);
  expect([await smoke.updater.checkNow(), await smoke.updater.retryDownload()]).toEqual([
    { ok: false, error: 'Updater not ready yet — try again in a few seconds' },
    { ok: false, error: 'Updater not ready yet' },
  ]);
});

test('a download without progress is told as stalled after a minute, and nothing else happens to it', async () => {
  const { told, tell, calls } = start();
  const stalls = () => told.filter((status) => (status as { state: string }).state === 'stalled');
  tell({ kind: 'found', version: '1.1.0' });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(told).toEqual([
    { state: 'downloading', version: '1.1.0', percent: 0 },
    { state: 'stalled', percent: 0 },
  ]);
  tell({ kind: 'progress', percent: 1.2, bps: 1000.4 });
  await vi.advanceTimersByTimeAsync(59_000);
  tell({ kind: 'progress', percent: 3.4, bps: 0 });
  await vi.advanceTimersByTimeAsync(59_999);
  expect(stalls().length).toBe(1);
  await vi.advanceTimersByTimeAsync(1);
  expect(stalls()[1]).toEqual({ state: 'stalled', percent: 3 });
  tell({ kind: 'progress', percent: 4, bps: 0 });
  tell({ kind: 'error', error: new Error('The download broke off', { cause: new Error('reset') }) });
  await vi.advanceTimersByTimeAsync(120_000);
  expect([stalls().length, calls]).toEqual([2, ['made', 'check']]);
});

test('a failure is told in words and logged with its cause; a retry answers with the same words', async () => {
  const client = { download: () => Promise.reject(new Error('The download broke off')) };
  const { updater, told, logged, tell } = start({ client });
  tell({ kind: 'error', error: new Error('No connection', { cause: new Error('reset') }) });
  expect([told, logged]).toEqual([
    [{ state: 'error', message: 'No connection' }],
    [['updater', 'No connection (reset)']],
  ]);
  expect(await updater.retryDownload()).toEqual({ ok: false, error: 'The download broke off' });
  expect(told.slice(1)).toEqual([
    { state: 'downloading', percent: 0 },
    { state: 'error', message: 'The download broke off' },
  ]);
});

test('the restart is offered once; either way the new version takes its place when the app quits', async () => {
  const later = start();
  later.tell({ kind: 'downloaded', version: '1.1.0' });
  later.tell({ kind: 'downloaded', version: '1.1.0' });
  await vi.advanceTimersByTimeAsync(0);
  expect(later.shell.calls.filter(([name]) => name === 'ask').length).toBe(1);
  expect(later.calls).toEqual(['made']);
  later.shell.tell('onSessionEnding');
  expect(later.calls).toEqual(['made', 'install']);
  later.shell.quit();
  expect(later.calls).toEqual(['made', 'install', 'install']);

  const now = start({ answer: 0 });
  now.tell({ kind: 'downloaded', version: '1.1.0' });
  await vi.advanceTimersByTimeAsync(0);
  expect(now.shell.calls.slice(-2)).toEqual([['relaunchAfterExit', ['/new/node', '/new/main.js']], ['quit']]);

  const writing = start({ answer: 0, mayQuit: false });
  writing.tell({ kind: 'downloaded', version: '1.1.0' });
  await vi.advanceTimersByTimeAsync(0);
  expect([writing.shell.calls.at(-1), writing.calls]).toEqual([['mayQuit'], ['made']]);
});
