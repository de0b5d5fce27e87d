// An e-mail that was filed or marked as done: where it went, and the way back.

import type { InboxItem } from '../../../shared/document';
import { html, type Html } from '../../core/markup';
import { folderById } from '../../sharing/folders';
import { filedMoment, folderOfMail } from '../where-filed';
import { bin, deed, whoLine } from './card-parts';

export function renderHandledCard(item: InboxItem, sender: Html, time: string): Html {
  const { id, subject, folderId, folderName } = item;
  const isFiled = item.filed === true || item.status === 'filed';
  const moment = isFiled && folderId ? filedMoment(item) : undefined;
  const folder =
    isFiled && folderId ? folderById(moment ? moment.folderId || 'timeline' : folderId) : undefined;
  const named = folder ?? (isFiled ? folderOfMail(item) : undefined);
  const place = named ? `${named.icon || '📁'} ${named.name}` : folderName || 'a folder';
  return html`<article class="card mail handled ${isFiled && 'filed'}" data-key="${id}" tabindex="-1">
    ${whoLine(html`${isFiled ? '✓ filed' : '✓ done'}`, sender, time)}
    <div>
      <h3>${subject || '(no subject)'}</h3>
      <p class="small quiet">
        ${isFiled ? `Filed in ${place}` : 'Marked done — no longer in your active inbox'}
      </p>
    </div>
    <div class="row">
      ${
        folder &&
        html`<button
          class="button small"
          data-do="openMailFolder"
          data-folder="${folder.id}"
          data-moment="${moment?.id}"
        >
          📂 Open folder
        </button>`
      }
      ${deed('reopenInbox', id, '↩ Reopen', { look: 'bare', hint: 'Move back to the active inbox' })}
      ${bin(id)}
    </div>
  </article>`;
}
