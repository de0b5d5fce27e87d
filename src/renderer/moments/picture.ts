// A stored picture on a card or in a dialog, and what stands in its place when this computer can't show it.

import { isCarried, nameOfCarried } from '../../shared/document/carried';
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
  const { src } = element as HTMLImageElement;
  note.className = 'no-picture';
  note.textContent = isCarried(src)
    ? notReadable(src)
    : /\.hei[cf]$/i.test(src)
      ? '📷 This photo is safe in your archive. This computer can’t show HEIC photos.'
      : '📷 This picture can’t be shown on this computer.';
  element.replaceWith(note);
}

const told = new Set<string>();

/** What stands in the place of a record's own picture whose file is damaged or gone. */
export function notReadable(picture: string): string {
  const name = nameOfCarried(picture);
  if (!told.has(name)) void kinhaven.relay.diagLogError('picture', `${name} is damaged or gone`);
  told.add(name);
  return '📷 This picture can’t be read on this computer any more.';
}

export function fileName(path: string): string {
  return path.split(/[\\/]/).at(-1) ?? path;
}

/** The end of a data URL is enough to know it by. */
function keyOf(address: string): string {
  return address.slice(-300);
}
