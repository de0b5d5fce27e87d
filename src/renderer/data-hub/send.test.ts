// @vitest-environment happy-dom
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { ImportRunSummary, ImportSize } from '../../shared/bridge/import-cloud';
import { fakeBridge, type FakeBridge } from '../core/fake-bridge';
import { call } from '../core/hooks';
import { state } from '../core/state';
import { _sync } from '../core/sync-state';
import { joinHub } from './fake-hub';
import { _icGB, _icHeldWords, whyNotSent } from './send-words';
import { backToDataHub } from './view';

const MB = 2 ** 20;
const limits = { warn: 150 * MB, max: 500 * MB };
const folder = { id: 'f1', name: 'Facebook', minted: true };

const fresh: ImportRunSummary = {
  ok: true,
  runId: 'ic-1',
  state: 'new',
  reason: null,
  folder,
  folderVis: null,
  folderOrigin: null,
  createdAt: 1,
  paused: false,
  plan: null,
  refusal: null,
  counts: { queued: 3, media: 0, sent: 0, held: 0 },
  held: {},
  retryable: 0,
  ledger: 0,
  photos: 2,
  videos: 1,
  bigVideos: 0,
  sentKinds: { photos: 0, videos: 0 },
  bytes: { done: 0, total: 0 },
  limits,
  orphans: [],
};
const size: ImportSize = {
  ok: true,
  runId: 'ic-1',
  bytes: 2e9,
  count: 3,
  photos: 2,
  videos: 1,
  bigVideos: 0,
  wouldHold: { 'too-big': 1 },
  folder,
  folderVis: 'family',
  folderOrigin: 'new',
  hold: null,
  waits: false,
  privateLane: false,
  usage: { ok: true, cap: 1e11, used: 0, reserved: 0, free: 1.5e9 },
  limits,
  summary: fresh,
};

let bridge: FakeBridge;
let run: ImportRunSummary;
let measured: ImportSize;
let send: () => Promise<ImportRunSummary>;

beforeAll(joinHub);
beforeEach(() => {
  document.body.innerHTML = '<main id="mainview"><section id="view-data"></section></main><p id="toast"></p>';
  [run, measured] = [fresh, size];
  bridge = fakeBridge({
    'import:cloud-status': ({ runId }) => (runId ? run : { ok: true, runs: [run] }) as never,
    'storage:set': () => true,
    'import:cloud-size': () => measured,
    'import:cloud-run': () => send(),
    'import:cloud-pause': () => ({ ok: true, pausing: true }),
    'backup:destinations': () => ({ ok: true, destinations: [], archiveBytes: 0 }),
  });
  Object.assign(state, { view: 'data', config: { folders: [folder] } });
  _sync.relay = { paired: true, url: '', account: '', archiveOnly: true };
});

const sheet = (): string => document.querySelector('#icRuns')!.textContent.replace(/\s+/g, ' ').trim();
const sees = (words: string) => vi.waitFor(() => expect(sheet()).toContain(words));
const button = () => document.querySelector<HTMLButtonElement>('#icRuns button')!;

test('an import waits for a parent, who sees where it goes, and then how far it is', async () => {
  let stop!: (end: ImportRunSummary) => void;
  send = () => new Promise((done) => (stop = done));
  backToDataHub();
  await sees('This import is 2 GB (2 photos and 1 video) · you have 1.5 GB free.');
  await sees('That’s more than your family has free');
  await sees('It lands in 📁 Facebook — a new folder on your phones · 👪 both parents will see it.');
  await sees('1 video over 500 MB — too big for a phone to play, so it stays here — won’t be sent');

  const sentKinds = { photos: 1, videos: 0 };
  button().click();
  run = { ...fresh, state: 'running', sentKinds, bytes: { done: 5e8, total: 2e9 } };
  await sees('☁️ Sending to your family… — 1 of 2 photos · 0 of 1 video · 500 MB of 2 GB.');
  expect(button().textContent.trim()).toBe('⏸ Pause');
  button().click();
  run = { ...run, pausing: true };
  await vi.waitFor(() =>
    expect([button().disabled, button().textContent.trim()]).toEqual([true, '⏸ Pausing…']),
  );
  const counts = { ...fresh.counts, sent: 2 };
  run = { ...run, state: 'held', reason: 'over-cap', held: { 'over-cap': 1 }, retryable: 1, counts };
  stop(run);
  await sees('✋ Held on this computer — 1 of 2 photos');
  expect(sheet()).toContain('It didn’t all fit in your family’s storage.');
  expect([button().textContent.trim(), call('_icSentInto', 'f1'), call('_icSentInto', 'f2')]).toEqual([
    '↻ Try the held ones again',
    2,
    0,
  ]);
  send = async () => run;
  // The next part of that export came in meanwhile, and waits for a press of its own.
  state.config.importParts = { name: '', runs: ['ic-1', 'ic-2'], left: [] };
  button().click();
  await vi.waitFor(() =>
    expect(
      bridge.calls.filter(({ channel }) => channel === 'import:cloud-run').map(({ args }) => args),
    ).toEqual([[{ runId: 'ic-1', retryHeld: false }], [{ runId: 'ic-1', retryHeld: true }]]),
  );
});

