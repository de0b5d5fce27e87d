// Dialogs: the common ground of all of them, and three small ones that everybody uses.
//
// A dialog is a card on a backdrop that dims the page. `openDialog` builds one for the occasion; `keepDialog` makes one
// that stays in the page under its id and is shown and hidden. Both close by a click beside the card, by Escape, and by
// any button in them with data-do="closeDialog".

import { actions, onBareVeil } from './actions';
import { focusPlaceOf, isNowhere } from './focus';
import { html, lines, type Html } from './markup';

export interface DialogOptions {
  /** In layout pixels. */
  width?: number;
  /** What lies over what; ordinary dialogs name none. */
  level?: number;
  /** For a question that no stray key may answer. */
  ignoresEscape?: boolean;
  /** Further classes of the card. */
  className?: string;
  /** While it answers true, a click that misses the card doesn't throw its content away. Escape and Cancel do. */
  holdsWork?(): boolean;
  /** Asked before any of these ways closes it. One that answers false asks the parent, and closes itself. */
  mayClose?(): boolean;
  /** Runs once for each time it was open, whichever way it closes. */
  onClose?(): void;
}

export interface Dialog {
  readonly veil: HTMLElement;
  readonly card: HTMLElement;
  readonly close: () => void;
}

/** Opens a dialog that leaves the page when it closes. Its first heading names it for screen readers. */
export function openDialog(content: Html, options: DialogOptions = {}): Dialog {
  const veil = makeVeil(content, options);
  veil.dataset['built'] = '';
  let open = true;
  const close = (): void => {
    if (!open) return;
    open = false;
    veil.remove();
    returnFocus(veil);
    options.onClose?.();
  };
  closeOnBareClick(veil, close, options);
  document.body.append(veil);
  veil.classList.add('show');
  takeFocus(veil);
  return { veil, card: cardOf(veil), close };
}

/** Makes a dialog that stays in the page, hidden until `showDialog`. Fields keep what was typed between two openings. */
export function keepDialog(id: string, content: Html, options: DialogOptions = {}): Dialog {
  const veil = makeVeil(content, options);
  veil.id = id;
  const close = (): void => {
    if (!veil.classList.contains('show')) return;
    veil.classList.remove('show');
    returnFocus(veil);
    options.onClose?.();
  };
  closeOnBareClick(veil, close, options);
  document.body.append(veil);
  return { veil, card: cardOf(veil), close };
}

export function showDialog(id: string): void {
  const veil = document.getElementById(id);
  if (!veil || veil.classList.contains('show')) return;
  veil.classList.add('show');
  takeFocus(veil);
}

export function hideDialog(id: string): void {
  document.querySelector<HTMLElement>(`#${CSS.escape(id)}.show`)?.click();
}

export interface FormRow {
  key: string;
  label?: string;
  /** `textarea`, or the kind of a one-line field: `text`, `date`, `time` … */
  type?: string;
  placeholder?: string;
  value?: string;
  /** Read on the first row only: false lets it be empty. */
  required?: boolean;
}

/** A small form. `onSave` receives the trimmed values once the form has gone, and never when it is cancelled. */
export function openMiniForm<Row extends FormRow>(form: {
  title: string;
  rows: readonly Row[];
  okLabel?: string;
  onSave(values: Record<Row['key'], string>): unknown;
}): void {
  const { card, close } = openDialog(
    html`<h2>${form.title}</h2>
      ${form.rows.map(fieldOf)}
      ${buttons(html`<button class="button gold" data-ok>${form.okLabel ?? 'Save'}</button>`)}`,
    { width: 420, level: 200, ignoresEscape: true },
  );
  const fields = [...card.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>('input, textarea')];
  const [first] = fields;
  const submit = (): void => {
    const values = form.rows.map((row, i) => [row.key, (fields[i]?.value ?? '').trim()] as const);
    if (!values[0]?.[1] && form.rows[0]?.required !== false) {
      first?.focus();
      return;
    }
    close();
    void form.onSave(Object.fromEntries(values) as Record<Row['key'], string>);
  };
  card.querySelector('[data-ok]')?.addEventListener('click', submit);
  if (first instanceof HTMLInputElement) onEnter(first, submit);
  first?.focus();
}

/** Asks for one line of text: what was typed, as it was typed, or null when the question was closed. */
export function askText(title: string, placeholder = '', def = ''): Promise<string | null> {
  return new Promise((resolve) => {
    let answer: string | null = null;
    const { card, close } = openDialog(
      html`<h2>${title}</h2>
        <input class="field" aria-label="${title}" placeholder="${placeholder}" value="${def}" />
        ${buttons(html`<button class="button gold" data-ok>OK</button>`)}`,
      { width: 420, level: 400, onClose: () => resolve(answer) },
    );
    const field = card.querySelector('input') as HTMLInputElement;
    const settle = (): void => {
      answer = field.value;
      close();
    };
    card.querySelector('[data-ok]')?.addEventListener('click', settle);
    onEnter(field, settle);
    setTimeout(() => field.focus(), 50);
  });
}

/** Asks before something is done, above the dialog that asks. Only its own buttons and a click beside it answer. */
export function openConfirm(message: string, onYes: () => unknown, yesLabel = 'Delete'): void {
  const { card, close } = openDialog(
    html`<p class="question">${lines(message)}</p>
      ${buttons(html`<button class="button danger" data-ok>${yesLabel}</button>`)}`,
    { width: 410, level: Math.max(210, levelOf(topVeil())), ignoresEscape: true },
  );
  card.querySelector('[data-ok]')?.addEventListener('click', () => {
    close();
    void onYes();
  });
}

