// A stored picture on a card or in a dialog, and what stands in its place when this computer can't show it.

import { html, type Html } from '../core/markup';
import { mediaUrl } from '../core/media-url';

export { isPicture } from '../../shared/moment-words';

/** Which of the pictures shown so far are upright: a redraw then gives them their room at once. */
const upright = new Set<string>();

export function pictureOf(path: string, alt: string): Html {
  const address = mediaUrl(path);
  return html`<img
    src="${address}"
    class="${upright.has(keyOf(address)) && 'upright'}"
    alt="${alt}"
    loading="lazy"
    decoding="async"
    data-on-load="pictureArrived"
    data-on-error="pictureFailed"
  />`;
}

export function pictureArrived(element: HTMLElement): void {
  const { naturalWidth, naturalHeight, src } = element as HTMLImageElement;
  if (naturalHeight <= naturalWidth) return;
  upright.add(keyOf(src));
  element.classList.add('upright');
}

export function pictureFailed(element: HTMLElement): void {
  const note = document.createElement('span');
  note.className = 'no-picture';
  note.textContent = /\.hei[cf]$/i.test((element as HTMLImageElement).src)
    ? '📷 This photo is safe in your archive. This computer can’t show HEIC photos.'
    : '📷 This picture can’t be shown on this computer.';
  element.replaceWith(note);
}

export function fileName(path: string): string {
  return path.split(/[\\/]/).at(-1) ?? path;
}

/** The end of a data URL is enough to know it by. */
function keyOf(address: string): string {
  return address.slice(-300);
}
