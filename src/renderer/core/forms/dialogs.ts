// Dialogs: the common ground of all of them, and the app's one way to ask a question and to tell what must be read.
//
// A dialog is a card on a backdrop that dims the page. `openDialog` builds one for the occasion, and asks before it drops
// what was written in it; `keepDialog` makes one that stays in the page under its id and is shown and hidden. Both close by
// a click beside the card, by Escape, and by any button in them with data-do="closeDialog".

import { actions, onBareVeil } from '../actions';
import { focusPlaceOf, isNowhere } from '../focus';
import { html, lines, type Html } from '../markup';
import { isTyping, watchTyping, watchWriting } from './writing';

const A_MOMENT = 300;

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
  /** What else would be lost, besides what was typed into its fields (`writing.ts`). */
  read?: () => unknown;
  /** Asked before any of these ways closes it. One that answers false closes itself. */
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
  let open = true;
  const close = (): void => {
    if (!open) return;
    open = false;
    veil.remove();
    returnFocus(veil);
    options.onClose?.();
  };
  const card = cardOf(veil);
  document.body.append(veil);
  veil.classList.add('show');
  closeOnBareClick(veil, close, options, watchWriting(card, options.read));
  takeFocus(veil);
  return { veil, card, close };
}

/** A dialog's heading with the × that closes it. */
export function titled(title: string, id?: string): Html {
  return html`<div class="titled">
    <h2 ${id && html`id="${id}"`}>${title}</h2>
    <button class="sign" data-do="closeDialog" aria-label="Close">×</button>
  </div>`;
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
  const card = cardOf(veil);
  closeOnBareClick(veil, close, options, options.read && watchWriting(card, options.read));
  document.body.append(veil);
  return { veil, card, close };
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

/**
 * Asks over whatever is open, and answers once the parent has: true for the button that does it, false for the other, null
 * for a click beside the question, which does neither. No key answers. The page goes on meanwhile: look up anew what was
 * asked about.
 */
export function ask(question: string, yes: string, look: Look = {}): Promise<boolean | null> {
  return new Promise((resolve) => openQuestion(question, yes, look, resolve));
}

/** `ask` for a deed that is all that follows. */
export function openConfirm(message: string, onYes: () => unknown, yesLabel = 'Delete'): void {
  openQuestion(message, yesLabel, {}, (isSure) => {
    if (isSure) void onYes();
  });
}

interface Look {
  /** The other button. */
  no?: string;
  /** Nothing is lost by the deed: its button isn't red. */
  isMild?: boolean;
}

function openQuestion(
  question: string,
  yes: string,
  { no = 'Cancel', isMild = false }: Look,
  onAnswer: (answer: boolean | null) => void,
): void {
  // A second press may come before the first one's question does.
  const open = [...document.querySelectorAll<HTMLElement>('.question')];
  if (open.some(({ dataset }) => dataset['asks'] === question)) return onAnswer(null);
  let answer: boolean | null = null;
  const { card, close } = openDialog(
    html`<p class="question" data-asks="${question}">${lines(question)}</p>
      <div class="end">
        <button class="button bare" data-no>${no}</button>
        <button class="button ${isMild ? 'gold' : 'danger'}" data-ok>${yes}</button>
      </div>`,
    { width: 410, level: aboveAll(210), ignoresEscape: true, onClose: () => onAnswer(answer) },
  );
  for (const button of card.querySelectorAll('button'))
    button.addEventListener('click', () => {
      answer = 'ok' in button.dataset;
      close();
    });
}

/** What the host asks. A click beside and Escape give its `cancel`. */
export interface HostQuestion {
  title?: string;
  message: string;
  detail?: string;
  buttons: string[];
  default: number;
  cancel: number;
}

/** Shows what the host asks in the app's own box. Answers the number of the button. */
export function askForHost(asked: HostQuestion): Promise<number> {
  const { title, message, detail = '', buttons, cancel } = asked;
  return new Promise((resolve) => {
    let answer = cancel;
    const { card, close } = openDialog(
      html`${title && html`<h2>${title}</h2>`}
        <p class="question">${lines(message)}</p>
        ${detail && html`<p class="quiet">${lines(detail)}</p>`}
        <div class="end">
          ${buttons
            .map(
              (label, i) =>
                html`<button class="button ${i === asked.default ? 'gold' : 'bare'}" data-answer="${i}">
                  ${label}
                </button>`,
            )
            .toReversed()}
        </div>`,
      { width: 460, level: aboveAll(210), onClose: () => resolve(answer) },
    );
    for (const button of card.querySelectorAll<HTMLElement>('[data-answer]'))
      button.addEventListener('click', () => {
        answer = Number(button.dataset['answer']);
        close();
      });
  });
}

/** Tells what a parent must have read; done once it was closed. */
export function tell(message: string): Promise<void> {
  return new Promise((resolve) => {
    openDialog(
      html`<p class="question">${lines(message)}</p>
        <div class="end"><button class="button gold" data-do="closeDialog">OK</button></div>`,
      { width: 460, level: aboveAll(210), onClose: resolve },
    );
  });
}

/** Begins to answer the keys that belong to dialogs; called once, when the page starts. */
export function listenForDialogs(page: Document = document): void {
  watchTyping(page);
  // By this name the host asks, whatever a parent is doing. What a press of hers has led to comes at once.
  Object.assign(globalThis, {
    askForHost: async (asked: HostQuestion) => {
      if (areHandsFull()) await handsFree();
      return askForHost(asked);
    },
  });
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
}

export function isDialogOpen(): boolean {
  return !!topVeil();
}

/** Whether what comes up by itself would take the keyboard from a parent: the next letters would go nowhere. */
export function areHandsFull(): boolean {
  return isDialogOpen() || isTyping();
}

/** To await before anything comes up by itself. */
export function handsFree(): Promise<void> {
  return over(areHandsFull);
}

/** Done once none is open. */
export function dialogsClosed(): Promise<void> {
  return over(isDialogOpen);
}

async function over(isGoingOn: () => boolean): Promise<void> {
  // Between two questions of one thing there is a moment without a dialog.
  for (let calm = 0; calm < 2; calm = isGoingOn() ? 0 : calm + 1)
    await new Promise((resolve) => setTimeout(resolve, A_MOMENT));
}

/** The highest of the open dialogs; between equals the one later in the page. */
function topVeil(): HTMLElement | undefined {
  const shown = [...document.querySelectorAll<HTMLElement>('.modal-veil.show, .veil.show')];
  return shown.reduce<HTMLElement | undefined>(
    (top, veil) => (levelOf(top) > levelOf(veil) ? top : veil),
    undefined,
  );
}

/** What comes up over the dialog that asks lies above it. */
function aboveAll(level: number): number {
  return Math.max(level, levelOf(topVeil()));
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

function closeOnBareClick(
  veil: HTMLElement,
  close: () => void,
  options: DialogOptions,
  isTouched: () => boolean = () => false,
): void {
  veil.addEventListener('click', (event) => {
    // Escape and buttons end here too, with a click that no person made.
    const isMissed = event.isTrusted && options.holdsWork?.();
    if (!onBareVeil(event, veil) || isMissed || options.mayClose?.() === false) return;
    if (!isTouched()) close();
    else openConfirm('Close without saving? What you changed here would be lost.', close, 'Don’t save');
  });
}
