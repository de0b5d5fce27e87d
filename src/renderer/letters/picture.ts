import { html, type Html } from '../core/markup';
import { fileName, isPicture, pictureOf } from '../moments/picture';

/** A card that was made of a moment can hold a document. */
export function pictureIn(file: string, alt: string): Html {
  return isPicture(file)
    ? pictureOf(file, alt)
    : html`<span class="no-picture">📄 ${file.startsWith('data:') ? 'document' : fileName(file)}</span>`;
}
