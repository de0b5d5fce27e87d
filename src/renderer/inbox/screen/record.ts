// The e-mail behind a control, and how a change to it is kept.

import type { InboxItem } from '../../../shared/document';
import { $ } from '../../core/basics';
import { call } from '../../core/hooks';
import { state } from '../../core/state';
import { refresh } from '../../core/views';
import { keepMail, type MailChange } from '../change';

/** It may be gone since the control was drawn. */
export function itemById(id: string): InboxItem | undefined {
  return state.inbox.find((item) => item.id === id);
}

/** Its card, while the inbox shows it. */
export function cardOf(id: string): Element | null {
  return state.view === 'inbox'
    ? ($('inboxFeed')?.querySelector(`[data-key="${CSS.escape(id)}"]`) ?? null)
    : null;
}

/** For what the parent sees happen. Only a disk that refuses it is worth a message. */
export function keepSilently(change: MailChange = {}): Promise<boolean> {
  return keepMail({ draw: drawInbox, say: '', ...change });
}

/** The window stays where it is: left to itself it would go along with the card at its top, to wherever that moves. */
export function drawInbox(): void {
  const page = $('mainview');
  const top = page?.scrollTop ?? 0;
  refresh('inbox');
  if (page) page.scrollTop = top;
}

/** Another e-mail may have been opened meanwhile. */
export function drawSuggestion(item: InboxItem): void {
  if (call('openInboxItem') === item) call('renderSuggestion', item);
}
