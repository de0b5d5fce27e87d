// Controls that the feature's dialogs share.

import { html, type Html } from '../markup';

/** One of several choices, on or off. Its action finds the choice in `data-id`. It never submits a form. */
export function chip(action: string, id: string, label: Html | string | undefined, on: boolean): Html {
  return html`<button
    type="button"
    class="chip ${on && 'on'}"
    data-do="${action}"
    data-id="${id}"
    aria-pressed="${String(on)}"
  >
    ${typeof label === 'string' ? html`<span>${label}</span>` : label}
  </button>`;
}

/** A caption field with the button that speaks into it. */
export function dictated(id: string, placeholder: string, text = ''): Html {
  return html`<div class="dictated">
    <textarea id="${id}" class="field caption" rows="3" placeholder="${placeholder}" autofocus>
${text}</textarea>
    <button
      id="${id}Mic"
      class="mic"
      data-do="dictate"
      data-field="${id}"
      title="Speak your caption"
      aria-label="Speak your caption"
    >
      🎙
    </button>
  </div>`;
}
