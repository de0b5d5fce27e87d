// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { $ } from '../core/basics';
import { fakeBridge, type Answers } from '../core/fake-bridge';
import { provide } from '../core/hooks';
import { state } from '../core/state';
import { _sync } from '../core/sync-state';
import { _bgWork, noteReceived, updateBgWorkBanner } from './background-work';
import { closeLost, tellOfLost } from './phones-lost';
import { watchRelayNotice } from './relay-notice';

let [isAll, photos] = [true, 0];
provide({ isEverythingHere: () => isAll, stillToCome: () => photos });

beforeEach(() => {
  vi.useFakeTimers();
  document.body.innerHTML = '<p id="relayNotice" hidden></p><p id="bgWorkBanner" hidden></p>';
});
afterEach(() => vi.useRealTimers());

const said = (id: string) => ($(id)?.hidden ? null : $(id)?.textContent);

test('work in the background is told while it lasts, and once more when all has arrived', () => {
  const tell = (change: Partial<typeof _bgWork>) => {
    Object.assign(_bgWork, change);
    updateBgWorkBanner();
    return said('bgWorkBanner');
  };
  expect(tell({})).toBeNull();
  expect(tell({ seeding: true })).toMatch(/^📤 Sending your full family copy — photos included/);
  expect(tell({ sendTo: 'Ben' })).toMatch(/^📤 Sending your full family copy to Ben — photos/);
  expect(tell({ seeding: false, pulling: 1, received: 1 })).toMatch(
    /^⏳ Catching up — your family's copy is arriving \(1 item so far\)\. Photos come home/,
  );
  expect(tell({ pulling: 0, received: 3, drainRemaining: 2400 })).toContain(
    '(3 items so far) · 2,400 still to come.',
  );
  const all = '✓ Up to date — everything your family has sent is now on this computer';
  expect(tell({ received: 12_480, drainRemaining: 0 })).toBe(`${all} (12,480 items received).`);
  vi.advanceTimersByTime(6000);
  expect(tell({ pulling: 2, received: 2 })).toContain('(2 items so far)');
  _sync.isMissing = true;
  expect(tell({})).toBeNull();
  _sync.isMissing = false;
  vi.advanceTimersByTime(6000);
  expect(tell({ pulling: 0, received: 0 })).toBe(`${all}.`);
  vi.advanceTimersByTime(11_999);
  expect(tell({})).toBe(`${all}.`);
  vi.advanceTimersByTime(1);
  expect(said('bgWorkBanner')).toBeNull();
});

test('a moment counts once, whether it comes with the phones’ copy, by the mailbox or with its photo', () => {
  Object.assign(_bgWork, { pulling: 1, received: 0 });
  for (const ids of [['a', 'b'], ['a', 'c'], ['b']]) noteReceived(ids);
  updateBgWorkBanner();
  expect(said('bgWorkBanner')).toContain('(3 items so far)');
  Object.assign(_bgWork, { pulling: 0, wasActive: false });
});

test('only a whole copy of the family takes room of its own and moves the view below', () => {
  const takesRoom = (change: Partial<typeof _bgWork>) => {
    Object.assign(_bgWork, { seeding: false, pulling: 0, received: 0, drainRemaining: 0 }, change);
    updateBgWorkBanner();
    return !$('bgWorkBanner')!.classList.contains('slim');
  };
  expect(takesRoom({ pulling: 1, received: 1, drainRemaining: 1 })).toBe(false);
  expect(takesRoom({ pulling: 1, received: 1, drainRemaining: 80 })).toBe(true);
  expect(takesRoom({ seeding: true })).toBe(true);
});

test('all has arrived once the photos are here too, and what can’t be had is no reason to say so', () => {
  [isAll, photos] = [false, 2];
  const tell = (change: Partial<typeof _bgWork>) => {
    Object.assign(_bgWork, { seeding: false, received: 0, drainRemaining: 0, wasActive: false }, change);
    updateBgWorkBanner();
    return said('bgWorkBanner');
  };
  expect(tell({ pulling: 0 })).toBeNull();
  expect(tell({ pulling: 0, wasActive: true })).toContain('arriving · 2 still to come');
  photos = 0;
  expect([tell({ wasActive: true }), _bgWork.wasActive]).toEqual([null, true]);
  isAll = _sync.mayLack = true;
  expect(tell({ wasActive: true })).toBe('✓ All that was waiting for this computer has arrived.');
  _sync.mayLack = false;
  expect(tell({ wasActive: true })).toContain('✓ Up to date');
});

test('the relay’s notice is read after a while, again and again, and stays while the relay is silent', async () => {
  const notice = { text: '<b>Moving</b> on Sunday', level: 'warn' };
  let answer: ReturnType<NonNullable<Answers['relay:config']>> = { ok: true, notice, tooOld: false };
  fakeBridge({ 'relay:config': () => answer });
  watchRelayNotice();
  await vi.advanceTimersByTimeAsync(7999);
  expect(said('relayNotice')).toBeNull();
  await vi.advanceTimersByTimeAsync(1);
  expect([said('relayNotice'), $('relayNotice')?.className]).toEqual([notice.text, 'alert']);
  answer = { ok: false, error: 'offline' };
  await vi.advanceTimersByTimeAsync(900_000);
  expect(said('relayNotice')).toBe(notice.text);
  answer = { ok: true, notice, tooOld: true };
  window.dispatchEvent(new Event('focus'));
  await vi.advanceTimersByTimeAsync(0);
  expect(said('relayNotice')).toMatch(/^This version of Kinhaven needs updating/);
  answer = { ok: true, notice: null, tooOld: false };
  await vi.advanceTimersByTimeAsync(900_000);
  expect([said('relayNotice'), $('relayNotice')?.className]).toEqual([null, '']);
});

test('a month without any computer is told until a parent closes it, and so is the next one', () => {
  fakeBridge({ 'storage:set': () => true });
  document.body.innerHTML =
    '<div class="banners"><p id="nudge" hidden></p><p id="lostNotice" hidden></p></div>';
  state.config = {};
  const tell = (lostUntil: number) => {
    _sync.lostUntil = lostUntil;
    tellOfLost();
    return said('lostNotice') !== null;
  };
  expect([0, 5, 5].map(tell)).toEqual([false, true, true]);
  closeLost();
  expect([said('lostNotice'), ...[5, 0, 5, 9].map(tell)]).toEqual([null, false, false, false, true]);
  expect(said('lostNotice')).toContain('nothing from your phone arrived here');
  // A phone leads the family now.
  expect(tell(0)).toBe(false);
  _sync.isLostSinceBackup = true;
  expect([tell(7), said('lostNotice')]).toEqual([true, expect.stringContaining('came out of a backup')]);
  delete _sync.isLostSinceBackup;
});
