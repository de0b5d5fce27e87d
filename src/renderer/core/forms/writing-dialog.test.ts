// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { listenForActions } from '../actions';
import { listenForDialogs } from './dialogs';
import { html } from '../markup';
import { openWriting } from './writing-dialog';

test('work is dropped only when a parent says so, also in a dialog that lies above all others', () => {
  listenForActions();
  listenForDialogs();
  let written = 'First steps';
  const shown = () => [...document.querySelectorAll<HTMLElement>('.show')];
  const press = (label: string) =>
    [...document.querySelectorAll('button')].find(({ textContent }) => textContent === label)!.click();
  const leave = () => document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }));
  // `read` looks at `written` anew on each call, so assigning it meanwhile counts as an edit.
  const open = () => openWriting(html`<h2>Caption</h2>`, { level: 450, read: () => written });

  open();
  leave();
  expect(shown()).toEqual([]);

  open();
  written = 'Her first steps';
  leave();
  // The question takes the level of the dialog below, max(210, 450) = 450, and wins the tie by
  // coming later in the page.
  expect(Number(shown()[1]?.style.zIndex)).toBeGreaterThanOrEqual(450);
  press('Cancel');
  expect(shown().length).toBe(1);
  leave();
  // Closing the question runs the dialog's own close within the same click, so nothing has to be
  // awaited.
  press('Don’t save');
  expect(shown()).toEqual([]);
});
