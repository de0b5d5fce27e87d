// A text with the words of the query marked in it.

import { html, type Html } from '../core/markup';

/** Looks for the words in the text as it was written and escapes each piece by itself: nothing typed becomes markup. */
export function _hl(text: string | null | undefined, tokens: readonly string[]): Html {
  const words = [...new Set(tokens)].filter((token) => token.length > 1).map(literally);
  if (!text || !words.length) return html`${text}`;
  // Split by a group, every second piece is a match.
  const pieces = text.split(new RegExp(`(${words.join('|')})`, 'gi'));
  return html`${pieces.map((piece, i) => (i % 2 ? html`<mark>${piece}</mark>` : piece))}`;
}

function literally(token: string): string {
  return token.replace(/[\\^$.*+?()[\]{}|/-]/g, '\\$&').replaceAll("'", "['’]");
}
