// An e-mail that waits for the family: what it says in short, its dates, and where it can go.

import type { InboxItem } from '../../../shared/document';
import { wordsOfMail } from '../../../shared/mail-text';
import { call, type Hooks } from '../../core/hooks';
import { html, type Html } from '../../core/markup';
import { matchSenderRule } from '../../core/family/sender-rules';
import { writerEmail } from '../item';
import { calendarBanner } from './calendar-banner';
import { bin, deed, startOf, unreadDot, whoLine } from './card-parts';
import { proposalRows } from './proposal-rows';

const EXCERPT = 300;
/** How often a sender's mail must have gone into a folder before one press files the next there. */
const HABIT = 2;

export function emailCard(item: InboxItem, sender: Html, time: string, isRead: boolean): Html {
  const { id, subject, text = '', proposals, attachments } = item;
  const words = text.trim() && wordsOfMail(item);
  const hasCalendar = attachments?.some(({ name }) => /\.ics$/i.test(name ?? ''));
  return html`<article class="card mail ${!isRead && 'unread'}" data-key="${id}" tabindex="-1">
    ${whoLine(html`${!isRead && unreadDot()}📧 email`, sender, time)}
    <h3>${subject}</h3>
    ${words && html`<p class="excerpt prose quiet">${startOf(words, EXCERPT, '...')}</p>`}
    ${!proposals?.length && !hasCalendar && html`<p class="small quiet">No calendar dates found</p>`}
    ${hasCalendar && html`<p class="small quiet">📅 Open this email on your phone to add the dates of its calendar file</p>`}
    ${
      proposals?.some(({ dismissed }) => !dismissed) &&
      html`<p class="small quiet">Dates &amp; events found:</p>
        ${proposalRows(item)}`
    }
    ${call('_khDeskRecipeBanner', item)} ${calendarBanner(item)}
    <div class="row" data-key="deeds">
      ${quickFileButton(item)} ${leadTo('openEmailModal', id, '👁 View')}
      ${leadTo('allowKinhavenSuggest', id, '✨ Suggest')}
      <div class="row">
        ${deed('toggleRead', id, isRead ? 'Mark unread' : 'Mark read', {
          look: 'bare',
          hint: isRead ? 'Mark as unread' : 'Mark as read',
        })}
        ${deed('dismissInbox', id, 'Done', { look: 'bare', hint: 'Mark handled — moves to Filed & done' })}
        ${bin(id)}
      </div>
    </div>
  </article>`;
}

function quickFileButton(item: InboxItem): Html | null {
  const match = matchSenderRule(writerEmail(item));
  if (!match || (match.rule.hitCount ?? 0) < HABIT) return null;
  const { folder } = match;
  return leadTo('quickFile', item.id, `📥 File in ${folder.icon || '📁'} ${folder.name}`, {
    look: 'good',
    hint: 'You usually file mail from this sender here',
    folder: folder.id,
  });
}

export type Elsewhere = Extract<keyof Hooks, 'openEmailModal' | 'allowKinhavenSuggest' | 'quickFile'>;

export function leadTo(
  hook: Elsewhere,
  id: string,
  label: string,
  { look = '', hint = '', folder = '' } = {},
): Html | null {
  return html`<button
    class="button small ${look}"
    data-do="leadToMail"
    data-deed="${hook}"
    data-id="${id}"
    ${folder && html`data-folder="${folder}"`}
    ${hint && html`title="${hint}"`}
  >
    ${label}
  </button>`;
}
