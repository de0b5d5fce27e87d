import type { Child } from '../../shared/document';
import { html, type Html } from '../core/markup';
import { mediaUrl } from '../core/media-url';

type Face = Pick<Child, 'name' | 'photoData' | 'photo'>;

/** The address of a child's picture: the one that a phone sent along, else the file here; blank without either. */
export function _kidImg({ photoData, photo }: Face): string {
  return photoData || mediaUrl(photo);
}

/** The picture, else the first letter of the name. */
export function avatarHtml(child: Face): Html {
  const address = _kidImg(child);
  return address ? html`<img src="${address}" alt="" />` : html`${initialOf(child.name)}`;
}

export function initialOf(name = ''): string {
  return Array.from(name)[0] ?? '?';
}
