// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { fakeBridge } from '../core/fake-bridge';
import { state } from '../core/state';
import { editEvent, saveEventEdit } from './captions';

test('a caption takes the place of the other parent’s only where it was really written', async () => {
  fakeBridge({ 'storage:set': () => true });
  document.body.innerHTML = '<i id="toast"></i>';
  const moment = { id: 'm', text: 'First\r\nsteps' };
  Object.assign(state, { config: {}, view: 'settings', listOps: [], events: [moment] });
  const field = (): HTMLTextAreaElement | null => document.querySelector('textarea');

  editEvent('m');
  moment.text = 'From the other parent';
  await saveEventEdit();
  expect([field(), moment.text, state.listOps]).toEqual([null, 'From the other parent', []]);

  editEvent('m');
  field()!.value = 'From the other parent. And from me.';
  moment.text = 'From the other parent. He ran!';
  await saveEventEdit();
  expect(moment.text).toBe('From the other parent. He ran! And from me.');
  state.listOps = [];

  editEvent('m');
  field()!.value = ' Her first steps ';
  state.events = [];
  await saveEventEdit();
  expect([field()?.value, document.getElementById('toast')?.textContent]).toEqual([
    ' Her first steps ',
    'This moment was deleted while you were writing about it',
  ]);
  state.events = [moment];
  await saveEventEdit();
  expect([field(), moment.text, state.listOps]).toEqual([
    null,
    'Her first steps',
    [expect.objectContaining({ kind: 'event-cap', text: 'Her first steps' })],
  ]);
});
