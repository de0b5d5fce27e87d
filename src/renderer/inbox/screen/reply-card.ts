// A reply: a letter to the family, which it may want to keep.

import type { InboxItem } from '../../../shared/document';
import { wordsOfMail } from '../../../shared/mail-text';
import { html, type Html } from '../../core/markup';
import { state } from '../../core/state';
import { deed, startOf, unreadDot, whoLine } from './card-parts';
import { leadTo } from './email-card';
import { letterOf } from './reply';

const BODY = 800;

export function renderReplyCard(item: InboxItem, sender: Html, time: string, isRead: boolean): Html {
  const { id, subject } = item;
  const words = wordsOfMail(item);
  const whose = letterOf(item)?.kidId;
  return html`<article class="card mail reply ${!isRead && 'unread'}" data-key="${id}" tabindex="-1">
    ${whoLine(html`💌 reply`, html`${!isRead && unreadDot()}${sender}`, time)}
    <h3>${subject}</h3>
    ${
      words
        ? html`<p class="caption">${startOf(words, BODY, '…')}</p>`
        : html`<p class="quiet">No readable text in this reply.</p>`
    }
    <div class="row" data-key="deeds">
      <select id="replyKid-${id}" class="field" aria-label="Whose letter is it?">
        <option value="">👪 The family</option>
        ${state.family.map((each) => html`<option value="${each.id}" ${each.id === whose && 'selected'}>${each.name}</option>`)}
      </select>
      ${deed('saveInboxReplyAsLetter', id, '💌 Save to Letters & Cards')}
      ${leadTo('openEmailModal', id, '👁 View')}
      <div class="row">${deed('deleteInboxItem', id, '🗑 Delete', { look: 'bad' })}</div>
    </div>
  </article>`;
}
