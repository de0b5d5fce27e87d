// A letter or card as it lies in its folder.

import type { LettersItem } from '../../shared/document';
import { writeDate } from '../core/dates';
import { html, type Html } from '../core/markup';
import { _lcFolderPrivate, _photoSrc } from '../core/outbox';
import { isShared } from '../sharing/scopes';
import { hidingWords, sharedRecordWords } from '../sharing/stays-here';
import { isPhotoOnItsWay, photoElsewhere } from './photo';
import { pictureIn } from './picture';
import { aboutOf, kindOf, titleOf } from './words';

const EXCERPT = 120;

export function itemCard(item: LettersItem): Html {
  const { id, createdAt, text } = item;
  const { sign, name } = kindOf(item);
  const title = titleOf(item);
  const about = aboutOf(item);
  return html`<article class="card moment keepsake" data-key="${id}" aria-label="${title}">
    ${media(item)}
    <div class="body">
      <p class="who">
        <span class="tag">${sign} ${name}</span>
        <time>
          ${createdAt && writeDate(createdAt, { day: 'numeric', month: 'short', year: 'numeric' })}
        </time>
      </p>
      <h2>${title}</h2>
      ${about.length > 0 && html`<p class="with">${about.join(' · ')}</p>`}
      ${text && html`<p class="caption">"${excerpt(text)}"</p>`}
    </div>
    <div class="acts">
      ${deed('lcView', id, 'View', 'is')} ${deed('lcEditItem', id, 'Edit')}
      ${deed('lcMoveItem', id, '📁 Move', '', 'Mis-filed? Move it')} ${scopeButton(item)}
      ${deed('lcDeleteItem', id, 'Delete', 'delete')}
    </div>
  </article>`;
}

function media(item: LettersItem): Html | null {
  const file = _photoSrc(item.photo);
  if (file)
    return html`<button class="media" data-do="lcView" data-id="${item.id}" aria-label="View">
      ${pictureIn(file, '')}
    </button>`;
  const where = isPhotoOnItsWay(item) ? 'on its way' : photoElsewhere(item) && `on ${photoElsewhere(item)}`;
  return where
    ? html`<div class="media">
        <span class="no-picture"
          ><span>📷 photo<br />${where}</span></span
        >
      </div>`
    : null;
}

function scopeButton(item: LettersItem): Html {
  const [label, title] = !isShared(item)
    ? ['🔒 Private', hidingWords('Private to you', item)]
    : _lcFolderPrivate(item.folderId)
      ? ['🔒 Private folder', 'Private, like the folder that it is in']
      : [
          sharedRecordWords('👪 Shared', item),
          sharedRecordWords(hidingWords('Shared with co-parent', item), item),
        ];
  return deed('lcToggleItemScope', item.id, label, '', title);
}

function deed(action: string, id: string, label: string, className = '', title?: string): Html {
  return html`<button
    class="${className}"
    data-do="${action}"
    data-id="${id}"
    ${title && html`title="${title}"`}
  >
    ${label}
  </button>`;
}

/** By whole signs: half of an emoji shows as a question mark. */
function excerpt(text: string): string {
  const signs = Array.from(text.slice(0, 2 * EXCERPT + 2));
  return signs.length > EXCERPT ? `${signs.slice(0, EXCERPT).join('')}…` : text;
}
