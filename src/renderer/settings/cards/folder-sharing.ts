import type { Folder } from '../../../shared/document';
import { html, type Html } from '../../core/markup';
import { state } from '../../core/state';
import { isOnlyHere } from '../../folders/rules';
import { folderVisibility, isKeptToAdmin } from '../../sharing/folders';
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

export function _folderVisLabel({ id }: Pick<Folder, 'id'>): string {
  const { isCoParent, parentNames } = state.config;
  if (isOnlyHere(id)) return '💻 On this computer only';
  if (!isKeptToAdmin(id)) return '👪 Both parents';
  if (isCoParent) return `🔒 Just ${parentNames?.admin || 'the family admin'}`;
  const people = folderVisibility(id).parentIds?.length ?? 0;
  if (!people) return '🔒 Just you';
  return people === 1 ? '🔒 1 person' : `🔒 ${people} people`;
}
