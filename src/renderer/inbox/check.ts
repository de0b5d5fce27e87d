// The check of the family's mailbox. The inbox outlives the relay's copies: an e-mail that is no longer listed stays, and
// only one that was dealt with on another device goes.

import type { InboxItem } from '../../shared/document';
import { toast, uid } from '../core/basics';
import { noteAccount } from '../core/family/family-account';
import { call } from '../core/hooks';
import { bringPages } from '../core/records/mail-pages';
import { saveConfig, saveInbox, state } from '../core/state';
import { _sync } from '../core/sync-state';
import { refresh, suggestAgain } from '../core/views';
import { NOT_SAVED } from '../sharing/change';
import { readAttachments } from './attachment-text';
import { showMailCheck } from './check-view';
import { tellOfAllDone } from './done';
import { hasHeardFamily } from './heard';
import { _emailKey, _inboxHandled, dismissEmail, mayLetGo, NO_SUBJECT } from './item';
import { _inboxSigOfDesk, ListingError, listMailbox, type ListedEmail, type Listing } from './listing';
import { takeBack } from './pages';
import { readDates } from './proposals';
import { processInboxAnalysisQueue } from './queue';
import { _assertEmailTombstone, type MailboxAccess } from './relay-mailbox';
import { _applyTriageToInboxDesk, putAside } from './triage-fold';

/** The newest e-mails that a check looks at first. */
const LISTED = 50;
/** How long the relay keeps an e-mail. */
const RELAY_KEEPS_MS = 30 * 24 * 60 * 60 * 1000;
const TURN_ON = 'Click the line at the bottom of the menu → Turn on Sync';
const LOCKED =
  'Your mail waits: Kinhaven can’t open this computer’s keychain. Click the line at the bottom of the menu';

/** What the last check found; blank before the first. */
export let _inboxSigDesk = '';
/** Whether e-mails that were dealt with elsewhere stay until the family is heard. */
export let doRemovalsWait = false;
export let _checkEmailBusy = false;

/** One at a time: two would bring in the same e-mail twice. A silent one is nobody's: it only speaks up when it fails. */
export async function checkEmail(silent = false): Promise<void> {
  if (_checkEmailBusy) return;
  _checkEmailBusy = true;
  void call('fetchInboxBlockedDesk');
  if (!silent) showMailCheck(true);
  try {
    const answer = await check();
    if (answer && !silent) toast(answer);
  } catch (error) {
    const { message } = error as Error;
    toast(error instanceof ListingError ? message : `Mail check error: ${message}`);
  } finally {
    _checkEmailBusy = false;
    showMailCheck(false);
    if (!state.inbox.length) refresh('inbox');
    void processInboxAnalysisQueue();
  }
}

/** Answers what a parent who asked for it hears. */
async function check(): Promise<string> {
  const access = await familyMailbox();
  const listing = await listMailbox(access, LISTED);
  const hasHeard = hasHeardFamily();
  _inboxSigDesk = _inboxSigOfDesk(listing);
  doRemovalsWait = !hasHeard && listing.deleted.length > 0;
  void call('fetchLateFiles');
  tellOfAllDone(listing, access);
  if (hasHeard) await dropDealtWith(listing);
  if (!listing.emails.length) return 'No new emails (check relay address)';

  const { config } = state;
  const added = await takeAll(listing, access);
  if (isCutOff(listing, added) && !config._olderMailWaits) {
    config._olderMailWaits = true;
    // Before they count as known.
    await saveConfig();
  }
  await keep(added);
  if (config._olderMailWaits) {
    const all = await listMailbox(access, listing.total);
    const older = await takeAll(all, access);
    await keep(older);
    added.push(...older);
    if (!isCutOff(all, older)) delete config._olderMailWaits;
    await saveConfig();
  }
  const waiting = added.filter((item) => state.inbox.includes(item) && !_inboxHandled(item)).length;
  if (!waiting) return 'No new emails';
  return `${waiting} new ${waiting === 1 ? 'email' : 'emails'} ready to review`;
}

async function takeAll(listing: Listing, access: MailboxAccess): Promise<InboxItem[]> {
  const added: InboxItem[] = [];
  for (const entry of listing.emails) {
    const item = await takeIn(entry, access);
    if (item) added.push(item);
  }
  await letGo(listing, access);
  return added;
}

/** Whether more came since the last check than the relay has listed: else the oldest of them would be known. */
function isCutOff({ emails, total }: Listing, added: readonly InboxItem[]): boolean {
  return total > emails.length && added.at(-1)?.relayId === emails.at(-1)?.id;
}

async function keep(added: readonly InboxItem[]): Promise<void> {
  if (!added.length) return;
  // What was done with it elsewhere may be known here before the e-mail is.
  _applyTriageToInboxDesk();
  const saved = await saveInbox();
  refresh('inbox');
  call('updateInboxBadge');
  suggestAgain('inbox');
  // The relay still has them, and so they come again after the next start.
  if (!saved) throw new ListingError(NOT_SAVED);
}

