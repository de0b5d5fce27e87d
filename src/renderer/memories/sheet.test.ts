// @vitest-environment happy-dom
import { beforeEach, expect, test } from 'vitest';
import type { MissingMemories, SnapSummary } from '../../shared/bridge/snap-run';
import type { SnapWindowStatus } from '../../shared/bridge/snap-window';
import { fakeBridge } from '../core/fake-bridge';
import { html, render } from '../core/markup';
import { startPage } from '../core/state';
import { _sync } from '../core/sync-state';
import { auto, click, GB, head, openWindow, part, run } from './fake-run';
import { _snapList } from './parts';
import { _snapResumeBanner, _snapSheetHtml } from './sheet';
import { _snapGB, _snapHeldWords } from './words';

type Changes = Partial<SnapSummary>;

/** The sheet as it reads. Unless told otherwise the window that is open serves another run. */
function linesOf(changes: Changes, window: Partial<SnapWindowStatus> = { runId: 'sr-1' }, rate = 0) {
  const all = { ...run, ...changes };
  const status = { ...openWindow, ...window };
  const page = document.createElement('div');
  render(page, html`${_snapResumeBanner(all, status)}${_snapSheetHtml(all, status, rate)}`);
  const lines = [...page.querySelectorAll('h3, p, button')];
  return lines.map(({ textContent }) => textContent.replace(/\s+/g, ' ').trim());
}

beforeEach(() => {
  fakeBridge({}, { platform: 'darwin' });
  startPage();
});

const missing = { count: 14 } as MissingMemories;
const nothingYet: Changes = {
  counts: { queued: 0, media: 0, sent: 0, dup: 0, held: 0 },
  held: {},
  dups: { already: 0, repeats: 0 },
  bytes: { done: 0, total: 0, over: 0, left: 0 },
};

test('a run that sends says what it does, how long it takes and what comes next', () => {
  expect(linesOf({}, {}, 1_200_000)).toEqual([
    '👻 Bringing in Snapchat',
    'Sending part 3 to your family’s cloud…',
    '⚡ This part fits on your Mac — downloading it at full speed, then sending it to your family’s cloud from here.',
    '⏱ About 3 hours left at your connection’s speed (for the parts clicked so far).',
    '🔌 Keep your Mac plugged in with the lid open.',
    '3,412 memories sent · 9.6 GB · 2 held · 118 already there',
    'Parts: 1 ✓ · 2 ✓ · 3 sending (1.4 GB) · next: 4, 5',
    'Then parts 6–9, one at a time.',
    '✋ 2 memories too big for a phone to play, so they weren’t sent',
    'Show Snapchat',
    '⏸ Pause',
    'Finish now — that’s every file',
  ]);
  // The app ended in the middle of the third part.
  expect(linesOf({ state: 'interrupted' })).toContain('Parts: 1 ✓ · 2 ✓ · next: 3, 4, 5');
});

test.each<Changes>([
  { state: 'held', reason: 'over-cap' },
  { state: 'held', reason: 'refused-403' },
  { state: 'interrupted' },
  { state: 'paused', reason: 'no-disk-space' },
])('whoever is asked to press Continue can, also before the first memory: %o', (stop) => {
  const lines = linesOf({ ...nothingYet, retryable: 0, ...stop });
  expect(lines.some((line) => /^👉.*ress Continue/.test(line))).toBe(true);
  expect(lines).toContain('▶︎ Continue');
});

test('nobody is told how long it takes while nothing comes', () => {
  const queue = [part(1, 'done'), part(2, 'queued', { total: GB, reason: 'http-503' })];
  const linesAt = (wait: 'service' | null, queued: number) =>
    linesOf({ queue, head: head({ n: 2, wait }), counts: { ...run.counts, queued } }, {}, 1_200_000);
  const isTold = (lines: string[]) => lines.some((line) => line.startsWith('⏱'));
  expect([isTold(linesAt('service', 0)), isTold(linesAt('service', 5)), isTold(linesAt(null, 0))]).toEqual([
    false,
    true,
    true,
  ]);
});

