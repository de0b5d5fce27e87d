// @vitest-environment happy-dom
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { SnapPass, SnapSummary } from '../../shared/bridge/snap-run';
import type { SnapWindowEvent, SnapWindowStatus } from '../../shared/bridge/snap-window';
import { fakeBridge, type FakeBridge } from '../core/fake-bridge';
import { call } from '../core/hooks';
import { state } from '../core/state';
import { _sync } from '../core/sync-state';
import { joinHub } from '../data-hub/fake-hub';
import { renderDataHub } from '../data-hub/view';
import { memories } from '.';
import { head, openWindow, part, run } from './fake-run';

let bridge: FakeBridge;
/** What the host knows. */
let runs: SnapSummary[];
let window: SnapWindowStatus | undefined;
let pass: () => Promise<SnapPass>;
let notices: string[];
/** The parent has the page in front. */
let isLooking: boolean;

beforeAll(() => {
  joinHub();
  memories();
});
beforeEach(() => {
  document.body.innerHTML = '<main id="mainview"><section id="view-data"></section></main><p id="toast"></p>';
  [runs, notices, window] = [[], [], { ...openWindow, open: false, runId: null }];
  const answer = () => ({ ok: true, window: window!, run: runs[0] ?? null }) as const;
  bridge = fakeBridge({
    'snap:run-status': () => ({ ok: true, runs }),
    'snap:run-create': ({ paths }) => (paths[0] === '/export' ? runs[0]! : { ok: false, error: 'no parts' }),
    'snap:run-start': () => pass(),
    'snap:run-continue': () => pass(),
    'snap:run-pause': () => ({ ok: true, pausing: true }),
    'snap:run-close': ({ runId }) => {
      runs = runs.map((each) => (each.runId === runId ? { ...each, stands: 'ended', closed: true } : each));
      return runs[0]!;
    },
    'snap:window-status': answer,
    'snap:window-open': () => (window ? answer() : { ok: false, error: 'no browser' }),
    'snap:window-retry': answer,
    'snap:window-close': answer,
    'import:pick-source': () => ({ ok: true, path: picked }) as never,
    'import:cloud-status': () => ({ ok: true, runs: [] }),
    'storage:set': () => true,
    'backup:destinations': () => ({ ok: true, destinations: [], archiveBytes: 0 }),
    notify: (notice) => {
      notices.push(Object.values(notice as object).join(': '));
      return { ok: true };
    },
  });
  Object.assign(state, { view: 'data', config: {} });
  _sync.relay = { paired: true, url: '', account: '', archiveOnly: true };
  vi.spyOn(document, 'hasFocus').mockImplementation(() => isLooking);
  isLooking = false;
});

let picked = '/export';
const words = (selector: string) => document.querySelector(selector)?.textContent.replace(/\s+/g, ' ').trim();
const sees = (text: string) => vi.waitFor(() => expect(words('#snapEntry')).toContain(text));
const press = (action: string) =>
  document.querySelector<HTMLElement>(`#snapEntry [data-do=${action}]`)!.click();
const asked = (channel: string) =>
  bridge.calls.filter((each) => each.channel === channel).map(({ args }) => args[0]);

test('from the door to the window, which a parent is called back to once', async () => {
  renderDataHub();
  await sees('Bring in Snapchat');
  expect(document.querySelector<HTMLElement>('#snapOldTile')!.hidden).toBe(true);
  press('snapOpenIntro');
  window = undefined;
  press('snapOpenWindow');
  await vi.waitFor(() => expect(words('#toast')).toBe('Couldn’t open Snapchat — no browser'));

  const first: SnapSummary = { ...run, state: 'awaiting-parts', queue: [], head: null };
  [runs, window] = [[first], openWindow];
  press('snapOpenWindow');
  await sees('Finding your files on Snapchat…');

  const tell = (news: Partial<SnapWindowEvent>) => bridge.emit('snap:window', { runId: run.runId, ...news });
  const queue = [part(5, 'needs-click')];
  const needsClick: SnapSummary = {
    ...first,
    queue,
    stands: 'asks',
    head: head({ n: 5, reason: 'expired-link', ask: true }),
  };
  // The window saw an expired link; then the run asks for its part. Only the first says how the window stands.
  const needsLink = [{ n: 1, name: 'link', reason: 'expired-link' }];
  tell({
    type: 'needs-click',
    ...needsLink[0]!,
    window: { ...openWindow, needsClick: needsLink },
    run: first,
  });
  await sees('👉 A link expired.');
  expect(notices).toEqual([]);
  tell({ type: 'needs-click', part: 5, label: null, reason: 'expired-link', run: needsClick });
  await sees('👉 Part 5’s link expired.');
  bridge.emit('snap:progress', needsClick);
  expect(notices).toEqual(['Snapchat needs a click: Part 5’s link expired — click Download on it again.']);
  press('snapRetryPart');
  await vi.waitFor(() => expect(asked('snap:window-open').at(-1)).toEqual({ runId: run.runId }));
  expect(asked('snap:window-retry')).toEqual([{ n: 5 }]);

  bridge.emit('snap:progress', { ...first, state: 'done' });
  runs = [{ ...first, state: 'done' }];
  await sees('✅ Done');
  expect(state.config.onboard).toEqual({ import: true });
  renderDataHub();
  press('snapDone');
  await sees('Bring in Snapchat');
});

