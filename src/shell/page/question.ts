// A question of the host, drawn over the page where the page's own scripts can neither read nor answer it.

import type { Shell } from '../index';

type Question = Parameters<Shell['ask']>[0];

const TOO_SOON = 500;

/** Answers the number of the button; Enter presses the default one, Escape the cancelling one. */
export function ask(question: Question): Promise<number> {
  const host = document.createElement('div');
  const shadow = host.attachShadow({ mode: 'closed' });
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(styles);
  shadow.adoptedStyleSheets = [sheet];

  const dialog = document.createElement('dialog');
  const buttons = question.buttons.map((label) => element('button', label));
  const chosen = buttons[question.default];
  if (chosen) chosen.autofocus = true;
  chosen?.classList.add('default');
  const row = element('div', '');
  row.append(...buttons);
  dialog.append(
    ...(question.title ? [element('small', question.title)] : []),
    element('h2', question.message),
    ...(question.detail ? [element('p', question.detail)] : []),
    row,
  );
  dialog.setAttribute('aria-label', question.message);
  shadow.append(dialog);
  document.body.append(host);

  const shownAt = performance.now();
  for (const kind of ['keydown', 'keyup'])
    host.addEventListener(kind, (event) => {
      // The page's own dialogs answer to the same keys.
      event.stopPropagation();
      // Somebody who was writing when the question came up hasn't answered it.
      if (performance.now() - shownAt < TOO_SOON) event.preventDefault();
    });

  return new Promise((resolve) => {
    const answer = (number: number): void => {
      host.remove();
      resolve(number);
    };
    buttons.forEach((button, number) => button.addEventListener('click', () => answer(number)));
    dialog.addEventListener('close', () => answer(question.cancel));
    dialog.showModal();
  });
}

function element<K extends keyof HTMLElementTagNameMap>(name: K, text: string): HTMLElementTagNameMap[K] {
  return Object.assign(document.createElement(name), { textContent: text });
}

/** The colours are the page's; the second ones serve until it has painted. */
const styles = `
  * { box-sizing: border-box; margin: 0 }
  dialog {
    margin: auto;
    width: min(440px, 90vw);
    padding: 24px 26px 20px;
    background: var(--raised-2, #1a1b1f);
    color: var(--text, #cfc6b4);
    border: 1px solid var(--line-strong, rgba(201, 169, 110, 0.34));
    border-radius: 14px;
    box-shadow: 0 30px 80px rgba(0, 0, 0, 0.55);
    font: 400 14px/1.55 var(--sans, system-ui, sans-serif);
  }
  dialog::backdrop { background: rgba(5, 5, 6, 0.72) }
  small { display: block; margin-bottom: 8px; color: var(--quiet, #a8a297); font-size: 12px }
  h2 { font: 400 22px/1.2 var(--serif, Georgia, serif); color: var(--cream, #f3efe7); text-wrap: balance }
  p { margin-top: 12px; white-space: pre-line }
  div { display: flex; flex-flow: row-reverse wrap; gap: 10px; margin-top: 20px }
  button {
    padding: 7px 14px;
    font: inherit;
    color: var(--cream, #f3efe7);
    background: none;
    border: 1px solid var(--line-strong, rgba(201, 169, 110, 0.34));
    border-radius: 8px;
    cursor: pointer;
  }
  .default { color: #191307; background: var(--gold, #d8b97a); border-color: transparent }
  button:hover { border-color: var(--gold, #d8b97a) }
  .default:hover { background: var(--gold-light, #e6d3ab) }
  :focus-visible { outline: 2px solid var(--gold, #d8b97a); outline-offset: 2px }
`;