test('a run that was cut off is seen going on by itself', async () => {
  run = { ...fresh, runId: 'ic-3' };
  send = async () => ({ ...run, ok: false, error: 'plan 500' }) as never;
  backToDataHub();
  await sees('you have 1.5 GB free');
  button().click();
  run = { ...run, state: 'interrupted', reason: 'interrupted' };
  await sees('☁️ Waiting to carry on');
  expect(document.getElementById('toast')!.textContent).toContain('your family’s server couldn’t take it');
  run = { ...run, state: 'done', reason: null };
  await vi.waitFor(() => expect(sheet()).toContain('✅ Sent to your family'), 5000);
});

test('what can’t go says why', async () => {
  run = { ...fresh, runId: 'ic-2' };
  const closed = { hold: 'admin-only-folder', folderVis: 'custom', folderOrigin: 'earlier-run' } as const;
  measured = { ...size, ...closed, wouldHold: {} };
  backToDataHub();
  await sees(
    'This computer can’t send it as it is: Its folder is admin-only. 3 items going into an admin-only folder',
  );
  expect(button().disabled).toBe(true);
  expect(sheet()).toContain('press 📁 Move to… below it and choose a folder that both parents see');
  expect(sheet()).not.toContain('It lands in');

  // The admin has opened the folder to both parents since.
  measured = size;
  backToDataHub();
  await sees('👪 both parents will see it.');
  expect(button().disabled).toBe(false);

  // It brought nothing new, and its folder has gone again.
  state.config.folders = [];
  backToDataHub();
  await vi.waitFor(() => expect(sheet()).toBe(''));
});

test('a computer that joined as the archive asks before both parents see an import, and once for its folder', async () => {
  _sync.relay.coParent = true;
  state.config = { folders: [folder], folderVisibility: { f1: { visibility: 'custom' } } };
  run = { ...fresh, runId: 'ic-4' };
  measured = { ...size, runId: 'ic-4', hold: 'admin-only-folder', folderVis: 'custom' };
  send = async () => (run = { ...run, state: 'done', folderVis: 'family', folderOrigin: 'new' });
  backToDataHub();
  await sees('👪 both parents will see it.');
  expect(sheet()).not.toContain('can’t send');

  const question = 'Both parents will see 📁 Facebook with 2 photos and 1 video. Send them?';
  const answer = async (which: '[data-ok]' | '[data-no]') => {
    button().click();
    const asked = () =>
      document.querySelector<HTMLElement>(`.veil.show [data-asks="${question}"]`)!.parentElement!;
    await vi.waitFor(() => asked().querySelector<HTMLElement>(which)!.click());
  };
  const runs = () => bridge.calls.filter(({ channel }) => channel === 'import:cloud-run').length;
  // Of a part that was paused it asks for that one alone.
  state.config.importParts = { name: '', runs: ['ic-4', 'ic-9'], left: [] };
  run = { ...run, state: 'paused' };
  backToDataHub();
  await sees('Resume');
  await answer('[data-no]');
  await vi.waitFor(() => expect(button().disabled).toBe(false));
  delete state.config.importParts;
  run = { ...run, state: 'new' };
  backToDataHub();
  await sees('👪 both parents will see it.');
  await answer('[data-no]');
  await vi.waitFor(() => expect(button().disabled).toBe(false));
  expect([runs(), state.config.folderVisibility!['f1']!.visibility]).toEqual([0, 'custom']);

  await answer('[data-ok]');
  await sees('✅ Sent to your family');
  expect([runs(), state.config.folderVisibility!['f1']!.visibility]).toEqual([1, 'family']);
  expect(sheet()).toContain('👪 both parents will see it.');
  expect(state.listOps).toEqual([]);

  // What was measured of the export's next part is old by now. It only has to wait for the phones.
  run = { ...fresh, runId: 'ic-5' };
  backToDataHub();
  await sees('This import is');
  measured = { ...size, runId: 'ic-5', hold: 'existing-folder', waits: true, folderOrigin: 'earlier-run' };
  send = async () => (run = { ...run, state: 'interrupted', reason: 'folder-coming' });
  button().click();
  await sees('It goes by itself as soon as your phones show its folder.');
  expect(runs()).toBe(2);
});

test('sizes and what stays here, in words', () => {
  expect([0, 999_999, 1e6, 1.5e9, 2e9, 1.5e11].map(_icGB)).toEqual([
    '1 KB',
    '1000 KB',
    '1 MB',
    '1.5 GB',
    '2 GB',
    '150 GB',
  ]);
  const words = ['refused-401', 'refused-403', 'video-not-yet', 'unknown'].map((reason) =>
    _icHeldWords(reason, 2, limits),
  );
  expect(words).toEqual([
    '2 items that your family hasn’t got yet',
    '2 items your family’s server refused',
    '2 videos from before videos could be sent — send again to include them',
    '2 items held here',
  ]);
  expect(['plan 401', 'plan 503'].map(whyNotSent)).toEqual([
    expect.stringContaining('lost access'),
    expect.stringContaining('couldn’t take it just now'),
  ]);
});
