// What controls do. Markup carries no script: a control names its action and its data,
//
//   <button data-do="deleteMoment" data-id="…">          runs on a click, and on Enter or Space
//   <input data-on-input="searchMoments">                any other event: data-on-<event>, see `events` below
//   <input data-on-enter="addTodo">                      Enter in a field
//
// and the feature registers it: actions({ deleteMoment(element, event) { … element.dataset.id … } }).
// Only the innermost named element acts.
// A form's submit never leaves the page. An element with `data-awaits="name"` stays `hidden` until that action exists.

import { keepDoubleClicks } from './double-click';

export type Action = { run(element: HTMLElement, event: Event): unknown }['run'];

const registered = new Map<string, Action>();

/** Events that travel up the page, and those that don't and are caught on the way down. */
const events = {
  rising: ['input', 'change', 'submit', 'keydown', 'focusout', 'dragover', 'dragleave', 'drop'],
  own: ['load', 'error'],
};

export function actions(named: { [name: string]: Action }): void {
  for (const [name, action] of Object.entries(named)) {
    if (registered.has(name)) throw new Error(`Two features register the action "${name}"`);
    registered.set(name, action);
    for (const waiting of document.querySelectorAll<HTMLElement>(`[data-awaits="${name}"]`))
      waiting.hidden = false;
  }
}

/** The action of a control that names its record in `data-id`. */
export function withId(run: (id: string) => unknown): Action {
  return ({ dataset }) => run(dataset['id'] ?? '');
}

export function hasAction(name: string): boolean {
  return registered.has(name);
}

/** Begins to listen; called once, when the page starts. */
export function listenForActions(page: Document = document): void {
  keepDoubleClicks(page);
  page.addEventListener('pointerdown', (event) => (pressed = event.target), true);
  page.addEventListener('click', (event) => {
    const element = closest(event, '[data-do]');
    if (!element) return;
    if (element instanceof HTMLAnchorElement) event.preventDefault();
    if (!isDisabled(element)) perform(element.dataset['do'], element, event);
  });
  page.addEventListener('keydown', (event) => {
    if (event.isComposing) return;
    if (event.key === 'Enter') {
      const field = closest(event, '[data-on-enter]');
      if (field) {
        // The focus may be on another control before the key is through, and would press it.
        event.preventDefault();
        perform(field.dataset['onEnter'], field, event);
      }
    }
    if (event.key === 'Enter' || event.key === ' ') pressLikeButton(event);
  });
  for (const type of events.rising) {
    page.addEventListener(type, (event) => {
      if (type === 'submit') event.preventDefault();
      const element = closest(event, `[data-on-${type}]`);
      if (element) perform(element.getAttribute(`data-on-${type}`), element, event);
    });
  }
  for (const type of events.own) {
    const listen = (event: Event): void => {
      const element = event.target;
      if (element instanceof HTMLElement && element.hasAttribute(`data-on-${type}`))
        perform(element.getAttribute(`data-on-${type}`), element, event);
    };
    page.addEventListener(type, listen, true);
  }
}

/**
 * Whether a click was meant for the backdrop itself. Marking text in a dialog and letting go outside of it ends in a
 * click on the backdrop too, and must not close what somebody is writing.
 */
export function onBareVeil(event: Event, veil: Element): boolean {
  return event.target === veil && (!event.isTrusted || pressed === veil);
}

/** Where the pointer last went down. */
let pressed: EventTarget | null = null;

function closest(event: Event, selector: string): HTMLElement | null {
  // The page itself can be a target and has no `closest`.
  return (event.target as Partial<Element> | null)?.closest?.<HTMLElement>(selector) ?? null;
}

function isDisabled(element: HTMLElement): boolean {
  return element.matches(':disabled') || element.getAttribute('aria-disabled') === 'true';
}

/** Cards and tiles with `role="button"` answer the keys that a real button answers. */
function pressLikeButton(event: KeyboardEvent): void {
  const element = event.target;
  if (!(element instanceof HTMLElement) || !element.matches('[data-do][role]')) return;
  if (element.matches('button, a[href], input, select, textarea, summary')) return;
  event.preventDefault();
  element.click();
}

function perform(name: string | null | undefined, element: HTMLElement, event: Event): void {
  const action = registered.get(name ?? '');
  if (!action) throw new Error(`Nothing answers the action "${name}"`);
  // A promise that fails reaches the error log as every other unhandled failure of the page.
  void action(element, event);
}