async function familyMailbox(): Promise<MailboxAccess> {
  const { ok, url, account, token } = await kinhaven.relay.getMetadata().catch((error: Error) => {
    throw new ListingError(`Failed to read email settings: ${error.message}`);
  });
  if (!ok) throw new ListingError('Email sync error — check settings');
  if (!url || !account) throw new ListingError(`Email sync not configured. ${TURN_ON}`);
  if (!token)
    throw new ListingError(_sync.relay.keystore ? LOCKED : `Email sync needs to be re-enabled. ${TURN_ON}`);
  // Mail to the address of another account would never be listed here.
  if (account.length > 8 && account !== state.config.accountId) {
    noteAccount(account);
    void saveConfig();
  }
  return { url, token };
}

/** E-mails that another device dealt with. One that was brought back into the inbox since then stays. */
async function dropDealtWith({ deleted }: Listing): Promise<void> {
  // First: it knows more than the relay, which tells of what was deleted and what was done alike.
  _applyTriageToInboxDesk();
  const ids = new Set(deleted);
  const gone = state.inbox.filter(
    (item) => item.relayId && ids.has(item.relayId) && !_inboxHandled(item) && !item.reopenedAt,
  );
  const { _isPutBack } = state.config;
  for (const item of gone) {
    dismissEmail(item);
    // On this very computer, as a rule, after the backup: the record of it is all that was lost.
    if (_isPutBack) Object.assign(item, { status: 'actioned', read: true });
    else putAside.add(item);
  }
  if (gone.length) {
    state.inbox = state.inbox.filter((item) => !putAside.has(item));
    refresh('inbox');
  }
  const saving = !gone.length || saveInbox();
  // On disk first: the next start would take those that were done for deleted.
  if (!_isPutBack || !(await saving)) return;
  delete state.config._isPutBack;
  void saveConfig();
}

/** Brings an e-mail in, unless it is here or was dealt with. */
async function takeIn(entry: ListedEmail, access: MailboxAccess): Promise<InboxItem | null> {
  const known = heldAs(entry);
  if (known && (await isSame(known, entry))) {
    // The relay wasn't reached when it was dealt with. What comes back is on disk by the next check.
    if (!(await takeBack(known, entry)) && isOver(known) && entry.id) _assertEmailTombstone(access, entry.id);
    return null;
  }
  // Some senders give all their e-mails one Message-ID.
  const messageId = known ? '' : entry.messageId;
  const key = _emailKey({ messageId, id: entry.id });
  if (!key) return null;
  if (state.dismissedEmails.includes(key)) {
    if (entry.id && mayLetGo({})) _assertEmailTombstone(access, entry.id);
    return null;
  }
  const item = itemOf({ ...entry, messageId });
  await readAttachments(item);
  readDates(item);
  state.inbox.unshift(item);
  return item;
}

function heldAs(entry: ListedEmail): InboxItem | undefined {
  const key = _emailKey(entry);
  return (
    state.inbox.find(({ relayId }) => !!relayId && relayId === entry.id) ??
    state.inbox.find((item) => _emailKey(item) === key)
  );
}

async function isSame(item: InboxItem, entry: ListedEmail): Promise<boolean> {
  const { relayId, from, text } = item;
  if (!relayId || relayId === entry.id) return true;
  if (from !== entry.from || text !== entry.text) return false;
  await bringPages(item);
  return item.html === entry.html;
}

function itemOf(entry: ListedEmail): InboxItem {
  const { id: relayId, from, subject, receivedAt, text, html, attachments, messageId, isReply } = entry;
  return {
    id: uid(),
    relayId,
    kind: 'email',
    from,
    fromName: from.split('@')[0] || 'Email',
    subject: subject || NO_SUBJECT,
    date: receivedAt || new Date().toISOString(),
    text,
    html,
    attachments,
    proposals: [],
    messageId,
    isReply,
    attText: '',
  };
}

function isOver(item: InboxItem): boolean {
  return _inboxHandled(item) && mayLetGo(item);
}

/** What was dealt with here while the relay couldn't be reached may lie behind the newest e-mails by now. */
async function letGo({ emails, deleted, total }: Listing, access: MailboxAccess): Promise<void> {
  if (total <= emails.length) return;
  const told = new Set([...deleted, ...emails.map(({ id }) => id)]);
  const since = Date.now() - RELAY_KEEPS_MS;
  const over = state.inbox.filter(
    (item) => item.relayId && !told.has(item.relayId) && isOver(item) && Date.parse(item.date ?? '') > since,
  );
  await bringPages(...over);
  for (const item of over) if (isOver(item)) _assertEmailTombstone(access, item.relayId!);
}
