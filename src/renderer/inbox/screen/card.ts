// Which card an e-mail gets.

import type { InboxItem } from '../../../shared/document';
import { fmtWhen } from '../../core/dates';
import { html, type Html } from '../../core/markup';
import { _inboxHandled, _isReplyInboxItem, isWaiting } from '../item';
import { _emailReadDesk } from '../triage';
import { getContactName } from './contacts';
import { emailCard } from './email-card';
import { renderHandledCard } from './handled-card';
import { renderReplyCard } from './reply-card';

export function renderInboxCard(item: InboxItem): Html {
  const sender = html`<b title="${item.from}">${getContactName(item.from)}</b>`;
  const time = fmtWhen(item.date ?? '');
  if (_inboxHandled(item)) return renderHandledCard(item, sender, time);
  const isRead = _emailReadDesk(item);
  // An old answer isn't counted as new any more, and its card has no button to mark it read.
  if (_isReplyInboxItem(item)) return renderReplyCard(item, sender, time, isRead || !isWaiting(item));
  return emailCard(item, sender, time, isRead);
}
