// @vitest-environment happy-dom
import { beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type {
  BackupDestination,
  BackupResult,
  FinishedBackup,
  RestoreResult,
} from '../../shared/bridge/backup';
import { fakeBridge, type FakeBridge } from '../core/fake-bridge';
import { startPage, state } from '../core/state';
import { finishedLines } from './backup-lines';
import { joinHub } from './fake-hub';
import { findAside } from './restore';
import { openBackupSection } from './view';

const GB = 2 ** 30;
const documents = { kind: 'local', path: '/docs', name: 'Documents', icon: '💻', why: 'Here.' } as const;

let bridge: FakeBridge;
let destinations: BackupDestination[];
let archiveBytes: number;
let run: () => BackupResult | Promise<BackupResult>;
let restore: () => RestoreResult;

beforeAll(joinHub);
beforeEach(() => {
  document.body.innerHTML = '<main id="mainview"><section id="view-data"></section></main><p id="toast"></p>';
  [destinations, archiveBytes] = [[documents], 0];
  bridge = fakeBridge({
    'storage:set': () => true,
    'backup:destinations': () => ({ ok: true, destinations, archiveBytes }),
    'backup:run': () => run(),
    'backup:restore': () => restore(),
  });
  Object.assign(state, { view: 'data', config: {} });
});

const text = (selector: string): string =>
  document.querySelector(selector)?.textContent.replace(/\s+/g, ' ').trim() ?? '';
const click = (selector: string): void => document.querySelector<HTMLElement>(selector)!.click();
const sees = (selector: string, words: string) => vi.waitFor(() => expect(text(selector)).toContain(words));

const finished: FinishedBackup = {
  ok: true,
  dest: '/docs/Kinhaven Backup',
  files: 1204,
  bytes: 3 * GB,
  sidecars: 0,
  external: true,
  readable: 'copy',
  readableFiles: 3,
  readableWhy: '',
  fellBackFrom: '',
  media: 1100,
  captions: 12,
  undated: 0,
  duplicates: 1,
  missing: 0,
  skipped: 2,
  verified: true,
  priorBackups: 0,
};

test('each place says what it is and whether the archive fits', async () => {
  openBackupSection();
  await sees('#bkDests', 'it is the safest home for a backup. 💻DocumentsHere. 📂Somewhere else…');
  archiveBytes = 100 * GB;
  const places = [100, 102].map((free): BackupDestination => ({
    ...documents,
    path: `/${free}`,
    free: free * GB,
  }));
  destinations = [...places, { ...documents, kind: 'cloud', path: '/cloud' }];
  openBackupSection();
  await sees('#bkDests', 'and your archive needs about 100.0 GB.');
  expect([...document.querySelectorAll('#bkDests small')].map((each) => each.textContent.trim())).toEqual([
    'Here. · 100.0 GB free — not enough room',
    'Here. · 102.0 GB free',
    'Here. · needs 100.0 GB of your plan',
  ]);
  expect(document.querySelectorAll('#bkDests .tight')).toHaveLength(1);
});

test('one backup at a time, which ends in words and a date', async () => {
  let finish!: (answer: BackupResult) => void;
  run = () => new Promise((done) => (finish = done));
  openBackupSection();
  await sees('#bkDests', '💻DocumentsHere. 📂');
  click('#bkDests .way');
  click('#bkDests .way');
  expect(text('#bkProg')).toBe('Starting…');
  bridge.emit('backup:progress', { phase: 'copy', done: 600, total: 1204, bytes: GB, totalBytes: 3 * GB });
  expect(text('#bkProg')).toBe('Copying… 600 of 1,204 files · 1024 MB of 3.0 GB');
  bridge.emit('backup:progress', { phase: 'verify', done: 0, total: 1204, bytes: 0, totalBytes: 0 });
  expect(text('#bkProg')).toBe('Checking the backup…');
  finish(finished);
  await sees('#toast', 'Backup complete ✓');
  expect(bridge.calls.filter(({ channel }) => channel === 'backup:run').map(({ args }) => args)).toEqual([
    [{ dest: '/docs' }],
  ]);
  for (const words of [
    '✅ Backed up — 1,204 files (3.0 GB) to your external drive. Show the folder',
    '1,100 photos and videos in date order, 12 named with your captions — open Your archive.html',
    'holds real copies and the backup is about twice the size.',
    '2 files couldn’t be read on this',
    'One file was an exact copy of photos already in the backup',
  ])
    expect(text('#bkProg')).toContain(words);
  expect(text('#bkLast')).toMatch(/^Last backed up today/);
});

test('on Windows, where it may be a disk inside the computer, a backup’s drive is not called safe', () => {
  onTestFinished(() => {
    fakeBridge();
    startPage();
  });
  fakeBridge({}, { platform: 'win32' });
  startPage();
  expect(finishedLines(finished).markup).toContain('tip: it’s safest on a drive that you can unplug');
});

test.each<[string, BackupResult, string]>([
  ['closed', { ok: false, canceled: true }, ''],
  [
    'refused',
    { ok: false, error: 'No room there.' },
    'Couldn’t finish the backup. No room there. Your archive on this computer is untouched.',
  ],
  [
    'unplugged',
    { ok: false, error: 'The drive disappeared.', incomplete: true, dest: '/x' },
    'Couldn’t finish the backup. The drive disappeared. What did copy has been kept and marked as unfinished — nothing was thrown away. Show it. Your archive on this computer is untouched.',
  ],
  [
    'not what was copied',
    { ...finished, verified: false },
    '⚠️ Kinhaven checked the folder afterwards and it doesn’t match what it set out to copy. Please run this again, ideally onto a different drive. Show the folder',
  ],
])('a backup that was %s is none', async (_, answer, words) => {
  run = () => answer;
  openBackupSection();
  await sees('#bkDests', 'Somewhere else');
  click('#bkDests [data-at="-1"]');
  await vi.waitFor(() => expect(document.querySelector('#bkDests[aria-busy=false]')).not.toBeNull());
  expect([text('#bkProg'), text('#bkLast')]).toEqual([words, 'Never backed up yet']);
});

test('what a restore has set aside comes back with two presses', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  try {
    const path = '/home/mia/kinhaven-data.pre-restore-7';
    bridge = fakeBridge({
      'backup:destinations': () => ({ ok: true, destinations, archiveBytes }),
      'backup:set-aside': () => [
        {
          at: 7,
          path,
          families: [
            { children: ['Tim'], own: false },
            { children: ['Ava'], own: true },
          ],
        },
      ],
      'backup:take-back': () => ({ ok: false, error: 'That isn’t there any more.' }),
    });
    openBackupSection();
    await findAside();
    expect(text('#bkAside')).toContain(
      `lies in ${path}: the family of Tim, and your own Kinhaven (Ava). What your family added last may lie only there now.`,
    );
    click('[data-do=takeBack]');
    expect(text('#bkRestoreMsg')).toContain('What is here now is set aside in turn');
    vi.setSystemTime(Date.now() + 1000);
    click('[data-do=takeBack]');
    await sees('#bkRestoreMsg', 'That isn’t there any more.');
    expect(bridge.calls).toContainEqual({ channel: 'backup:take-back', args: [path] });
  } finally {
    vi.useRealTimers();
  }
});

