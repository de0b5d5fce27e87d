// Which card an e-mail gets.

import type { InboxItem } from '../../../shared/document';
import { fmtWhen } from '../../core/dates';
import { html, type Html } from '../../core/markup';
import { _inboxHandled, _isReplyInboxItem } from '../item';
import { _emailReadDesk } from '../triage';
import { getContactName } from './contacts';
import { emailCard } from './email-card';
import { renderHandledCard } from './handled-card';
import { renderReplyCard } from './reply-card';

export function renderInboxCard(item: InboxItem): Html {
  const sender = html`<b title="${item.from}">${getContactName(item.from)}</b>`;
  const time = fmtWhen(item.date ?? '');
  if (_inboxHandled(item)) return renderHandledCard(item, sender, time);
  const draw = _isReplyInboxItem(item) ? renderReplyCard : emailCard;
  return draw(item, sender, time, _emailReadDesk(item));
}