test('from a parent’s own files to the family, with a pause', async () => {
  const found: SnapSummary = { ...run, runId: 'sr-5', state: 'new', source: 'files' };
  renderDataHub();
  press('snapOpenIntro');
  picked = '/photos';
  press('snapUseFiles');
  await vi.waitFor(() => expect(words('#toast')).toContain('We couldn’t find a Snapchat export there'));
  runs = [found, { ...run, state: 'done' }];
  picked = '/export';
  press('snapUseFiles');
  await sees('Found 40 memories');

  let stop!: (end: SnapPass) => void;
  pass = () => new Promise((done) => (stop = done));
  press('snapStart');
  runs = [{ ...found, state: 'running' }];
  await sees('Sending part 3');
  press('snapPause');
  // It stops at its next memory, and the sheet follows.
  runs = [{ ...found, state: 'running', pausing: true }];
  await sees('Pausing — what is on its way goes first.');
  stop({ ...found, state: 'paused', reason: 'paused' });
  await sees('Paused. Press Continue when you’re ready.');
  pass = () => Promise.reject(new Error('the line is dead'));
  press('snapContinue');
  await vi.waitFor(() => expect(words('#toast')).toBe('Couldn’t carry on — the line is dead'));
  expect(asked('snap:run-continue')).toEqual([{ runId: 'sr-5', retryHeld: true }]);
});

test('a nudge waits for the end of the quiet hours, and says in the page what it would say outside', async () => {
  renderDataHub();
  const settings = { master: false, quiet: true, quietStart: '00:00', quietEnd: '23:59' };
  state.config.notify = settings as never;
  vi.useFakeTimers({ now: new Date('2026-05-20T12:00:00'), toFake: ['Date'] });
  const asked = head({ n: null, ask: true, autoStop: 'signed-out' });
  runs = [{ ...run, runId: 'sr-6', stands: 'asks', head: asked }];
  const look = async () => {
    const before = bridge.calls.length;
    call('_snapHubRefresh');
    await vi.waitFor(() => expect(bridge.calls.slice(before).at(-1)?.channel).toBe('snap:window-status'));
  };
  await look();
  settings.master = true;
  await look();
  expect(notices).toEqual([]);
  settings.quiet = false;
  isLooking = true;
  await look();
  expect([notices, words('#toast')]).toEqual([
    [],
    '👻 Snapchat needs you — Sign in again in the Snapchat window — Kinhaven carries on from there.',
  ]);
  isLooking = false;
  await look();
  expect(notices).toEqual([]);
  vi.useRealTimers();
});

test('after a restart a parent who hasn’t opened the hub is called back, too', async () => {
  const needed = head({ n: 2, reason: 'restarted', ask: true });
  runs = [{ ...run, runId: 'sr-9', stands: 'asks', head: needed }];
  call('_snapHubRefresh');
  // At once: what an earlier test has begun may still look, too.
  expect(asked('snap:run-status')).toHaveLength(1);
  await vi.waitFor(() => expect(notices).toHaveLength(1));
  expect(notices[0]).toContain('Part 2’s download stopped when Kinhaven closed');
});

test('one that joined as the archive brings memories in like everything else', async () => {
  _sync.relay.coParent = true;
  renderDataHub();
  await vi.waitFor(() => expect(asked('snap:window-status').length).toBeGreaterThan(0));
  expect(words('#snapEntry')).toBe('');
  expect(document.querySelector<HTMLElement>('#snapOldTile')!.hidden).toBe(false);
});

test('a run that got stuck is told of until its sheet is closed, and then a new export can be begun', async () => {
  const missing = { count: 11 } as SnapSummary['missing'];
  const left: SnapSummary = { ...run, runId: 'sr-8', state: 'needs-click', stands: 'gone', missing };
  const counts = { queued: 0, media: 0, sent: 29, dup: 0, held: 0 };
  runs = [{ ...left, counts, head: head({ n: 2, ask: true }) }];
  renderDataHub();
  await sees('29 memories sent');
  await sees('11 memories didn’t come. Ask Snapchat for a new export to get them');
  expect(notices).toEqual([]);
  press('snapDone');
  await sees('Bring in Snapchat');
  await vi.waitFor(() => expect(runs[0]!.closed).toBe(true));
  call('_snapHubRefresh');
  await vi.waitFor(() => expect(bridge.calls.at(-1)?.channel).toBe('snap:window-status'));
  await sees('Bring in Snapchat');
});

test('a folder without memories is told once, and doesn’t bar the door', async () => {
  const nothing = { queued: 0, media: 0, sent: 0, dup: 0, held: 0 };
  runs = [{ ...run, runId: 'sr-7', state: 'new', source: 'files', counts: nothing }];
  renderDataHub();
  await sees('Bring in Snapchat');
});

test('a computer that doesn’t keep the archive has no door', () => {
  _sync.relay.archiveOnly = false;
  renderDataHub();
  call('_snapHubRefresh');
  expect([document.querySelector('#snapEntry'), asked('snap:run-status')]).toEqual([null, []]);
  expect(document.querySelector('#view-data [data-id=snapchat]')).toBeTruthy();
});
