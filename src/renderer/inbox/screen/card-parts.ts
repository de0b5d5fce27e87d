// What all cards of the inbox are made of.

import { html, type Html } from '../../core/markup';

export function whoLine(tag: Html, sender: Html | string, time: string): Html {
  return html`<p class="who"><span class="tag">${tag}</span>${sender}<time>${time}</time></p>`;
}

export function unreadDot(): Html {
  return html`<i class="dot" role="img" aria-label="unread"></i>`;
}

interface Looks {
  /** Further classes of the button. */
  look?: string;
  hint?: string;
  /** What a sign alone means. */
  name?: string;
}

/** A button that does something with the e-mail. */
export function deed(action: string, id: string, label: string, { look = '', hint, name }: Looks = {}): Html {
  return html`<button
    class="button small ${look}"
    data-do="${action}"
    data-id="${id}"
    ${hint && html`title="${hint}"`}
    ${name && html`aria-label="${name}"`}
  >
    ${label}
  </button>`;
}

export function bin(id: string): Html {
  return deed('deleteInboxItem', id, '🗑', { look: 'bare bin', name: 'Delete' });
}

/** The first so many characters. Half an emoji would show as a question mark. */
export function startOf(text: string, length: number, more: string): string {
  if (text.length <= length) return text;
  return text.slice(0, length).replace(/[\ud800-\udbff]$/, '') + more;
}
