// A text with the words of the query marked in it.

import { html, type Html } from '../core/markup';
import { folded } from './records';

/** Looks for the words as the search does, and escapes each piece by itself: nothing typed becomes markup. */
export function _hl(written: string | null | undefined, tokens: readonly string[]): Html {
  const words = [...new Set(tokens)].filter((token) => token.length > 1).map(literally);
  const text = written?.normalize('NFC') ?? '';
  const said = folded(text);
  // A few rare letters aren't as long without their accents.
  if (!text || !words.length || said.length !== text.length) return html`${text}`;
  // Split by a group, every second piece is a match.
  let at = 0;
  const pieces = said
    .split(new RegExp(`(${words.join('|')})`))
    .map(({ length }) => text.slice(at, (at += length)));
  return html`${pieces.map((piece, i) => (i % 2 ? html`<mark>${piece}</mark>` : piece))}`;
}

function literally(token: string): string {
  return token.replace(/[\\^$.*+?()[\]{}|/-]/g, '\\$&');
}
