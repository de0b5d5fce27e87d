// The gallery's screen: a tab for each child and each collection, and a wall of pictures that takes dropped files.

import { counted } from '../../shared/counts';
import type { Folder, Moment } from '../../shared/document';
import { $, kidById } from '../core/basics';
import { writeDate } from '../core/dates';
import { chip } from '../core/forms/fields';
import { html, update, type Html } from '../core/markup';
import { _photoSrc } from '../core/outbox';
import { appendRows, drawRows } from '../core/rows';
import { state } from '../core/state';
import { switchView } from '../core/views';
import { galleryFolders } from '../folders/rules';
import { wordsOf } from '../moments/moment';
import { notHere } from '../moments/not-here';
import { pictureOf } from '../moments/picture';
import { galleryEvents, galleryTab } from './rules';

/** Pictures that are drawn at once. The rest of a large wall follows while the page answers. */
const STEP = 300;
/** Between two steps, for a frame and whatever a parent does. */
const PAUSE = 40;

/** How many of the wall are drawn. */
let shown = STEP;
let filling: ReturnType<typeof setTimeout> | undefined;

export function renderGallery(isOpened = false): void {
  clearTimeout(filling);
  if (isOpened) shown = STEP;
  const tab = (state.galleryKid = galleryTab());
  const pictures = galleryEvents(tab);
  const collections = galleryFolders();
  const collection = collections.find(({ id }) => id === tab);
  update(
    $('view-gallery'),
    html`<header class="head">
        <h1>Gallery</h1>
        <div class="go">
          <span class="faint" id="galleryCount">${countOf(pictures.length)}</span>
          <button class="button" data-do="openPhone">📱 From phone</button>
          ${(pictures.length > 0 || collection) && addButton()}
        </div>
      </header>
      <div class="chips" id="galleryTabs" role="group" aria-label="Whose pictures">
        ${tabButton('all', 'All', tab)}${state.family.map(({ id, name }) => tabButton(id, name, tab))}
        ${collections.map(({ id, icon, name }) => tabButton(id, `${icon || '🎨'} ${name}`, tab))}
        <button
          class="chip new"
          data-do="openNewGalleryFolder"
          title="Add a folder — a parent's art, another child, a project"
        >
          ＋ New folder
        </button>
      </div>
      <div
        id="galleryGrid"
        data-on-dragover="galDragOver"
        data-on-dragleave="galDragLeave"
        data-on-drop="galDrop"
      >
        <p class="drop-hint">Drop photos here to add them ✨</p>
        ${
          pictures.length
            ? html`<div id="galleryWall" class="photos" data-live></div>`
            : emptyTab(tab, collection)
        }
      </div>`,
  );
  const wall = $('galleryWall');
  if (!wall) return;
  drawRows(wall, pictures.slice(0, shown), tileOf);
  fill(wall, pictures);
}

export function chooseGalleryTab(id: string): void {
  state.galleryKid = id;
  renderGallery(true);
}

/** Opens the gallery on all its pictures, with this one among those that are drawn at once. */
export function showPicture(id: string): void {
  state.galleryKid = 'all';
  switchView('gallery');
  shown = Math.max(shown, galleryEvents('all').findIndex((moment) => moment.id === id) + 1);
  renderGallery();
}

function fill(wall: Element, pictures: readonly Moment[]): void {
  if (shown >= pictures.length) return;
  filling = setTimeout(() => {
    if (state.view !== 'gallery') return;
    appendRows(wall, pictures.slice(shown, (shown += STEP)), tileOf);
    fill(wall, pictures);
  }, PAUSE);
}

function tileOf(moment: Moment): Html {
  const { id, ts, photo } = moment;
  const title = wordsOf(moment);
  return html`<button data-key="${id}" data-do="openDrawing" data-id="${id}">
    ${pictureOf(_photoSrc(photo), title)}
    <span>
      <time>${ts && writeDate(ts, { month: 'short', year: '2-digit' })}</time>
      ${title ? html`<b>${title}</b>` : html`<i>+ add title</i>`}
    </span>
  </button>`;
}

function emptyTab(tab: string, collection: Folder | undefined): Html {
  const missing = notHere();
  if (missing) return html`<div class="empty">${missing}</div>`;
  if (collection) {
    const { name } = collection;
    return html`<div class="empty">
      <p class="caption">${name || 'This folder'} is empty</p>
      <p>
        On any timeline moment, tap Save to… and choose ${name || 'this folder'} to collect it here — a
        parent's artwork, another child's masterpieces, a whole project.
      </p>
    </div>`;
  }
  const who = tab === 'all' ? 'your kids' : kidById(tab)?.name || 'this child';
  return html`<div class="empty">
    <p class="caption">${who}'s gallery is empty</p>
    <p>
      Photograph the fridge art and the drawing pile — I'll file each one here by date. Then you can recycle
      the paper mountain, guilt-free. The masterpieces live forever.
    </p>
    ${addButton()}
  </div>`;
}

function addButton(): Html {
  return html`<button class="button gold" data-do="addDrawings">+ Add drawings</button>`;
}

function tabButton(id: string, label: string | undefined, tab: string): Html {
  return chip('chooseGalleryTab', id, label, id === tab);
}

function countOf(count: number): string {
  return count ? counted(count, 'item') : '';
}
