// When the long texts of the family's mail go into their own files, and when those go.

import type { InboxItem } from '../../shared/document';
import { call } from '../core/hooks';
import { bringPages, keepPages } from '../core/mail-pages';
import { saveInbox, state } from '../core/state';
import { refresh } from '../core/views';
import { _inboxHandled } from './item';
import { putAside } from './triage-fold';

let settled = Promise.resolve();

/** After the start, after each check, and once an e-mail was deleted. One run follows the other. */
export function settlePages(): Promise<void> {
  settled = settled.then(settle).catch((error: unknown) => console.error('Mail stays where it was:', error));
  return settled;
}

async function settle(): Promise<void> {
  const isDone = (item: InboxItem): boolean => _inboxHandled(item) && item !== call('openInboxItem');
  if (await keepPages(state.inbox, isDone)) await saveInbox();
  await kinhaven.mailPages.keepOnly([...state.inbox, ...putAside].map(({ id }) => id));
}

/** The cards tell what an e-mail says. Each drawing of the inbox asks. */
export async function bringWaiting(): Promise<void> {
  if (await bringPages(...state.inbox.filter((item) => !_inboxHandled(item)))) refresh('inbox');
}
