// Markup as values. html`…` escapes everything that is put into it, so a name or a mail can never become markup;
// its own output nests as it stands. Put values into attributes in double quotes: html`<b title="${name}">`.

import { esc } from '../../shared/escape';

export class Html {
  constructor(readonly markup: string) {}
  toString(): string {
    return this.markup;
  }
}

/** null, undefined and false leave nothing behind, so `${done && html`…`}` and `${done && 'checked'}` read well. */
export type Value = Html | string | number | bigint | boolean | null | undefined | readonly Value[];

export function html(texts: TemplateStringsArray, ...values: Value[]): Html {
  let markup = texts[0] ?? '';
  values.forEach((value, i) => (markup += markupOf(value) + texts[i + 1]));
  return new Html(markup);
}

/** For markup that the app itself holds, such as its icons. Never for anything that a person or a peer wrote. */
export function ownMarkup(markup: string): Html {
  return new Html(markup);
}

/** A text of several lines, with its line breaks. */
export function lines(text: string | null | undefined): Html {
  return new Html(esc(text).replace(/\r\n?|\n/g, '<br>'));
}

/** Fills an element with fresh nodes. Typed text in it is gone; the focus finds its way back to the same control. */
export function render(element: Element | null, content: Html): void {
  if (!element) return;
  const control = focusedIn(element);
  element.innerHTML = content.markup;
  if (control) element.querySelector<HTMLElement>(control)?.focus({ preventScroll: true });
}

/**
 * Redraws an element that somebody may be using: only what differs is touched, so half-typed text, the focus, the
 * scroll position and a playing video survive a sync pass. What a person typed, ticked or chose stays until the markup
 * gives that field another value or your code clears it; where a tick or a choice does something at once
 * (`data-on-change`), it shows what came of it. Rows that come and go carry an `id` or a `data-key`. What code fills in or
 * changes by itself, such as a button that says "Sending…", carries `data-live` beside such a name and is left as it is.
 */
export function update(element: Element | null, content: Html): void {
  if (!element) return;
  const wanted = document.createElement('template');
  wanted.innerHTML = content.markup;
  updateChildren(element, wanted.content);
}

function markupOf(value: Value): string {
  if (value instanceof Html) return value.markup;
  if (Array.isArray(value)) return value.map(markupOf).join('');
  return value === false ? '' : esc(value);
}

/** How to find the focused control again among fresh nodes; null when the focus is elsewhere. */
function focusedIn(element: Element): string | null {
  const control = document.activeElement as HTMLElement | null;
  if (!control || control === element || !element.contains(control)) return null;
  if (control.id) return `#${CSS.escape(control.id)}`;
  const names = ['data-do', 'data-id', 'data-key', 'name'].filter((name) => control.hasAttribute(name));
  if (!names.length) return null;
  return names.map((name) => `[${name}="${CSS.escape(control.getAttribute(name) ?? '')}"]`).join('');
}

function updateChildren(element: Node, wanted: Node): void {
  const coming = new Set([...wanted.childNodes].map(keyOf));
  const held = new Map<string, ChildNode>();
  for (const child of element.childNodes) {
    const key = keyOf(child);
    if (key && !held.has(key)) held.set(key, child);
  }
  let next = element.firstChild;
  for (const child of Array.from(wanted.childNodes)) {
    // What won't come back goes first: then the nodes that stay needn't move, and a video in them plays on.
    while (next && keyOf(next) && !coming.has(keyOf(next))) next = removed(next);
    const key = keyOf(child);
    const match = key ? held.get(key) : next;
    if (match && sameKind(match, child)) {
      if (key) held.delete(key);
      if (match !== next) element.insertBefore(match, next);
      updateNode(match, child);
      next = match.nextSibling;
    } else {
      element.insertBefore(child, next);
    }
  }
  while (next) next = removed(next);
}

function keyOf(node: Node): string {
  return node instanceof Element ? node.id || (node.getAttribute('data-key') ?? '') : '';
}

function removed(node: ChildNode): ChildNode | null {
  const next = node.nextSibling;
  node.remove();
  return next;
}

function sameKind(held: Node, wanted: Node): boolean {
  return (
    held.nodeName === wanted.nodeName &&
    keyOf(held) === keyOf(wanted) &&
    (held as HTMLInputElement).type === (wanted as HTMLInputElement).type
  );
}

const AT_ONCE = ['input[type="checkbox"]', 'input[type="radio"]', 'select']
  .map((choice) => `${choice}[data-on-change]`)
  .join();

/** A person may have ticked or chosen there what the records refuse. */
function showAsMarked(element: Element): void {
  for (const choice of element.matches(AT_ONCE) ? [element] : element.querySelectorAll(AT_ONCE)) {
    if (choice instanceof HTMLInputElement) choice.checked = choice.hasAttribute('checked');
    else choose(namedChoice(choice));
  }
}

function choose(option: HTMLOptionElement | null | undefined): void {
  if (option) option.selected = true;
}

function updateNode(held: Node, wanted: Node): void {
  if (!(held instanceof Element) || !(wanted instanceof Element)) {
    if (held.nodeValue !== wanted.nodeValue) held.nodeValue = wanted.nodeValue;
    return;
  }
  if (keyOf(held)) {
    if (held.hasAttribute('data-live') && wanted.hasAttribute('data-live')) return;
    // Of hundreds of cards most are as they were, and the browser sees that faster.
    if (held.isEqualNode(wanted)) return showAsMarked(held);
  }
  const newValue = held.getAttribute('value') !== wanted.getAttribute('value');
  const newTick = held.hasAttribute('checked') !== wanted.hasAttribute('checked');
  const chosen = held instanceof HTMLSelectElement ? held.value : '';
  const newChoice = namedChoice(held)?.value !== namedChoice(wanted)?.value;
  for (const { name } of Array.from(held.attributes)) {
    // A person opened it, or the keyboard rests on it; the markup only says how it starts.
    const isTheirs =
      name === 'open' ? held.nodeName === 'DETAILS' : name === 'tabindex' && held === document.activeElement;
    if (!wanted.hasAttribute(name) && !isTheirs) held.removeAttribute(name);
  }
  for (const { name, value } of wanted.attributes) {
    if (held.getAttribute(name) !== value) held.setAttribute(name, value);
  }
  if (held instanceof HTMLTextAreaElement) {
    if (held.defaultValue !== wanted.textContent) held.value = held.defaultValue = wanted.textContent ?? '';
    return;
  }
  updateChildren(held, wanted);
  if (held instanceof HTMLInputElement) {
    if (held.type === 'checkbox' || held.type === 'radio') {
      if (newTick || held.matches(AT_ONCE)) held.checked = wanted.hasAttribute('checked');
    } else if (newValue && held.type !== 'file') held.value = wanted.getAttribute('value') ?? '';
  } else if (held instanceof HTMLSelectElement) {
    const isTheirs = !newChoice && !held.matches(AT_ONCE);
    choose((isTheirs && [...held.options].find(({ value }) => value === chosen)) || namedChoice(held));
  }
}

function namedChoice(list: Element): HTMLOptionElement | null {
  return list instanceof HTMLSelectElement ? list.querySelector('option[selected]') : null;
}
