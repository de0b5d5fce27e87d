// The ways into the folders: a tab for each in the sidebar, and the strip of tiles on Today.

import type { Folder } from '../../shared/document';
import { $ } from '../core/basics';
import { ensureFolders } from '../core/records/ensure-folders';
import { html, update } from '../core/markup';
import { state } from '../core/state';
import { folderItemCounts, isCustomFolder } from './rules';
import { ensureFolderView, itemsOf } from './view';

/** Above this the folders can be searched. */
const EASILY_SEEN = 5;

export function renderFolderTabs(): void {
  const folders = ensureFolders(state.config)
    .filter((folder) => isCustomFolder(folder) && folder.kind !== 'gallery')
    .toSorted((a, b) => madeAt(b) - madeAt(a));
  for (const folder of folders) ensureFolderView(folder);

  const search = $<HTMLInputElement>('folderSearch');
  if (search) search.hidden = folders.length <= EASILY_SEEN;
  const wanted = search && !search.hidden ? search.value.trim().toLowerCase() : '';
  const found = folders.filter(({ name }) => (name ?? '').toLowerCase().includes(wanted));
  update(
    $('nav-folders-container'),
    found.length
      ? html`${found.map(tabOf)}`
      : html`<p>${wanted ? 'No folders match.' : 'No folders yet — tap ＋ to add one.'}</p>`,
  );
}

export function addFolderTab(folder: Folder): void {
  ensureFolderView(folder);
  renderFolderTabs();
}

export function renderFolderStrip(): void {
  const strip = $('folderStrip');
  // Counting takes a look at every moment; out of sight it can wait, for Today draws the strip when it opens.
  if (!strip || state.view !== 'today') return;
  const counts = folderItemCounts();
  const tiles = ensureFolders(state.config)
    .filter((folder) => !isCustomFolder(folder) || folder.kind !== 'gallery')
    .map((folder) => ({ folder, count: counts.get(folder.id) ?? 0 }))
    .toSorted((a, b) => b.count - a.count);
  update(
    strip,
    html`<div class="folder-strip">
      ${tiles.map(
        ({ folder: { id, icon, name }, count }) =>
          html`<button
            class="card"
            data-key="${id}"
            data-do="switchView"
            data-view="folder-${id}"
            title="${name}"
          >
            <span class="folder-sign">${icon || '📁'}</span><b>${name}</b><small>${itemsOf(count)}</small>
          </button>`,
      )}
      <button class="card new" data-key="new" data-do="openNewFolderModal" title="Create a folder">
        <span class="folder-sign">＋</span><b>New folder</b>
      </button>
    </div>`,
  );
}

function tabOf({ id, icon, name }: Folder) {
  const open = state.view === `folder-${id}`;
  return html`<button
    id="nav-folder-${id}"
    ${open && html`class="on" aria-current="page"`}
    data-do="switchView"
    data-view="folder-${id}"
    title="${name}"
  >
    <span class="folder-sign">${icon || '📁'}</span><span class="name">${name}</span>
  </button>`;
}

function madeAt({ createdAt, created_ts }: Folder): number {
  return Date.parse(createdAt || created_ts || '') || 0;
}