test('a run asks for one part, and knows nothing of a window that serves another', () => {
  const queue = [part(1, 'done'), part(2, 'needs-click'), ...[4, 5, 6].map((n) => part(n, 'error'))];
  const asked = head({ n: 2, reason: 'expired-link', ask: true });
  const lines = linesOf(
    { state: 'awaiting-parts', queue, head: asked },
    { runId: 'sr-1', lastClick: click(1, {}), clicks: [click(1, { st: 'refused' })] },
  );
  expect(lines).toEqual([
    '⏯ Your Snapchat import didn’t finish. Nothing is lost or sent twice.',
    '👻 Bringing in Snapchat',
    '👉 Part 2’s link expired. Click Download on Part 2 again in the Snapchat window.',
    'Open Snapchat',
    'Waiting for the next part.',
    '⚡ This part fits on your Mac — downloading it at full speed, then sending it to your family’s cloud from here.',
    '🔌 Keep your Mac plugged in with the lid open.',
    '3,412 memories sent · 9.6 GB · 2 held · 118 already there',
    'Parts: 1 ✓',
    'Parts 4–6: we’ll ask for each when its turn comes.',
    '✋ 2 memories too big for a phone to play, so they weren’t sent',
    '⏸ Pause',
  ]);
});

test('whoever is asked for a part that the service lists no more hears of a way out', () => {
  const queue = [part(1, 'done'), part(2, 'needs-click')];
  const linesAt = (autoStop: string | null, inVain = false) =>
    linesOf(
      {
        state: 'awaiting-parts',
        queue: [queue[0]!, { ...queue[1]!, inVain }],
        head: head({ n: 2, ask: true, autoStop }),
      },
      {},
    );
  const way = 'If Part 2 isn’t there any more, press “Finish now”. A new export brings the rest.';
  for (const autoStop of ['no-row', 'challenge'])
    expect(linesAt(autoStop)).toEqual(expect.arrayContaining([way, 'Finish now — that’s every file']));
  expect(linesAt(null, true)).toContain(way.replace('isn’t there any more', 'never comes'));
  // Nobody is talked into ending one that only has to be clicked.
  for (const autoStop of ['signed-out', null]) expect(linesAt(autoStop).join()).not.toContain('A new export');
  // The window was opened before the export was ready.
  const stopped = { ...auto, everListed: false, stopped: { reason: 'unknown-layout', n: null } } as const;
  expect(linesOf({ ...waiting, queue: [], dates: false, auto: stopped }, {})).toContain(
    'If Snapchat lists no files once you’re signed in, close its window and come back when its email is there.',
  );
});

const waiting: Changes = {
  state: 'awaiting-parts',
  head: null,
  queue: [part(1, 'done')],
  counts: { ...run.counts, queued: 0 },
};
const disk = { free: 4.1 * GB, need: 12.3 * GB, at: 0, part: 2 };

test.each<[box: string | undefined, status: string, Changes, Partial<SnapWindowStatus>?]>([
  [
    undefined,
    'Sign in to Snapchat in the window — that’s it. Kinhaven fetches each file in turn.',
    { ...waiting, queue: [], dates: false, auto: { ...auto, everListed: false, phase: 'sign-in' } },
    {},
  ],
  [
    '👉 Snapchat needs you — sign in again in the Snapchat window. Kinhaven carries on from there.',
    'Waiting for your click in the Snapchat window.',
    {
      ...waiting,
      auto: { ...auto, stopped: { reason: 'signed-out', n: 2 } },
      head: head({ ask: true, autoStop: 'signed-out' }),
    },
    {},
  ],
  [
    '👉 A link expired. Click that Download again in the Snapchat window.',
    'Everything you’ve clicked is in.',
    { ...waiting, auto: null },
    { clicks: [click(1, {})], needsClick: [{ n: 2, name: 'link', reason: 'expired-link' }] },
  ],
  [
    '👉 Click Download on Part 1 too — it has the dates. What you’ve sent waits safely for it.',
    'Everything you’ve clicked is in.',
    { ...waiting, dates: false, queue: [part(2, 'done')], auto: null },
    {},
  ],
  [
    undefined,
    'Nothing comes from Snapchat right now — Kinhaven tries again by itself.',
    { ...waiting, head: head({ auto: true }), auto: { ...auto, phase: 'busy' } },
    {},
  ],
  [undefined, 'Fetching Part 4 from Snapchat…', { ...waiting, head: head({ auto: true }) }, {}],
  // What stops the whole run comes before the part that it needs.
  [
    '👉 Free up space on this Mac — 4.1 GB free, 12.3 GB needed. Then press Continue.',
    'Paused.',
    { state: 'paused', reason: 'no-disk-space', disk, head: head({ ask: true }) },
  ],
  [
    undefined,
    'Paused while your Mac slept — it carries on when it wakes.',
    { state: 'paused', source: 'files', autoPaused: 'sleep' },
  ],
  [
    '👉 The files you picked aren’t where they were. Connect their drive or put them back, then press Continue.',
    'Stopped.',
    {
      state: 'interrupted',
      source: 'files',
      parts: [{ path: '/away', kind: 'zip', st: 'error', reason: 'not-found' }],
    },
  ],
])('at most one box: %s', (box, status, changes, window) => {
  const lines = linesOf(changes, window);
  expect(lines.filter((line) => line.startsWith('👉'))).toEqual(box ? [box] : []);
  expect(lines).toContain(status);
});

