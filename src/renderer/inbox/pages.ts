// When the long texts of the family's mail go into their own files, when those go, and what comes back where the disk has lost
// one: the relay still has it for a while.

import type { InboxItem } from '../../shared/document';
import { call } from '../core/hooks';
import { wordsOfMail } from '../../shared/mail-text';
import { toast } from '../core/basics';
import { bringPages, isLost, keepPages } from '../core/records/mail-pages';
import { saveInbox, state } from '../core/state';
import { refresh } from '../core/views';
import { analyzeEmail } from './analysis';
import { _inboxHandled } from './item';
import { listMailbox, type ListedEmail } from './listing';
import { mailboxAccess } from './relay-mailbox';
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

/**
 * Whoever makes something of what an e-mail says waits for this. Answers false while its words can't be had; the parent has
 * heard so.
 */
export async function bringWords(item: InboxItem): Promise<boolean> {
  await bringPages(item);
  if (!isLost(item) || (await takeFromRelay(item)) !== null || wordsOfMail(item)) return true;
  toast('The text of this email can’t be read from this computer’s disk. Go online and try again.');
  return false;
}

/** Answers whether the relay still has it; null while it can't be asked. */
export async function takeFromRelay(item: InboxItem): Promise<boolean | null> {
  const access = await mailboxAccess().catch(() => null);
  const newest = access && (await listMailbox(access, 1).catch(() => null));
  const listing = newest && (await listMailbox(access, newest.total).catch(() => null));
  if (!listing) return null;
  const entry = listing.emails.find(({ id }) => id === item.relayId);
  return !!entry && takeBack(item, entry);
}

/** What the disk has lost of an e-mail that the relay lists. Answers whether there was anything. */
export async function takeBack(item: InboxItem, { html }: ListedEmail): Promise<boolean> {
  await bringPages(item);
  if (!isLost(item)) return false;
  item.html ??= html;
  // Its attachments are read again like those of new mail.
  if (item.attText === undefined) Object.assign(item, { attText: '', _attTried: 0 });
  // What was read without it is worth nothing.
  Object.assign(item, { suggestion: null, _propsV: undefined });
  await analyzeEmail(item).catch((error: unknown) =>
    console.warn('An e-mail that is back waits to be read:', error),
  );
  void saveInbox();
  refresh('inbox');
  return true;
}
