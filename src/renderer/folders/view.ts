// A folder's own view: its moments as cards, newest first, and above them the years and months of a big folder.

import { MONTHS } from '../../shared/days';
import type { Folder } from '../../shared/document';
import { $, _otherParentName } from '../core/basics';
import { html, render, update, type Html } from '../core/markup';
import { state } from '../core/state';
import { switchView } from '../core/views';
import { notHere } from '../moments/not-here';
import { momentById } from '../moments/store';
import { folderById, isKeptToAdmin } from '../sharing/folders';
import { appendCards, drawCards } from './cards';
import { _folderVisLabel, isOnlyHere } from './rules';
import { _folderYM, folderNewestFirst, takenAt, UNDATED, type Drill, type Level, type Year } from './order';

/** Cards drawn at once. */
const FOLDER_VIEW_CHUNK = 300;
/** The next ones are drawn when the reader comes so close to the end, in pixels. */
const NEAR_END = 600;

/** How many cards each folder shows, so that a redraw keeps the reader's place. */
const _folderViewShown = new Map<string, number>();
const drills = new Map<string, Drill>();

/** Makes the folder's place in the page; it is drawn when it is opened. */
export function ensureFolderView({ id }: Folder): void {
  if ($(`view-folder-${id}`)) return;
  $('mainview')?.insertAdjacentHTML(
    'beforeend',
    html`<section class="view" id="view-folder-${id}">
      <header class="head"></header>
      <div id="folder-content-${id}"></div>
    </section>`.markup,
  );
}

export function renderFolderView(folderId: string): void {
  const folder = folderById(folderId);
  const content = $(`folder-content-${folderId}`);
  if (!folder || !content) return;
  const level = _folderViewItems(folderId);
  const isEmpty = level.mode === 'flat' && !level.items.length;
  update(content.previousElementSibling, headOf(folder, isEmpty));
  if (isEmpty) {
    if (!content.querySelector('.empty')) render(content, html`<div class="empty"></div>`);
    update(content.firstElementChild, emptyFolder(folder));
    return;
  }
  if (!content.querySelector('.folder-cards'))
    render(
      content,
      html`<nav class="folder-levels" aria-label="Years and months"></nav>
        <div class="cards folder-cards"></div>`,
    );
  const [levels, cards] = content.children as unknown as [HTMLElement, HTMLElement];
  levels.hidden = level.mode === 'flat';
  update(levels, levels.hidden ? html`` : _folderYMHtmlDesk(folder, level));
  const shown = Math.min(
    level.items.length,
    Math.max(FOLDER_VIEW_CHUNK, _folderViewShown.get(folderId) ?? 0),
  );
  _folderViewShown.set(folderId, shown);
  drawCards(cards, level.items.slice(0, shown));
  drawMore(folderId, cards, shown, level.items.length);
}

/** Opens a year or a month of a folder, or with nulls its top. */
export function folderDrillDesk(folderId: string, y: Year, m: number | null): void {
  drills.set(folderId, { y, m });
  _folderViewShown.delete(folderId);
  $('mainview')?.scrollTo(0, 0);
  renderFolderView(folderId);
  // The tile that was pressed is gone; from here the keyboard goes on.
  $(`folder-content-${folderId}`)?.querySelector<HTMLElement>('[aria-current]')?.focus();
}

/** Opens a folder where one of its moments stands, however many it holds. False when no folder holds it. */
export function showInFolder(momentId: string): boolean {
  const moment = momentById(momentId);
  const folder = folderById(moment?.folderId);
  if (!moment || !folder) return false;
  const taken = takenAt(moment);
  const date = new Date(taken);
  drills.set(
    folder.id,
    taken === UNDATED ? { y: 'u', m: null } : { y: date.getFullYear(), m: date.getMonth() },
  );
  _folderViewShown.set(folder.id, _folderViewItems(folder.id).items.indexOf(moment) + 1);
  switchView(`folder-${folder.id}`);
  return true;
}

/** What the folder shows at the level that is open. */
export function _folderViewItems(folderId: string): Level {
  return _folderYM(folderNewestFirst(folderId), drills.get(folderId) ?? { y: null, m: null });
}

/** An empty folder has its button where its moments will be. */
function headOf({ id, icon, name }: Folder, isEmpty: boolean): Html {
  const isWithdrawn = !!state.config.isCoParent && isKeptToAdmin(id);
  return html`<div>
      <h1>${icon || '📁'} ${name}</h1>
      ${
        isWithdrawn
          ? html`<p class="vital">
              ${_otherParentName()} no longer shares this folder. What you add here stays on this computer
              only.
            </p>`
          : html`<button
              class="link"
              title="Who can see this folder"
              data-do="${isOnlyHere(id) ? 'openFolderReachModal' : 'editFolderVisibility'}"
              data-folder="${id}"
            >
              ${_folderVisLabel({ id })}
            </button>`
      }
    </div>
    <div class="go">
      <button class="button bare" data-do="deleteFolderRequest" data-folder="${id}">Delete</button>
      ${!isEmpty && addButton(id, '+ Add')}
    </div>`;
}

