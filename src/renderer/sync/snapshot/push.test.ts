// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import { fakeBridge } from '../../core/fake-bridge';
import { provide } from '../../core/hooks';
import { ensureLettersCards, ensureLists, state } from '../../core/state';
import { _sync } from '../../core/sync-state';
import { _snapDirty, setSnapDirty } from '../../sharing/ask-for-pass';
import { beAuthor } from '../../sharing/fake-author';
import { arePhonesBehind, snapshotStep } from './push';

type Visibility = { more?: boolean; err?: string; toReveal?: number } | null;

let pushed: string[];
let looks: number;
let answer: () => Promise<{ ok: true; bytes: number } | { ok: false; error: string }>;
let visibility: () => Promise<Visibility>;
/** Happens while a snapshot is made. */
let meanwhile: () => void;

provide({
  _mediaVisReconcileDesk: () => {
    looks++;
    return visibility();
  },
});

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  document.body.innerHTML = '<div id="toast"></div>';
  pushed = [];
  looks = 0;
  answer = async () => ({ ok: true, bytes: 70 });
  visibility = async () => null;
  fakeBridge({
    'storage:set': () => true,
    'photo:thumb': () => {
      meanwhile();
      return { ok: true, dataUrl: 'data:,' };
    },
    'relay:snapshot-read': () => ({ ok: true, snapshot: null }),
    'relay:snapshot-push': ({ snapshot }) => {
      pushed.push((JSON.parse(new TextDecoder().decode(snapshot)) as { familyName: string }).familyName);
      return answer();
    },
  });
  state.config = { referralCode: 'A', familyName: 'first' };
  ensureLists();
  ensureLettersCards();
  _sync.relay = { paired: true, url: '', account: '' };
  setSnapDirty(true);
  await beAuthor();
});

test('only the family’s own computer writes what its phones read, when there is news', async () => {
  for (const role of [
    { coParent: true },
    { archiveOnly: true },
    { coParent: true, archiveOnly: true },
    { paired: false },
  ]) {
    _sync.relay = { paired: true, url: '', account: '', ...role };
    await snapshotStep();
  }
  expect([pushed, looks, _snapDirty]).toEqual([[], 0, true]);

  _sync.relay = { paired: true, url: '', account: '' };
  await snapshotStep();
  await snapshotStep();
  // Media are looked after all the same.
  expect([pushed, looks, _snapDirty]).toEqual([['first'], 2, false]);
  expect(state.config._snapLast).toEqual({
    at: expect.any(Number) as number,
    ok: true,
    error: '',
    bytes: 70,
  });
});

test('a snapshot waits for its media, but not for a look at them that failed', async () => {
  const cases: [Visibility | Error, pushes: number][] = [
    [{ more: true, toReveal: 3 }, 0],
    [{ more: true, toReveal: 0 }, 1],
    [{ more: false, toReveal: 3 }, 1],
    [{ more: true, toReveal: 3, err: 'offline' }, 1],
    [new Error('offline'), 1],
  ];
  for (const [seen, pushes] of cases) {
    pushed = [];
    setSnapDirty(true);
    visibility = async () => {
      if (seen instanceof Error) throw seen;
      return seen;
    };
    await snapshotStep();
    expect([pushed.length, _snapDirty]).toEqual([pushes, !pushes]);
  }
});

test('a parent is told once when the phones get nothing, and again after the next success', async () => {
  const said = () => {
    const toast = document.getElementById('toast')!;
    const text = toast.textContent;
    toast.textContent = '';
    return text;
  };
  answer = async () => ({ ok: false, error: 'too large' });
  const heard = [];
  const behind: boolean[] = [];
  for (let i = 0; i < 8; i++) {
    if (i === 4) {
      answer = async () => ({ ok: true, bytes: 1 });
      await snapshotStep();
      answer = () => Promise.reject(new Error('gone'));
      setSnapDirty(true);
    }
    await snapshotStep();
    heard.push(said());
    behind.push(arePhonesBehind());
  }
  const words = (reason: string) =>
    `⚠️ Your phones aren’t receiving updates — this computer can’t write the phone copy (${reason})`;
  expect(heard).toEqual(['', '', words('too large'), '', '', '', words('gone'), '']);
  expect(behind).toEqual([false, false, true, true, false, false, true, true]);
  expect([_snapDirty, state.config._snapLast]).toMatchObject([true, { ok: false, error: 'gone', bytes: 0 }]);
});

test('what was hidden while a snapshot was made doesn’t leave with it', async () => {
  state.events = [{ id: 'm1' }];
  const hide = () => (state.events[0]!.folderId = 'hidden');
  const add = () => state.events.push({ id: 'm2' });
  for (const [change, pushes] of [
    [hide, []],
    [add, ['first']],
  ] as const) {
    state.family = [{ id: 'ava', name: 'Ava', photo: `/${pushes.length}.jpg` }];
    meanwhile = () => {
      change();
      setSnapDirty(true);
    };
    await snapshotStep();
    expect([pushed, _snapDirty]).toEqual([pushes, true]);
  }
});

test('a change while a snapshot is on its way rides in one more, which comes after it', async () => {
  let land = (): void => undefined;
  answer = () => new Promise((resolve) => (land = () => resolve({ ok: true, bytes: 1 })));
  const first = snapshotStep();
  await vi.waitFor(() => expect(pushed).toEqual(['first']));
  state.config.familyName = 'second';
  setSnapDirty(true);
  const later = [snapshotStep(), snapshotStep()];
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(pushed).toEqual(['first']);
  answer = async () => ({ ok: true, bytes: 1 });
  land();
  await Promise.all([first, ...later]);
  expect([pushed, _snapDirty]).toEqual([['first', 'second'], false]);
});