test('a restore takes two presses, and one more for a backup that isn’t whole', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  try {
    restore = () => ({ ok: false, needsConfirm: 'incomplete', error: 'That backup didn’t finish.' });
    openBackupSection();
    click('#bkRestoreBtn');
    expect(text('#bkRestoreMsg')).toContain('Click again to choose the backup folder.');
    vi.setSystemTime(Date.now() + 1000);
    click('#bkRestoreBtn');
    await sees('#bkRestoreMsg', 'That backup didn’t finish. Restore it anyway');
    expect(text('#bkRestoreBtn')).toBe('Restore from a backup…');
    restore = () => ({ ok: true, files: 21, skipped: 1, leftOut: 2, credentials: 'unpaired' });
    click('[data-do=restoreAnyway]');
    await sees('#bkRestoreMsg', '✅ Restored 21 files (1 unreadable and skipped) — restarting Kinhaven…');
    expect(text('#bkRestoreMsg')).toContain('2 files that lie elsewhere were left out.');
    expect(text('#bkRestoreMsg')).toContain('open Use mobile app and enter the code');
    expect(text('#bkRestoreBtn:disabled')).toBe('Restoring…');
    const asked = bridge.calls.filter(({ channel }) => channel === 'backup:restore');
    expect(asked.map(({ args }) => args)).toEqual([[{}], [{ acceptIncomplete: true }]]);
  } finally {
    vi.useRealTimers();
  }
});
