import { html, type Html } from '../markup';

/** A dialog's heading with the × that closes it. */
export function titled(title: string, id?: string): Html {
  return html`<div class="titled">
    <h2 ${id && html`id="${id}"`}>${title}</h2>
    <button class="sign" data-do="closeDialog" aria-label="Close">×</button>
  </div>`;
}
