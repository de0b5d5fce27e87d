import type { Folder } from '../../../shared/document';
import { html, type Html } from '../../core/markup';
import { state } from '../../core/state';
import { _folderVisLabel } from '../../folders/rules';
import { entry, type Card, twoLines } from '../card';

export const folderSharing: Card = {
  draw: () =>
    entry(
      '🔒',
      'Folder sharing',
      html`<p class="quiet small">
          Choose who sees each folder. Health and other sensitive folders can be limited to specific people.
        </p>
        <div class="roster">${state.config.folders?.map(rowOf)}</div>`,
    ),
};

function rowOf(folder: Folder): Html {
  const { id, name, icon } = folder;
  return html`<div class="line" data-key="${id}">
    <span aria-hidden="true">${icon || '📁'}</span>
    <div>${twoLines(name, _folderVisLabel(folder))}</div>
    <button
      class="button small bare"
      data-do="editFolderVisibility"
      data-folder="${id}"
      aria-label="Who can see ${name}"
    >
      Who can see
    </button>
  </div>`;
}