test('a full disk cap and a part that waits for room are told apart from a stop', () => {
  const queue = [part(1, 'done'), part(2, 'needs-click')];
  const steady = (used: number) =>
    linesOf({
      queue,
      head: head({ n: 2, reason: 'dropped', room: false }),
      buffer: { ...run.buffer!, mode: 'steady', used },
    });
  expect(steady(1_199_999_999)[2]).toBe(
    '🐢 Slow and steady — at most 1.5 GB on this Mac, straight to your family’s cloud.',
  );
  expect(steady(1_200_000_000)[2]).toBe(
    '🐢 Slow and steady — this Mac holds at most 1.5 GB at a time, sending as fast as your internet uploads.',
  );
  expect(steady(0)).toContain(
    '⏳ This Mac is still sending the parts that came down — we’ll ask for Part 2 as soon as there’s room for it.',
  );
});

test('files that aren’t the export’s are named as text, and the quiet lines end after twelve', () => {
  const clicks = Array.from({ length: 14 }, (_, n) => click(n, { st: 'refused', name: '<img src=x>.pdf' }));
  const quiet = linesOf({ queue: [] }, { clicks }).filter((line) => /^(3,412|“)/.test(line));
  expect(quiet).toHaveLength(12);
  expect(quiet[1]).toBe('“<img src=x>.pdf” isn’t a Snapchat Memories file, so it was left alone.');
});

test('a finished run says what went, what didn’t and why', () => {
  const done: Changes = {
    state: 'done',
    sentKinds: { photos: 1, videos: 1234 },
    dups: { already: 2, repeats: 1 },
    missing,
    ovMiss: 1,
    capFail: 2,
    held: { 'too-big': 1, 'no-poster': 3 },
    retryable: 3,
  };
  expect(linesOf(done)).toEqual([
    '✅ Done — your Snapchat memories are in your family’s cloud.',
    '☁️ 3,412 memories sent (1 photo and 1,234 videos)',
    '✔︎ 2 already there — not sent twice',
    '🔁 1 duplicate skipped (Snapchat listed them twice)',
    '❓ 14 memories weren’t in Snapchat’s export. Ask Snapchat for a new export to get them — nothing is sent twice.',
    '🖼 1 memory sent without its sticker or text layer',
    '🔤 2 captions couldn’t be read — sent without the words',
    '✋ 1 memory too big for a phone to play, so it wasn’t sent',
    '✋ 3 memories not sent — videos we couldn’t make a preview picture for',
    '📁 They’re in the Snapchat folder. Only you can see it for now — share it with the family from the folder, in Kinhaven on your phone.',
    '▶︎ Continue with the held ones',
    'Close',
  ]);

  // Elsewhere another try would fetch the parts again and end the same way.
  fakeBridge({}, { platform: 'win32' });
  startPage();
  expect(
    linesOf({ ...done, ...nothingYet, missing: null, held: { 'no-poster': 3 }, source: 'files' }),
  ).toEqual([
    '✋ Nothing went to your family’s cloud.',
    '☁️ 0 memories sent (1 photo and 1,234 videos)',
    '🖼 1 memory sent without its sticker or text layer',
    '🔤 2 captions couldn’t be read — sent without the words',
    '✋ 3 memories not sent — videos we couldn’t make a preview picture for; that takes a Mac',
    'Your own files weren’t touched.',
    'Close',
  ]);
});

test('one memory is told of as one', () => {
  const one = { ...missing, count: 1 };
  const dups = { already: 0, repeats: 1 };
  const counts = { queued: 1, media: 0, sent: 1, dup: 1, held: 0 };
  const only: Changes = { ...nothingYet, counts, dups, missing: one, sentKinds: { photos: 1, videos: 0 } };
  expect(linesOf({ ...only, state: 'done' }).slice(1, -1)).toEqual([
    '☁️ 1 memory sent (1 photo)',
    '🔁 1 duplicate skipped (Snapchat listed them twice)',
    '❓ 1 memory wasn’t in Snapchat’s export. Ask Snapchat for a new export to get it — nothing is sent twice.',
    '📁 It’s in the Snapchat folder. Only you can see it for now — share it with the family from the folder, in Kinhaven on your phone.',
  ]);
  expect(linesOf({ ...only, state: 'new', source: 'files' }).slice(1, 3)).toEqual([
    '1 memory Snapchat listed isn’t in these files — ask Snapchat for a new export to get it.',
    'It goes to a 📁 Snapchat folder in your family’s cloud that only you can see, until you share it.',
  ]);
  expect(linesOf({ ...waiting, ...only }, {})).toEqual(
    expect.arrayContaining([
      '1 memory Snapchat listed hasn’t arrived yet.',
      '1 memory sent · 1 duplicates skipped',
    ]),
  );
});

