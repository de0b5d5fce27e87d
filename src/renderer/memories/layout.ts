// What every sheet of the memories is put together from.

import { html, type Html, type Value } from '../core/markup';

export interface Button {
  words: string;
  /** The action, also what tells this button from the others while the sheet is redrawn under somebody's pointer. */
  does: string;
  /** `first`: the one to press now. `aside`: hardly ever. */
  rank?: 'first' | 'aside';
  runId?: string;
  n?: number;
  isOff?: boolean;
}

export function button({ words, does, rank, runId, n, isOff }: Button): Html {
  const look = rank === 'aside' ? 'aside' : `button small ${rank === 'first' ? 'gold' : ''}`;
  return html`<button
    class="${look}"
    data-do="${does}"
    data-key="${does}"
    ${runId && html`data-run="${runId}"`}
    ${n !== undefined && html`data-n="${n}"`}
    ${isOff && 'disabled'}
  >
    ${words}
  </button>`;
}

/** The one thing that a parent must do now. */
export function _snapActBox(text: Value, press: Button | null): Html {
  return html`<div class="ask" data-key="ask" role="status">
    <p>👉 ${text}</p>
    ${press && button(press)}
  </div>`;
}

export function _snapFrame(lines: readonly Value[], extra: Value, buttons: readonly Button[]): Html {
  return html`<div class="lines" data-key="lines">${lines}</div>
    ${extra} ${_snapBtns(buttons)}`;
}

export function _snapBtns(buttons: readonly Button[]): Html | false {
  return buttons.length > 0 && html`<div class="row" data-key="buttons">${buttons.map(button)}</div>`;
}

/** A line that begins with a sign, which stands before all of its words. */
export function signed(sign: string, words: Value): Html {
  return html`<p class="signed"><span aria-hidden="true">${sign}</span> <span>${words}</span></p>`;
}

/** "🔌 Keep your …"; a line without a sign begins with the space. */
export function signedLine(line: string): Html {
  const end = line.indexOf(' ');
  return signed(line.slice(0, end), line.slice(end + 1));
}
