import type { Child } from '../../shared/document';
import { _kidColor } from '../calendar/owners';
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

/** The same in its round place, an initial on the child's own colour. */
export function faceOf(child: Child): Html {
  return html`<span class="avatar" style="--dot: ${_kidColor(child.id) ?? 'var(--gold)'}" aria-hidden="true"
    >${avatarHtml(child)}</span
  >`;
}

export function initialOf(name = ''): string {
  return Array.from(name)[0] ?? '?';
}
