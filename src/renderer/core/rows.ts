// Hundreds of cards or rows, drawn so that only what changed is touched: a video plays on and the reader keeps the place,
// however many there are.

import { ownMarkup, update, type Html } from './markup';

type Draw<Row> = (row: Row) => Html;

/** The markup that each element was drawn from. */
const drawn = new WeakMap<Element, string>();

/** Makes `list` show exactly these in this order. Each is one element, with its row's id as `data-key`. */
export function drawRows<Row extends { id: string }>(
  list: Element,
  rows: readonly Row[],
  draw: Draw<Row>,
): void {
  const held = new Map([...list.children].map((element) => [element.getAttribute('data-key'), element]));
  const wanted = new Set(rows.map(({ id }) => id));
  for (const [id, element] of held) if (!wanted.has(id ?? '')) element.remove();
  if (!list.firstElementChild) return appendRows(list, rows, draw);
  let next = list.firstElementChild as Element | null;
  for (const row of rows) {
    const { markup } = draw(row);
    const element = held.get(row.id);
    if (!element) {
      const fresh = parsed(markup).firstElementChild!;
      drawn.set(fresh, markup);
      list.insertBefore(fresh, next);
      continue;
    }
    if (drawn.get(element) !== markup) {
      update(element, ownMarkup(parsed(markup).firstElementChild!.innerHTML));
      drawn.set(element, markup);
    }
    if (element === next) next = next.nextElementSibling;
    else list.insertBefore(element, next);
  }
}

export function appendRows<Row>(list: Element, rows: readonly Row[], draw: Draw<Row>): void {
  const markups = rows.map((row) => draw(row).markup);
  const fragment = parsed(markups.join(''));
  [...fragment.children].forEach((element, i) => drawn.set(element, markups[i]!));
  list.append(fragment);
}

function parsed(markup: string): DocumentFragment {
  const template = document.createElement('template');
  template.innerHTML = markup;
  return template.content;
}
