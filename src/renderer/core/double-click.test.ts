// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { actions, listenForActions } from './actions';
import { openDialog } from './dialogs';
import { html, update } from './markup';

test('a double click takes one row, answers no question, and turns two pages', () => {
  const done: string[] = [];
  let rows = ['soup', 'bread', 'fish'];
  let page = 0;
  listenForActions();
  const draw = (): void =>
    update(
      document.body,
      html`<button id="next" data-do="turn" title="Page ${page + 1}">›</button>
        ${rows.map((id) => html`<button class="row" data-do="remove" data-id="${id}">×</button>`)}
        <button id="clear" data-do="clear">Delete all</button>`,
    );
  actions({
    remove({ dataset }) {
      rows = rows.filter((id) => id !== dataset['id']);
      draw();
    },
    turn() {
      page++;
      draw();
    },
    clear: () => void openDialog(html`<button data-do="sure">Delete</button>`),
    sure: () => void done.push('sure'),
  });
  draw();

  doubleClick('.row');
  expect(rows).toEqual(['bread', 'fish']);
  doubleClick('#next');
  expect(page).toBe(2);
  doubleClick('#clear', '[data-do=sure]');
  expect(done).toEqual([]);
  click('[data-do=sure]', 1);
  expect(done).toEqual(['sure']);
});

/** On what lies there first, and on what lies there then. */
function doubleClick(first: string, second = first): void {
  click(first, 1);
  click(second, 2);
}

function click(selector: string, detail: number): void {
  const control = document.querySelector(selector)!;
  for (const type of ['mousedown', 'click'])
    control.dispatchEvent(new MouseEvent(type, { detail, bubbles: true, cancelable: true }));
}