test('a part that was tried in vain waits until the others are in, and is asked for then', () => {
  const [first, second] = [part(1, 'done'), part(2, 'needs-click', { reason: 'http-404', inVain: true })];
  const others = [part(3, 'streaming'), part(4, 'needs-click')];
  const lines = linesOf({ queue: [first, second, ...others], head: head({ n: 3, st: 'streaming' }) }, {});
  expect(lines).toEqual(
    expect.arrayContaining(['Then Part 4.', 'Part 2: we’ll ask for it when its turn comes.']),
  );
  const queue = [first, second, part(3, 'done')];
  const asked = head({ n: 2, reason: 'http-404', ask: true });
  expect(linesOf({ state: 'awaiting-parts', queue, head: asked, missing }, {}).slice(1, 5)).toEqual([
    '👉 Part 2’s link didn’t work. Click Download on Part 2 again in the Snapchat window.',
    'Show Snapchat',
    'Waiting for your click in the Snapchat window.',
    '14 memories Snapchat listed haven’t arrived yet.',
  ]);
  // After a restart, and where it is the part with the dates.
  const closed: Changes = { state: 'needs-click', queue, head: asked, missing };
  const counts = { queued: 0, media: 0, sent: 29, dup: 0, held: 0 };
  expect(linesOf({ ...closed, counts })).toContain('14 memories Snapchat listed haven’t arrived yet.');
  // Nobody has tried it yet, and one that has landed waits for what may be drawn over it.
  const before: Changes = {
    ...closed,
    queue: [first, part(2, 'needs-click')],
    counts: { ...counts, media: 1 },
  };
  expect(linesOf(before)).toContain('15 memories Snapchat listed haven’t arrived yet.');
  const undated: Changes = {
    dates: false,
    counts: { queued: 0, media: 7, sent: 0, dup: 0, held: 0 },
    queue: [part(1, 'needs-click'), part(2, 'done')],
  };
  expect(linesOf({ ...closed, ...undated, head: head({ n: 1, ask: true }) })).toContain(
    '7 memories wait safely for Part 1 — it has the dates.',
  );
});

test('a run that is over says how many came and how many didn’t, and what still waits for its date', () => {
  const queue = [part(1, 'done'), part(2, 'needs-click', { inVain: true })];
  const left: Changes = { state: 'needs-click', stands: 'gone', missing, queue };
  const words = linesOf(left);
  expect(words.slice(0, 4)).toEqual([
    '✋ Not all of your Snapchat memories came.',
    '☁️ 3,412 memories sent (3,000 photos and 412 videos)',
    '✔︎ 118 already there — not sent twice',
    '❓ 54 memories didn’t come. Ask Snapchat for a new export to get them — nothing is sent twice. Once it’s ready, press Close to begin with it.',
  ]);
  expect(words.at(-1)).toBe('Close');
  expect(linesOf({ ...left, stands: 'ended' }).slice(-2)).toEqual(['Open Snapchat again', 'Close']);

  // A parent said that this was every file, and the one with the dates never came.
  const undated: Changes = {
    ...left,
    stands: 'ended',
    dates: false,
    missing: null,
    queue: [part(1, 'needs-click', { inVain: true }), part(2, 'done')],
    head: head({ n: 1, reason: 'http-404', ask: true }),
    goneAt: new Date(2026, 0, 9).getTime(),
  };
  const counts = { queued: 0, media: 30, sent: 0, dup: 0, held: 0 };
  expect(linesOf({ ...undated, counts })).toEqual(
    expect.arrayContaining([
      '👉 Part 1’s link didn’t work. Click Download on Part 1 again in the Snapchat window.',
      'Open Snapchat',
      '30 memories wait safely for Part 1 — it has the dates. From 9 January on they go without it, dated by day only.',
      'Close',
    ]),
  );
  expect(linesOf({ ...undated, stands: 'gone' })).toContain(
    '❓ Part 1 didn’t come. Ask Snapchat for a new export to get it — nothing is sent twice. Once it’s ready, press Close to begin with it.',
  );
  // Until the family's cloud can be reached, and where a parent had paused it: no click at Snapchat is asked for.
  const offline = linesOf({ ...undated, stands: 'gone', counts });
  expect(offline.slice(2, 3)).toEqual([
    'What has come goes to the family as soon as this Mac reaches your family’s cloud.',
  ]);
  // The part that would hold the dates came without, and one memory waits for what may be drawn over it.
  const first = [part(1, 'done'), part(2, 'needs-click')];
  const listless = linesOf({ ...undated, stands: 'asks', queue: first, counts: { ...counts, media: 1 } });
  expect(listless.filter((line) => line.includes('it has the dates'))).toEqual([]);
  const paused = linesOf({ ...left, state: 'paused' });
  expect([...offline, ...paused].filter((line) => /click|Open Snapchat|Part 2/i.test(line))).toEqual([]);
  expect([offline.at(-1), paused.at(-1)]).toEqual(['Close', '▶︎ Continue']);
});