function emptyFolder({ id, icon, name }: Folder): Html {
  const missing = notHere();
  if (missing) return missing;
  return html`<span class="folder-sign">${icon || '📁'}</span>
    <p class="caption">${name} is empty</p>
    <p>Add a photo, document, or a quick note to start filling it.</p>
    ${addButton(id, '＋ Add the first thing')}`;
}

function addButton(folderId: string, label: string): Html {
  return html`<button class="button gold" data-do="openFolderComposer" data-folder="${folderId}">
    ${label}
  </button>`;
}

/** Where the reader is in a big folder, and the ways on. */
export function _folderYMHtmlDesk({ id, name }: Folder, { y, m, oneYear, tiles }: Level): Html {
  const crumbs: { label: string | undefined; to: Drill }[] = [{ label: name, to: { y: null, m: null } }];
  if (y !== null && !oneYear) crumbs.push({ label: labelOf(y, null, false), to: { y, m: null } });
  if (m !== null) crumbs.push({ label: labelOf(y, m, oneYear), to: { y, m } });
  const last = crumbs.length - 1;
  const drill = ({ y, m }: Drill): Html =>
    html`data-do="folderDrillDesk" data-folder="${id}" data-year="${y}" data-month="${m}"`;
  return html`<p class="crumbs">
      ${crumbs.map(({ label, to }, i) =>
        i === last
          ? html`<b tabindex="-1" aria-current="page">${label}</b>`
          : html`<button ${drill(to)}>${label}</button><span aria-hidden="true">›</span>`,
      )}
    </p>
    ${
      tiles.length > 0 &&
      html`<div class="tiles ${tiles[0]?.m === null && 'years'}">
        ${tiles.map(
          (tile) =>
            html`<button class="card" ${drill(tile)}>
              <b>${labelOf(tile.y, tile.m, oneYear)}</b>${itemsOf(tile.n)}
            </button>`,
        )}
      </div>`
    }`;
}

function labelOf(y: Year, m: number | null, withYear: boolean): string {
  if (m === null) return y === 'u' ? 'Undated' : String(y);
  return withYear ? `${MONTHS[m]} ${y}` : (MONTHS[m] ?? '');
}

/** "1 item", "12,480 items" */
export function itemsOf(count: number): string {
  return `${count.toLocaleString('en')} ${count === 1 ? 'item' : 'items'}`;
}

export function _folderMoreHtml(folderId: string, shown: number, total: number): Html | null {
  if (shown >= total) return null;
  const [some, all] = [shown, total].map((count) => count.toLocaleString('en'));
  return html`<p class="folder-more" id="folder-more-${folderId}" data-folder="${folderId}">
    Showing the newest ${some} of ${all} — scroll for more
  </p>`;
}

let watcher: IntersectionObserver | undefined;

/** A fresh line each time: the watcher then looks again whether the reader is still near the end. */
function drawMore(folderId: string, cards: Element, shown: number, total: number): void {
  $(`folder-more-${folderId}`)?.remove();
  const more = _folderMoreHtml(folderId, shown, total);
  if (!more) return;
  cards.insertAdjacentHTML('afterend', more.markup);
  watcher ??= new IntersectionObserver(
    (seen) => {
      for (const { isIntersecting, target } of seen)
        if (isIntersecting && target.isConnected) showMore((target as HTMLElement).dataset['folder'] ?? '');
    },
    { root: $('mainview'), rootMargin: `0px 0px ${NEAR_END}px` },
  );
  // One folder shows at a time.
  watcher.disconnect();
  watcher.observe(cards.nextElementSibling!);
}

/** Adds the next cards below those that are there, which stay as they are. */
export function showMore(folderId: string): void {
  const cards = $(`folder-content-${folderId}`)?.querySelector('.folder-cards');
  if (!cards) return;
  const { items } = _folderViewItems(folderId);
  // Found by its moment and not by counting: a sync pass stores moments before it draws them.
  const last = cards.lastElementChild?.getAttribute('data-key');
  const from = items.findIndex(({ id }) => id === last) + 1;
  if (!from) return renderFolderView(folderId);
  const shown = Math.min(from + FOLDER_VIEW_CHUNK, items.length);
  appendCards(cards, items.slice(from, shown));
  _folderViewShown.set(folderId, shown);
  drawMore(folderId, cards, shown, items.length);
}
