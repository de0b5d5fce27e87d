// A card of the hub: its words at the left, where they stay in sight, and what can be done at the right.

import { html, type Html } from '../core/markup';

export function hubCard(icon: string, title: string, words: Html, rest: Html): Html {
  return html`<section class="card" aria-label="${title}">
    <div class="words">
      <div>
        <h2>${icon} ${title}</h2>
        ${words}
      </div>
    </div>
    ${rest}
  </section>`;
}
