// @vitest-environment happy-dom
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { RelayStatus } from '../../shared/bridge/relay-account';
import { $, showScreen } from '../core/basics';
import { fakeBridge } from '../core/fake-bridge';
import { listenForDialogs } from '../core/forms/dialogs';
import { state } from '../core/state';
import { _sync } from '../core/sync-state';
import { _setLockUi, dismissDisconnected, maybeShowDisconnected } from './lost-access';

const why = { ok: true, reason: 'unknown', seat: '', valid: true, account: 'a1' } as const;
const none = { 'relay:left-families': () => [] };
const shown = () => [
  document.querySelector('.active')?.id,
  !$('lockBanner')?.hidden,
  $('syncPill')?.className,
];

listenForDialogs();

beforeEach(() => {
  state.config = {};
  document.body.innerHTML = `<i class="screen active" id="s-main"></i><i class="screen" id="s-disconnected"></i>
    <i class="screen" id="s-join-family"></i>
    <i id="lockBanner" hidden></i><button id="syncPill" class="pill on" data-do="openSync">synced</button>`;
  _setLockUi(false);
});

test('the whole screen comes up once for each loss; pill and banner stay until access is back', () => {
  fakeBridge({ ...none, 'relay:auth-why': () => why });
  _setLockUi(true);
  expect([shown(), $('syncPill')?.textContent, $('syncPill')?.dataset['do']]).toEqual([
    ['s-disconnected', true, 'pill lost'],
    'lost access — reconnect',
    'showReconnect',
  ]);
  dismissDisconnected();
  _setLockUi(true);
  expect(shown()).toEqual(['s-main', true, 'pill lost']);
  _setLockUi(false);
  expect([shown(), $('syncPill')?.dataset['do']]).toEqual([['s-main', false, 'pill'], 'openSync']);
  _setLockUi(true);
  expect(shown()).toEqual(['s-disconnected', true, 'pill lost']);
  _setLockUi(false);
  expect(shown()).toEqual(['s-main', false, 'pill']);
});

test.each([
  ['has gone on elsewhere', 's-disconnected', (line: HTMLElement) => line.blur()],
  ['has left half a line', 's-disconnected', () => vi.setSystemTime(Date.now() + 60_000)],
  ['has access again', 's-main', (line: HTMLElement) => [_setLockUi(false), line.blur()]],
])('the screen waits while a parent writes; who then %s sees %s', async (_, screen, end) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  fakeBridge({ ...none, 'relay:auth-why': () => why });
  const line = document.body.appendChild(document.createElement('textarea'));
  line.focus();
  _setLockUi(true);
  await vi.advanceTimersByTimeAsync(100_000);
  expect(shown()).toEqual(['s-main', true, 'pill lost']);
  end(line);
  await vi.advanceTimersByTimeAsync(1000);
  expect(shown()[0]).toBe(screen);
});

test('the screen doesn’t cover the invite that somebody is entering', () => {
  fakeBridge({ ...none, 'relay:auth-why': () => why });
  showScreen('s-join-family');
  _setLockUi(true);
  expect(shown()).toEqual(['s-join-family', true, 'pill lost']);
});

test.each([
  [{ reason: 'replaced', account: 'unknown', valid: false }, 'This computer needs the latest invite'],
  [{ reason: 'revoked' }, "This computer's access to the family account was removed"],
  [{ reason: 'revoked', valid: false }, "This computer needs your family's new access code"],
  [{ account: 'unknown', valid: false }, "This family's account no longer exists"],
  [{ account: 'unknown' }, 'This computer is no longer connected to the family account'],
])('the relay’s verdict %j reads "%s"', async (verdict, title) => {
  fakeBridge({ ...none, 'relay:auth-why': () => ({ ...why, ...verdict }) });
  _setLockUi(true);
  await new Promise((resolve) => setTimeout(resolve));
  expect($('discTitle')?.textContent).toBe(title);
});

test('only the host says that access is lost', async () => {
  let answer: () => Partial<RelayStatus> = () => ({ authLost: null });
  fakeBridge({ ...none, 'relay:status': () => answer() as RelayStatus, 'relay:auth-why': () => why });
  await maybeShowDisconnected();
  answer = () => {
    throw new Error('busy');
  };
  await maybeShowDisconnected();
  expect(shown()).toEqual(['s-main', false, 'pill on']);
  answer = () => ({ authLost: '2026-06-01T00:00:00.000Z' });
  await maybeShowDisconnected();
  expect([shown()[0], !!_sync.relay.authLost]).toEqual(['s-disconnected', true]);
});
