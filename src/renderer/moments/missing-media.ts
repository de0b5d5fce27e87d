// What a card shows of a photo or a film that isn't on this computer.

import type { Moment } from '../../shared/document';
import { html, type Html } from '../core/markup';
import { mediaUrl } from '../core/media-url';
import { _photoFlag, _photoSrc } from '../core/outbox';
import { _clipWaiting, _clipWaitingTile, isLate } from './waiting-clip';

/** Films don't travel from computer to computer. A picture of each does. */
export function isFilmElsewhere(moment: Moment): boolean {
  return moment.type === 'video' && !moment.video && !_clipWaiting(moment);
}

/** Null when everything that the moment has is here. */
export function missingMedia(moment: Moment): Html | null {
  const { photo, poster, video, _photoRef } = moment;
  if (_clipWaiting(moment)) return _clipWaitingTile(moment);
  const picture = _photoSrc(photo) || _photoSrc(poster);
  if (isFilmElsewhere(moment))
    return html`<div class="waiting-clip">
      ${picture ? html`<img src="${mediaUrl(picture)}" alt="" loading="lazy" />` : html`<i>🎬</i>`}
      <span>🎬 the film is on the computer that added it</span>
    </div>`;
  if (video || picture || !(_photoFlag(photo) || _photoRef)) return null;
  return html`<div class="waiting-clip">
    <i>📷</i><span>${isLate(moment) ? '⏳ not on this computer yet' : '⏳ photo on its way'}</span>
  </div>`;
}
