// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { actions, listenForActions } from './actions';
import { openDialog } from './forms/dialogs';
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

  // Who takes one line after the other is quick, too.
  for (const [apart, left] of [
    [333, []],
    [200, ['fish', 'eggs']],
  ] as const) {
    rows = ['soup', 'bread', 'fish', 'eggs'];
    draw();
    for (const press of [1, 2, 3, 4]) click('.row', press, 10_000 + press * apart);
    expect(rows).toEqual(left);
  }
});

/** On what lies there first, and on what lies there then. */
function doubleClick(first: string, second = first): void {
  click(first, 1);
  click(second, 2);
}

function click(selector: string, detail: number, at = 1000): void {
  const control = document.querySelector(selector)!;
  for (const type of ['mousedown', 'click']) {
    const event = new MouseEvent(type, { detail, bubbles: true, cancelable: true });
    Object.defineProperty(event, 'timeStamp', { value: at });
    control.dispatchEvent(event);
  }
}
