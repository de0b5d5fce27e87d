// What all lists are drawn with: on the left a card with what is open, its add row on top; on the right what is done.

import type { ListContainer } from '../../shared/document';
import { html, update, type Html, type Value } from '../core/markup';
import { keepingTyped } from '../core/forms/writing';
import { isShared } from '../sharing/scopes';
import { archiveWords, hidingWords, sharedRecordWords } from '../sharing/stays-here';

export function head(title: string, line: string): Html {
  return html`<header class="head">
    <div>
      <h1>${title}</h1>
      <p>${line}</p>
    </div>
    <div class="go"><button class="button" data-do="openPhone">📱 On your phone</button></div>
  </header>`;
}

/** On a computer that keeps the archive. */
export function archiveLine(deeds: string): Html | null {
  const words = archiveWords(deeds);
  return words ? html`<p class="small quiet archive-line" data-key="archive">${words}</p>` : null;
}

/** `id` tells it from the lists that show in the same place: what is typed into one must not stand in the next. */
export function listCard(id: string, open: Value, done: Value = null): Html {
  return html`<div class="list-pair" data-key="${id}">
    <section class="card" data-key="open">${open}</section>
    ${done && html`<section data-key="done">${done}</section>`}
  </div>`;
}

/**
 * What somebody wrote on a list while it was deleted elsewhere, or kept from them: it would show nowhere. Nobody can tell here which
 * of the two it was.
 */
export function leftOver<Item extends { done?: boolean }>(
  lists: readonly ListContainer[],
  items: readonly Item[],
  listOf: (item: Item) => string | undefined,
  row: (item: Item) => Html,
): Html | null {
  const left = items.filter((item) => !item.done && !lists.some(({ id }) => id === listOf(item)));
  if (!left.length) return null;
  return listCard(
    'left over',
    html`<h2>From a list that isn’t here</h2>
      <ul>
        ${left.map(row)}
      </ul>`,
  );
}

export interface Row {
  id: string;
  /** Its actions, each with the row's id. */
  tick?: string;
  remove: string;
  removeTitle: string;
  text: string;
  done?: boolean | undefined;
  className?: string;
  /** Between the tick box and the text. */
  sign?: Html;
  details?: Value;
}

export function listRow(row: Row): Html {
  const { id, text, done, details } = row;
  return html`<li class="list-row ${row.className} ${done && 'done'}" data-key="${id}">
    ${
      row.tick &&
      html`<input
        type="checkbox"
        id="tick-${id}"
        data-on-change="${row.tick}"
        data-id="${id}"
        ${done && 'checked'}
      />`
    }
    ${row.sign}
    <div class="words">
      <label ${row.tick && html`for="tick-${id}"`}>${text}</label>
      ${details}
    </div>
    <button
      class="sign"
      data-do="${row.remove}"
      data-id="${id}"
      title="${row.removeTitle}"
      aria-label="${row.removeTitle} ${text}"
    >
      ×
    </button>
  </li>`;
}

const SCOPE_TITLES = {
  shared: 'Shared with the family. Click to keep it on this computer only.',
  private: 'Private — only on this computer. Click to share with the family.',
};

/** Shares a list, or keeps it on this computer. */
export function scopeButton(action: string, list: ListContainer, titles = SCOPE_TITLES): Html {
  const isOpen = isShared(list);
  return html`<button
    class="button bare small"
    data-do="${action}"
    data-id="${list.id}"
    title="${hidingWords(isOpen ? sharedRecordWords(titles.shared, list) : titles.private, list)}"
  >
    ${isOpen ? sharedRecordWords('👪 Shared', list) : '🔒 Private (this computer only)'}
  </button>`;
}

/** A pill that shows a list, with the number of what is open on it. */
export function pillLabel(icon: string, name: string | undefined, open: number): Html {
  return html`${icon} <span>${name}</span>${open > 0 && html`<b>${open}</b>`}`;
}

/**
 * Draws lists again. The focus stays in its row, or goes to the row that took its place. After a deletion it goes to no
 * button there, as everywhere: a key held too long would delete row after row.
 */
export function drawLists(element: Element | null, content: Html): void {
  const control = document.activeElement;
  const row = control?.closest('.list-row');
  const part = row?.parentElement?.closest('section');
  const at = part ? rowsOf(part).indexOf(row!) : -1;
  const name = control?.className ?? '';
  keepingTyped(element, () => update(element, content));
  if (!row || !part || control?.isConnected || control instanceof HTMLButtonElement) return;
  const rows = rowsOf(part);
  const next = rows.find((each) => keyOf(each) === keyOf(row)) ?? rows[Math.min(at, rows.length - 1)];
  const controls = [...(next?.querySelectorAll<HTMLElement>('input, button') ?? [])];
  (controls.find((each) => each.className === name) ?? part.querySelector('input'))?.focus();
}

function rowsOf(part: Element): Element[] {
  return [...part.querySelectorAll('.list-row')];
}

function keyOf(row: Element): string | null {
  return row.getAttribute('data-key');
}