test('a run that can’t go on makes room for another', () => {
  // The parent has deleted what they had downloaded.
  const parts = [{ path: '/away', kind: 'zip', st: 'error', reason: 'not-found' }] as SnapSummary['parts'];
  const deleted = linesOf({ state: 'interrupted', source: 'files', parts });
  expect(deleted.slice(-2)).toEqual(['▶︎ Continue', 'Close']);
  const held: Changes = { state: 'held', reason: 'admin-only-folder', queue: [] };
  expect(linesOf({ ...held, ...nothingYet }).slice(2)).toEqual([
    'Stopped — only the family admin’s own computer can send into the Snapchat folder.',
    '0 memories sent',
    'Close',
  ]);
  expect(linesOf({ ...held, reason: 'over-cap', retryable: 1 }).at(-1)).toBe('▶︎ Continue');
  // Joined by an invite, this computer never becomes the admin's.
  const joined = { ...held, held: { 'admin-only-folder': 40 }, retryable: 40 };
  expect(linesOf(joined)).toContain('▶︎ Continue');
  _sync.relay.coParent = true;
  expect(linesOf(joined).at(-1)).toBe('Close');
  _sync.relay.coParent = false;
});

test('files that were looked through wait for a parent’s word', () => {
  const parts = [
    { st: 'empty' },
    { st: 'queued' },
    { kind: 'zip', st: 'error', path: '/Downloads/other.zip' },
    { kind: 'zip', st: 'needs-click', path: '/Downloads/mydata~17-3.zip' },
  ] as SnapSummary['parts'];
  const found: Changes = { state: 'new', source: 'files', dates: false, parts, missing };
  expect(linesOf(found)).toEqual([
    '👻 Found 40 memories in 1 part (10 GB).',
    'mydata~17-3.zip can’t be read — download it from Snapchat again.',
    'The first part isn’t there — it has the dates. Add it if you have it; without it, memories are dated by day only.',
    '14 memories Snapchat listed aren’t in these files — ask Snapchat for a new export to get them.',
    'They go to a 📁 Snapchat folder in your family’s cloud that only you can see, until you share it.',
    'We only read your files — nothing is moved or deleted.',
    '🔌 Keep your Mac plugged in with the lid open.',
    '☁️ Send them to your family',
    'Not now',
  ]);
  const first = { ...parts[1]!, kind: 'zip', path: '/Downloads/mydata~17 (1).zip' } as const;
  expect(linesOf({ ...found, parts: [first] })[1]).toBe(
    'Snapchat’s list of dates isn’t in these files, so memories are dated by day only.',
  );
  expect(linesOf({ ...found, state: 'done' })).toContain(
    '✋ mydata~17-3.zip can’t be read — download it from Snapchat again.',
  );
  const { markup } = _snapSheetHtml({ ...run, ...found, ...nothingYet }, null, null);
  expect(markup).toMatch(/disabled\s*>\s*☁️ Send them/);
});

test('numbers and sizes in words', () => {
  const lists = [[4], [4, 5], [4, 6, 9], [2, 4, 5, 6, 9], [1, 2, 3, 5], [null, 1, 2]];
  expect(lists.map(_snapList)).toEqual([
    '4',
    '4 and 5',
    '4, 6 and 9',
    '2, 4–6 and 9',
    '1–3 and 5',
    '?, 1 and 2',
  ]);
  expect([0, 999_999, 1_049_999, 999_999_999, 1.5 * GB, 2 * GB].map(_snapGB)).toEqual([
    '0 KB',
    '1000 KB',
    '1 MB',
    '1000 MB',
    '1.5 GB',
    '2 GB',
  ]);
  expect(_snapHeldWords('refused-413', 1)).toBe('1 memory your family’s server refused');
});
