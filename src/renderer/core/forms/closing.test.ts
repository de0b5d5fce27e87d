// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { answerQuestions } from '../fake-answers';
import { fakeBridge } from '../fake-bridge';
import { askAtClose, pageMayClose, watchClosing } from './closing';
import { keepDialog, showDialog } from './dialogs';
import { html } from '../markup';
import { ensureLists, saveLists, state } from '../state';

test('long work isn’t cut off unasked', async () => {
  let isRunning = true;
  const answer = vi.fn<(question: string) => boolean | null>(() => false);
  answerQuestions(answer);
  askAtClose(() => isRunning && 'Photos are still coming in.');
  expect([await pageMayClose(), answer.mock.calls]).toEqual([false, [['Photos are still coming in.']]]);
  isRunning = false;
  expect(await pageMayClose()).toBe(true);
});

test('the page goes only when a parent agrees to lose what they are writing, or what a full disk refused', async () => {
  let hasRoom = false;
  fakeBridge({ 'storage:set': () => hasRoom });
  const answer = vi.fn<(question: string) => boolean | null>(() => null);
  answerQuestions(answer);
  watchClosing();
  const isHeld = () => !dispatchEvent(new Event('beforeunload', { cancelable: true }));
  document.body.innerHTML = '<section class="view"><textarea>Nan’s jam</textarea></section>';
  expect([isHeld(), await pageMayClose(), answer.mock.calls]).toEqual([false, true, []]);

  document.querySelector('textarea')!.value = 'Nan’s quince jam';
  expect([isHeld(), await pageMayClose()]).toEqual([true, false]);
  answer.mockReturnValue(true);
  expect(await pageMayClose()).toBe(true);
  expect(answer).toHaveBeenLastCalledWith(expect.stringContaining('Close without saving?'));
  document.querySelector('textarea')!.value = 'Nan’s jam';

  // Nobody sees any more what was typed into a dialog that is kept.
  const { card, close } = keepDialog('mail', html`<input />`, { read: () => '' });
  showDialog('mail');
  card.querySelector('input')!.value = '9 am';
  expect(isHeld()).toBe(true);
  close();
  expect(isHeld()).toBe(false);

  ensureLists();
  state.lists.notes.items = [{ id: 'n', text: 'Only in memory' }];
  await saveLists();
  answer.mockReset().mockReturnValue(false);
  expect([isHeld(), await pageMayClose()]).toEqual([true, false]);
  expect(answer).toHaveBeenLastCalledWith(expect.stringContaining('disk takes nothing'));
  hasRoom = true;
  expect([await pageMayClose(), isHeld(), answer.mock.calls.length]).toEqual([true, false, 1]);
});
