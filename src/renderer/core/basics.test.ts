// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { $, _diagCapture, agoText, captureErrors, kidById, toast } from './basics';
import { fakeBridge } from './fake-bridge';
import { state } from './state';
import { _sync } from './sync-state';

beforeEach(() => {
  vi.useFakeTimers({ now: new Date(2026, 5, 1, 12) });
  document.body.innerHTML = '<div id="toast"></div>';
});
afterEach(() => {
  vi.useRealTimers();
});

test('a toast takes its promise back while this computer is cut off from the family', () => {
  const shown = (): string | false =>
    $('toast')?.classList.contains('show') === true && $('toast')!.textContent;
  toast('Saved ✓', { sync: true });
  vi.advanceTimersByTime(2599);
  expect(shown()).toBe('Saved ✓');
  vi.advanceTimersByTime(1);
  expect(shown()).toBe(false);
  _sync.relay.authLost = '2026-06-01T00:00:00Z';
  toast('Saved ✓');
  vi.advanceTimersByTime(2000);
  toast('Saved ✓', { sync: true });
  vi.advanceTimersByTime(4199);
  expect(shown()).toBe('Saved ✓ — on this computer only until it reconnects');
  vi.advanceTimersByTime(1);
  expect(shown()).toBe(false);
});

test('a long toast stays twice as long', () => {
  toast('Private from now on. Hannah keeps what was shared before.');
  vi.advanceTimersByTime(5000);
  expect($('toast')!.classList.contains('show')).toBe(true);
});

test('a parent is found like a child, by the name that the family uses', () => {
  state.family = [{ id: 'k1', name: 'Ava' }];
  state.people = [{ id: 'p1', name: 'Sam', relationship: 'partner' }];
  state.config = { admin: { name: 'Jo' } };
  expect([kidById('k1'), kidById('adult:coparent'), kidById('adult:admin'), kidById('k2')]).toEqual([
    { id: 'k1', name: 'Ava' },
    { id: 'adult:coparent', name: 'Sam', adult: true },
    { id: 'adult:admin', name: 'Jo', adult: true },
    undefined,
  ]);
});

test.each([
  [-5, 'just now'],
  [59, 'just now'],
  [59 * 60 + 59, '59 min ago'],
  [3600, '1h 0m ago'],
  [48 * 3600 - 60, '47h 59m ago'],
  [48 * 3600, '2 days ago'],
])('%i seconds ago is "%s"', (seconds, words) => expect(agoText(Date.now() - seconds * 1000)).toBe(words));

test('stray failures reach the error log, cut to size and at most one every five seconds', () => {
  const bridge = fakeBridge({ 'diag:log-error': () => ({ ok: true }) });
  vi.advanceTimersByTime(60_000);
  captureErrors();
  const fail = (message: string): unknown =>
    window.dispatchEvent(new ErrorEvent('error', { message, filename: 'index.js', lineno: 7 }));
  fail('first');
  vi.advanceTimersByTime(4000);
  fail('second');
  vi.advanceTimersByTime(2000);
  _diagCapture('renderer-promise', 'x'.repeat(3000));
  expect(bridge.calls.map(({ args }) => args[0])).toEqual([
    { source: 'renderer', message: 'first @ index.js:7' },
    { source: 'renderer-promise', message: 'x'.repeat(2000) },
  ]);
});
