// The cards of a folder's moments.

import type { Moment } from '../../shared/document';
import { toast } from '../core/basics';
import { fmtWhen } from '../core/dates';
import { html, type Html } from '../core/markup';
import { mediaUrl } from '../core/media-url';
import { _photoSrc } from '../core/outbox';
import { appendRows, drawRows } from '../core/rows';
import { whoseMoment } from '../health/people';
import { missingMedia } from '../moments/missing-media';
import { wordsOf } from '../moments/moment';
import { fileName, pictureOf } from '../moments/picture';
import { momentById } from '../moments/store';

/** A caption from about this length on is scrolled, and the keyboard must get there. */
const LONG = 160;

export function _folderCardHtml(moment: Moment): Html {
  const { id, ts } = moment;
  const text = wordsOf(moment);
  return html`<article class="card folder-card" data-key="${id}">
    ${mediaOf(moment)}
    <div class="about">
      <p><b>${whoseMoment(moment, 'family')}</b><time>${ts && fmtWhen(ts)}</time></p>
      ${text && html`<p class="caption" ${isLong(text) && 'tabindex=0'}>${text}</p>`}
      <div class="deeds">
        <button data-do="openSaveToFolder" data-id="${id}" title="Mis-filed? Move it to another folder">
          📁 Move to…
        </button>
        <button class="delete" data-do="deleteEventConfirm" data-id="${id}">delete</button>
      </div>
    </div>
  </article>`;
}

function isLong(text: string): boolean {
  return text.length > LONG || text.split('\n').length > 6;
}

function mediaOf(moment: Moment): Html | null {
  const { id, video, photo } = moment;
  const missing = missingMedia(moment);
  if (missing) return html`<div class="media">${missing}</div>`;
  const film = _photoSrc(video);
  const poster = _photoSrc(moment.poster);
  if (film)
    return html`<video
      class="media"
      controls
      preload="none"
      src="${mediaUrl(film)}"
      ${poster && html`poster="${mediaUrl(poster)}"`}
    ></video>`;
  const file = _photoSrc(photo);
  if (!file) return null;
  const isData = file.startsWith('data:');
  if (isData ? file.startsWith('data:image/') : PICTURES.test(file)) {
    const picture = pictureOf(file, '');
    // Only a file can be handed to the system.
    if (isData) return html`<div class="media">${picture}</div>`;
    return html`<button class="media" data-do="openFolderFile" data-id="${id}" title="Open full size">
      ${picture}
    </button>`;
  }
  if (isData) return null;
  return html`<button class="document" data-do="openFolderFile" data-id="${id}" title="Open file">
    📄 <span>${fileName(file)}</span>
  </button>`;
}

/** What a page can draw; any other file opens outside. */
const PICTURES = /\.(jpe?g|png|gif|webp|heic)$/i;

export async function openFolderFile(momentId: string): Promise<void> {
  const file = _photoSrc(momentById(momentId)?.photo);
  const problem = file && (await kinhaven.openPath(file));
  if (problem) toast(problem);
}

/** Makes `grid` show exactly these moments in this order. */
export function drawCards(grid: Element, moments: readonly Moment[]): void {
  drawRows(grid, moments, _folderCardHtml);
  watchFilms(grid);
}

export function appendCards(grid: Element, moments: readonly Moment[]): void {
  appendRows(grid, moments, _folderCardHtml);
  watchFilms(grid);
}

function watchFilms(grid: Element): void {
  for (const film of grid.querySelectorAll('video[preload=none]:not([poster])')) firstFrames().observe(film);
}

let watcher: IntersectionObserver | undefined;

/** A video without a still shows its first frame once it is seen: hundreds at once would be too much to open. */
function firstFrames(): IntersectionObserver {
  return (watcher ??= new IntersectionObserver((seen) => {
    for (const { isIntersecting, target } of seen) {
      if (!isIntersecting) continue;
      (target as HTMLVideoElement).preload = 'metadata';
      watcher?.unobserve(target);
    }
  }));
}
