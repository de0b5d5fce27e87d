// A phone's video whose still picture is here and whose film isn't yet. This computer can't know whether it failed, so
// nothing here says so, and nothing suggests deleting it.

import type { Moment } from '../../shared/document';
import { _whoName } from '../core/basics';
import { html, type Html } from '../core/markup';
import { mediaUrl } from '../core/media-url';
import { _photoSrc } from '../core/outbox';

const LATE = 24 * 60 * 60 * 1000;

export function _clipWaiting(moment: Moment): boolean {
  return !moment.video && !!(moment._videoRef || moment._videoPending);
}

export function _clipSender({ _role }: Moment): string {
  return _role === 'admin' || _role === 'coparent' ? `${_whoName(_role)}’s phone` : 'the phone';
}

export function isLate({ addedAt, ts }: Moment, now = Date.now()): boolean {
  return now - (addedAt ?? Date.parse(ts ?? '')) > LATE;
}

export function _clipWaitingTile(moment: Moment, now = Date.now()): Html {
  const sender = _clipSender(moment);
  const late = isLate(moment, now);
  const picture = moment.poster || _photoSrc(moment.photo);
  const hint = late
    ? `This video is not on this computer yet. It may still be uploading from ${sender}: open Kinhaven on that phone to let it finish. When it reaches this computer it appears here by itself.`
    : `This video is still uploading from ${sender}. When it finishes it appears here by itself — there is nothing to do on this computer.`;
  return html`<div class="waiting-clip" title="${hint}">
    ${picture ? html`<img src="${mediaUrl(picture)}" alt="" loading="lazy" />` : html`<i>🎬</i>`}
    <span>${late ? '⏳ not on this computer yet' : `⏳ arriving from ${sender}`}</span>
  </div>`;
}
