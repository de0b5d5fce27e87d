// What the cards of the settings are made of. Each is a file of its own in `cards/`, and `view.ts` says where it stands.

import type { Action } from '../core/actions';
import { html, type Html } from '../core/markup';

export interface Card {
  /** Nothing while there is nothing that it could do. */
  draw(): Html | null;
  /** Runs when a parent comes to the settings, and not when they are drawn again under them. */
  open?(): void;
  /** Runs after each drawing, which doesn't wait for it: for what only the host or the relay knows. */
  fill?(): unknown;
  actions?: { [name: string]: Action };
}

/** A card: its name hangs at the left, what belongs to it stands at the right. */
export function entry(sign: string, title: string, content: Html): Html {
  return html`<section class="card entry" data-key="${title}" aria-label="${title}">
    <h3>
      <i aria-hidden="true" class="${Array.from(sign).length > 2 && 'trio'}">${sign}</i> <span>${title}</span>
    </h3>
    <div>${content}</div>
  </section>`;
}

/** A row: words at the left, what can be done at the right. Rows that come and go have a key. */
export function line(words: Html, controls: Html | false | null = null, key = ''): Html {
  return html`<div class="line" data-key="${key}">
    <div>${words}</div>
    ${controls}
  </div>`;
}

/** A main line and a fainter one below it. */
export function twoLines(main: Html | string | undefined, second: Html | string): Html {
  return html`<b class="main">${main}</b>${second && html`<small>${second}</small>`}`;
}