/** Begins to answer the keys that belong to dialogs; called once, when the page starts. */
export function listenForDialogs(page: Document = document): void {
  // The same road as a click beside the card: it also settles an answer that the dialog owes.
  actions({ closeDialog: (element) => element.closest<HTMLElement>('.modal-veil, .veil')?.click() });
  page.addEventListener('keydown', (event) => {
    if (event.defaultPrevented || event.isComposing) return;
    if (event.key === 'Escape') closeTopDialog();
    if (event.key === 'Tab') keepTabInDialog(event);
  });
}

function closeTopDialog(): void {
  const veil = topVeil();
  if (!veil?.classList.contains('modal-veil')) return;
  veil.click();
  if (!veil.isConnected || 'asks' in veil.dataset) return;
  if ('built' in veil.dataset) veil.remove();
  else veil.classList.remove('show');
}

export function isDialogOpen(): boolean {
  return !!topVeil();
}

/** The highest of the open dialogs; between equals the one later in the page. */
function topVeil(): HTMLElement | undefined {
  const shown = [...document.querySelectorAll<HTMLElement>('.modal-veil.show, .veil.show')];
  return shown.reduce<HTMLElement | undefined>(
    (top, veil) => (levelOf(top) > levelOf(veil) ? top : veil),
    undefined,
  );
}

function levelOf(veil: HTMLElement | undefined): number {
  return Number(veil?.style.zIndex) || 0;
}

function keepTabInDialog(event: KeyboardEvent): void {
  const veil = topVeil();
  if (!veil) return;
  const controls = [
    ...veil.querySelectorAll<HTMLElement>(
      'a[href], button, input, select, textarea, summary, [tabindex="0"]',
    ),
  ].filter((control) => !control.matches(':disabled') && control.getClientRects().length > 0);
  const [first, last] = [controls[0], controls.at(-1)];
  const at = document.activeElement;
  const leaves = !veil.contains(at) || at === (event.shiftKey ? first : last) || at === cardOf(veil);
  if (!leaves) return;
  event.preventDefault();
  (event.shiftKey ? last : first)?.focus();
}

/** The controls that opened the dialogs: the focus returns there. */
const openers = new WeakMap<HTMLElement, Element>();

function takeFocus(veil: HTMLElement): void {
  if (document.activeElement) openers.set(veil, document.activeElement);
  // Never a button: the Enter that opened the dialog would press it.
  const first = veil.querySelector<HTMLElement>('[autofocus]') ?? cardOf(veil);
  first.focus();
  // A browser would have a parent go on writing before the first word.
  if (first instanceof HTMLTextAreaElement) first.setSelectionRange(first.value.length, first.value.length);
}

function returnFocus(veil: HTMLElement): void {
  const opener = openers.get(veil);
  openers.delete(veil);
  if (opener && (isNowhere() || veil.contains(document.activeElement))) focusPlaceOf(opener);
}

function makeVeil(content: Html, options: DialogOptions): HTMLElement {
  const veil = document.createElement('div');
  veil.className = options.ignoresEscape ? 'veil' : 'modal-veil';
  if (options.level) veil.style.zIndex = String(options.level);
  const card = document.createElement('div');
  card.className = `dialog ${options.className ?? ''}`.trim();
  card.tabIndex = -1;
  card.setAttribute('role', 'dialog');
  card.setAttribute('aria-modal', 'true');
  if (options.width) card.style.setProperty('--width', `${options.width}px`);
  card.innerHTML = content.markup;
  const name = card.querySelector('h1, h2, h3, .question')?.textContent;
  if (name) card.setAttribute('aria-label', name.trim());
  veil.append(card);
  return veil;
}

function cardOf(veil: HTMLElement): HTMLElement {
  return veil.querySelector<HTMLElement>('.dialog') ?? veil;
}

function closeOnBareClick(veil: HTMLElement, close: () => void, options: DialogOptions): void {
  if (options.mayClose) veil.dataset['asks'] = '';
  veil.addEventListener('click', (event) => {
    // Escape and buttons end here too, with a click that no person made.
    const isMissed = event.isTrusted && options.holdsWork?.();
    if (onBareVeil(event, veil) && !isMissed && options.mayClose?.() !== false) close();
  });
}

function buttons(yes: Html): Html {
  return html`<div class="end"><button class="button bare" data-do="closeDialog">Cancel</button>${yes}</div>`;
}

function fieldOf(row: FormRow): Html {
  const field =
    row.type === 'textarea'
      ? html`<textarea class="field" rows="3" placeholder="${row.placeholder}">${row.value}</textarea>`
      : html`<input
          class="field"
          type="${row.type ?? 'text'}"
          ${row.type === 'time' && 'step=60'}
          placeholder="${row.placeholder}"
          value="${row.value}"
        />`;
  return row.label ? html`<label class="labelled"><span>${row.label}</span>${field}</label>` : field;
}

function onEnter(field: HTMLInputElement, run: () => void): void {
  field.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || event.isComposing) return;
    // What gets the focus when the dialog closes must not be pressed by the same key.
    event.preventDefault();
    run();
  });
}
