import { html, type Html } from '../../core/markup';

export function busy(words: string): Html {
  return html`<span class="row" role="status"><span class="spinner"></span> ${words}</span>`;
}
