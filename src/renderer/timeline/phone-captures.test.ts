// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { fakeBridge } from '../core/fake-bridge';
import { state } from '../core/state';
import { NOT_SAVED } from '../sharing/change';
import { hearPhones, wireMobileCapture } from './phone-captures';

test('a capture from the phone goes to the first child when it names none, and is called arrived once it is kept', async () => {
  document.body.innerHTML = '<i id="toast"></i>';
  let isFull = false;
  const bridge = fakeBridge({ 'storage:set': () => !isFull });
  Object.assign(state, { config: {}, view: 'settings', events: [] });
  state.family = ['Ava', 'Theo'].map((name) => ({ id: name, name }));
  hearPhones();
  bridge.emit('mobile:capture', { kidId: 'Theo', type: 'first', text: '', photo: null });
  expect(state.events).toEqual([]);
  for (const _entered of [1, 2]) wireMobileCapture();

  const arrive = async (capture: object): Promise<string | null | undefined> => {
    bridge.emit('mobile:capture', { text: '', photo: '/a/b.jpg', ...capture });
    await new Promise((resolve) => setTimeout(resolve));
    return document.getElementById('toast')?.textContent;
  };
  const said = [
    await arrive({ kidId: null, type: 'drawing' }),
    await arrive({ kidId: 'Theo' }),
    await arrive({ kidId: 'gone' }),
  ];
  isFull = true;
  said.push(await arrive({ kidId: 'Ava', type: 'quote', photo: null }));
  expect([said, state.events.map(({ kidId, type, photo }) => [kidId, type, photo])]).toEqual([
    [
      "📱 Ava's drawing arrived from your phone ✓",
      "📱 Theo's moment arrived from your phone ✓",
      '📱 New moment arrived from your phone ✓',
      NOT_SAVED,
    ],
    [
      ['Theo', 'first', null],
      ['Ava', 'drawing', '/a/b.jpg'],
      ['Theo', 'moment', '/a/b.jpg'],
      ['gone', 'moment', '/a/b.jpg'],
      ['Ava', 'quote', null],
    ],
  ]);
});
