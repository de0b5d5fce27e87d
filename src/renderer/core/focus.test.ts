// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { openDialog } from './forms/dialogs';
import { watchFocus } from './focus';
import { html, update } from './markup';

watchFocus();

const list = (rows: string): void =>
  update(
    document.querySelector('.view'),
    html`<h1>Moments</h1>
      ${Array.from(rows, (row) => html`<p data-key="${row}">${row}<button>Delete</button></p>`)}`,
  );
const press = (row: string): HTMLElement => {
  const button = document.querySelector<HTMLElement>(`[data-key="${row}"] button`)!;
  button.focus();
  return button;
};
const focused = async (): Promise<string | null | undefined> => {
  await new Promise((resolve) => setTimeout(resolve));
  const { activeElement } = document;
  return activeElement?.getAttribute('data-key') ?? activeElement?.tagName;
};

test('what stood next to a deleted row gets the focus, also through further redraws and out of a dialog', async () => {
  document.body.innerHTML = '<section class="view"></section><p id="toast"></p>';
  list('abcdef');
  press('b');
  list('acdef');
  expect(await focused()).toBe('c');
  list('acdef!');
  expect(await focused()).toBe('c');
  // Several go at once, the last among them.
  press('e');
  list('ac');
  expect(await focused()).toBe('c');

  press('a');
  const { card, close } = openDialog(html`<button>Yes</button>`);
  card.querySelector('button')!.focus();
  list('c');
  await focused();
  close();
  expect(await focused()).toBe('c');
  press('c');
  list('');
  expect(await focused()).toBe('H1');
});
