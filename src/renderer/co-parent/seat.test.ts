// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import type { Config } from '../../shared/document';
import { fakeBridge } from '../core/fake-bridge';
import { state } from '../core/state';
import { _sync } from '../core/sync-state';
import { view } from '../core/views';
import { _renderPmCoParent } from './people-block';
import { _refreshCpSeat, hasCoParent, isInviteWaiting } from './seat';

const drawn = vi.fn<() => void>();
view('settings', drawn);

beforeEach(() => {
  document.body.innerHTML = '<div id="pmCoParent"></div>';
  state.people = [{ id: 'p1', name: 'Ben', relationship: 'partner' }];
  _sync.relay = { paired: true, url: '', account: '' };
});

// Before the relay was ever asked, which the test below does.
test.each<[string, Config, string]>([
  ['the invitation', { onboard: { coparent: 'invited' } }, '🔗 Invite a co-parent'],
  ['who has the place', { onboard: { coparent: 'auto' } }, 'You already have a co-parent connected — Ben'],
  ['the phone, on an archive', { archiveMachine: true, onboard: { coparent: 'auto' } }, 'from your phone'],
  ['nothing to a co-parent', { isCoParent: true }, ''],
])('among all contacts stands %s', (_what, config, words) => {
  fakeBridge({ 'relay:coparent-status': () => ({ ok: false, error: 'offline' }) });
  state.config = config;
  _sync.relay.archiveOnly = config.archiveMachine === true;
  _renderPmCoParent();
  const block = document.getElementById('pmCoParent')!;
  expect(block.textContent.replace(/\s+/g, ' ')).toContain(words);
  expect([block.hidden, !!block.querySelector('button')]).toEqual([!words, words.startsWith('🔗')]);
});

test('the relay is believed over what was noted here, and only news draws the settings', async () => {
  const answers = [{ ok: false }, {}, {}, { hasSecret: true }, { joined: true }, null];
  const { calls } = fakeBridge({
    'storage:set': () => true,
    'relay:coparent-status': () => {
      const answer = answers.shift();
      if (!answer) throw new Error('offline');
      return Object.assign({ ok: true as const, joined: false, hasSecret: false, joinedAt: null }, answer);
    },
  });
  state.config = { onboard: { coparent: 'auto' } };
  state.view = 'settings';
  const seen: unknown[] = [];
  while (answers.length) {
    await _refreshCpSeat();
    seen.push([hasCoParent(), isInviteWaiting(), drawn.mock.calls.length]);
  }
  expect(seen).toEqual([
    [true, false, 0],
    [false, false, 1],
    [false, false, 1],
    [false, true, 2],
    [true, false, 3],
    [true, false, 3],
  ]);
  state.config = { isCoParent: true };
  await _refreshCpSeat();
  state.config = {};
  _sync.relay.archiveOnly = true;
  await _refreshCpSeat();
  expect(calls.filter(({ channel }) => channel === 'relay:coparent-status')).toHaveLength(6);
});

test('who has joined is known without a connection too, and is never invited again', async () => {
  fakeBridge({
    'relay:coparent-status': () => ({ ok: true, joined: true, hasSecret: true, joinedAt: null }),
    'storage:set': () => true,
  });
  state.config = { onboard: { coparent: 'invited' } };
  _renderPmCoParent();
  await vi.waitFor(() => expect(state.config.onboard).toEqual({ coparent: 'auto' }));
  expect(document.querySelector('#pmCoParent')?.textContent).toContain('You already have a co-parent');
});
