// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import type { Config } from '../../shared/document';
import { $ } from '../core/basics';
import { fakeBridge } from '../core/fake-bridge';
import { state } from '../core/state';
import { _sync } from '../core/sync-state';
import { openPhone } from '../people/phone';
import { onboardHide, onboardSkip, renderOnboardChecklist } from './checklist';
import { _onboardAutoDetect, forgetDetection } from './onboard';

beforeEach(() => forgetDetection());

const relayWith = (...ids: string[]) => {
  const devices = Object.fromEntries([...ids, 'self'].map((id) => [id, {}]));
  const asked = vi.fn(() => ({ ok: true as const, devices, roster: {}, self: 'self' }));
  const saved = vi.fn(() => true);
  fakeBridge({ 'relay:devices': asked, 'storage:set': saved });
  return { asked, saved };
};

test.each<[string, Config, string[], Config['onboard']]>([
  ['an admin with another computer', {}, ['0a1b'], { coparent: 'auto' }],
  ['an admin with a phone', {}, ['phone-1'], { phone: 'auto' }],
  ['an admin alone', {}, [], {}],
  [
    'a skipped step',
    { onboard: { coparent: 'skipped' } },
    ['0a1b', 'phone-1'],
    { phone: 'auto', coparent: 'skipped' },
  ],
  ['a co-parent whose family has a phone', { isCoParent: true }, ['phone-1'], { coparent: 'auto' }],
  [
    'a co-parent whose own phone has come',
    { isCoParent: true, _obPhoneFix: true, _obDeviceBaseline: ['phone-1'] },
    ['phone-1', 'phone-2'],
    { coparent: 'auto', phone: 'auto' },
  ],
  [
    'a co-parent ticked off by the admin’s phone',
    { isCoParent: true, onboard: { phone: 'auto' } },
    ['phone-1'],
    { phone: '', coparent: 'auto' },
  ],
])('%s', async (_, config, others, expected) => {
  state.config = structuredClone(config);
  const { saved } = relayWith(...others);
  await _onboardAutoDetect();
  expect(state.config.onboard).toEqual(expected);
  expect(saved).toHaveBeenCalledTimes(others.length ? 1 : 0);
});

test('the phone that a co-parent connects before he has seen Today counts as his', async () => {
  state.config = { isCoParent: true };
  _sync.relay.paired = true;
  const others = ['phone-hers'];
  fakeBridge({
    'relay:devices': () => ({
      ok: true,
      devices: Object.fromEntries(others.map((id) => [id, {}])),
      roster: {},
      self: 'self',
    }),
    'relay:pair-generate': () => {
      others.push('phone-his');
      return { ok: false, error: 'no picture' };
    },
    'storage:set': () => true,
  });
  await openPhone();
  forgetDetection();
  await _onboardAutoDetect();
  expect(state.config.onboard).toEqual({ coparent: 'auto', phone: 'auto' });
});

test('the relay is asked once in ten minutes, and no more once the steps are done', async () => {
  state.config = {};
  const { asked } = relayWith();
  const start = Date.now();
  for (const at of [0, 599_999, 600_000]) await _onboardAutoDetect(start + at);
  expect(asked).toHaveBeenCalledTimes(2);
  state.config.onboard = { phone: true, coparent: 'invited' };
  await _onboardAutoDetect(start + 2_000_000);
  expect(asked).toHaveBeenCalledTimes(2);
});

test('steps are skipped, and the finished list is put away for good', async () => {
  document.body.innerHTML = '<div id="onboardChecklist"></div>';
  relayWith();
  const said = () => $('onboardChecklist')?.textContent?.replace(/\s+/g, ' ').trim();
  state.config = { archiveMachine: true, onboard: { import: true } };
  renderOnboardChecklist();
  expect(said()).toMatch(/2 of 4 done.*Add your phone.*Show the code.*Connected to your family skip/);
  await onboardSkip('coparent');
  expect(said()).toMatch(/3 of 4 done.*Connected to your family \(skipped\)/);
  state.config.onboard = { ...state.config.onboard, phone: 'auto' };
  renderOnboardChecklist();
  expect(said()).toMatch(/You're all set\. Your family hub is up and running\. Done/);
  await onboardHide();
  expect([said(), state.config.onboard?.hidden]).toEqual(['', true]);
});
