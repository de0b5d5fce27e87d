// What a parent has written and nobody has saved yet. Dialogs ask here before they close, and the page before it goes. A form
// needn't do anything for it: whatever was typed into its fields counts.

/** What somebody types into; the rest is chosen again in a moment. */
const TYPED = [
  'textarea',
  ...['text', 'email', 'tel', 'url', 'password', 'number', 'date', 'time', 'datetime-local'].map(
    (kind) => `input[type="${kind}"]`,
  ),
  'input:not([type])',
].join();

/** After that nobody is looking for the next word: the line of a list keeps the focus for days. */
const PAUSE = 120_000;
let lastTypedAt = 0;

/** Whether somebody is writing right now, in a dialog or a view. */
export function isTyping(page: Document = document): boolean {
  const isIn = page.activeElement?.matches(`${TYPED}, input[type="search"], [contenteditable]`);
  return !!isIn && Date.now() - lastTypedAt < PAUSE;
}

/** Called once, when the page starts. */
export function watchTyping(page: Document): void {
  for (const sign of ['focusin', 'keydown', 'input'])
    page.addEventListener(sign, () => (lastTypedAt = Date.now()), { capture: true });
}

type Field = HTMLInputElement | HTMLTextAreaElement;

interface Writing {
  place: HTMLElement;
  isTouched: () => boolean;
}

const open = new Set<Writing>();

/**
 * Answers whether anything was written in a dialog since it opened. `read` adds what its fields don't say, such as photos and
 * the choices for a record that is changed; in a new one a choice alone is made again in a moment.
 */
export function watchWriting(place: HTMLElement, read?: () => unknown): () => boolean {
  const words = (): string => JSON.stringify([typedIn(place), read?.()]);
  const untouched = words();
  const isTouched = (): boolean => words() !== untouched;
  forgetClosed();
  open.add({ place, isTouched });
  return isTouched;
}

/** What was typed into fields that gave way to others, until they show again. */
const waiting = new Map<string, string>();

/** Draws a place that shows one list at a time: half a line for one is still there when a parent comes back to it. */
export function keepingTyped(place: Element | null, redraw: () => void): void {
  const nameOf = (field: Element): string => {
    const names = [field.id];
    for (let at: Element | null = field; at && at !== place; at = at.parentElement)
      names.push(at.getAttribute('data-key') ?? '');
    return names.join('/');
  };
  const typed = touchedIn(place, SELF_KEPT).map((field) => [nameOf(field), field] as const);
  redraw();
  for (const [name, field] of typed)
    if (!field.isConnected && !field.validity.badInput) waiting.set(name, field.value);
  if (waiting.size)
    for (const field of fieldsIn(place)) {
      const words = waiting.get(nameOf(field));
      if (words === undefined) continue;
      waiting.delete(nameOf(field));
      field.value ||= words;
    }
}

/** Half a line goes with the list that a parent deletes. `key`: the `data-key` of what is drawn for it. */
export function dropTyped(key: string, page: Document = document): void {
  for (const field of touchedIn(page.querySelector(`[data-key="${CSS.escape(key)}"]`)))
    field.value = field.defaultValue;
  for (const name of waiting.keys()) if (name.split('/').includes(key)) waiting.delete(name);
}

/** A dialog that has left the page would stay in memory with all that it showed. */
function forgetClosed(): void {
  for (const writing of open) if (!writing.place.isConnected) open.delete(writing);
}

/** Whether anything would be lost with the page. */
export function isWriting(page: Document = document): boolean {
  forgetClosed();
  // A dialog that stays in the page keeps its fields while it is hidden.
  const shown = [...open].filter(({ place }) => place.closest('.show'));
  if (waiting.size || shown.some(({ isTouched }) => isTouched())) return true;
  return [...page.querySelectorAll<HTMLElement>('.view:not(.screen:not(.active) *)')].some(
    (view) => typedIn(view, SELF_KEPT).length > 0,
  );
}

/** What listens to every letter or to the finished word keeps it itself, or only searches. */
const SELF_KEPT = '[data-on-input], [data-on-change]';

function typedIn(place: HTMLElement, except?: string): string[] {
  return touchedIn(place, except).map(({ value }) => value.trim());
}

function touchedIn(place: Element | null, except = '[readonly]'): Field[] {
  return fieldsIn(place).filter(
    (field) =>
      // Half a date or time reads as none.
      (field.value.trim() !== field.defaultValue.trim() || field.validity.badInput) &&
      !field.matches(`${except}, [data-confirms]`) &&
      !field.closest('[hidden]'),
  );
}

function fieldsIn(place: Element | null): Field[] {
  return [...(place?.querySelectorAll<Field>(TYPED) ?? [])];
}
