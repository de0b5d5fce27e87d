// While a parent looks at the inbox, new mail shows by itself: a cheap look at the relay every ten seconds, and a full check
// only when something has changed there.

import { call } from '../core/hooks';
import { state } from '../core/state';
import { _checkEmailBusy, _inboxSigDesk, checkEmail, doRemovalsWait } from './check';
import { hasHeardFamily } from './heard';
import { _inboxSigOfDesk, listMailbox } from './listing';
import { mailboxAccess } from './relay-mailbox';

const EVERY_MS = 10_000;

export function watchMailbox(page: Window = window): void {
  page.setInterval(() => void _inboxTickDesk(), EVERY_MS);
  page.addEventListener('focus', () => {
    if (state.view !== 'inbox') return;
    void call('fetchInboxBlockedDesk');
    void _inboxTickDesk();
  });
}

/** Changes nothing by itself: one e-mail is no list of all. */
export async function _inboxTickDesk(): Promise<void> {
  if (_checkEmailBusy || state.view !== 'inbox' || !document.hasFocus() || !navigator.onLine) return;
  const seen = await _inboxPeekDesk();
  if (seen === null) return;
  if (seen !== _inboxSigDesk || (doRemovalsWait && hasHeardFamily())) await checkEmail(true);
}

/** Whoever opens the app for some minutes a week would never get what the relay keeps for a month. Being offline is no news then. */
export async function checkMailAtStart(): Promise<void> {
  if ((await _inboxPeekDesk()) !== null) await checkEmail(true);
}

/** Null when the relay can't be asked. */
export async function _inboxPeekDesk(): Promise<string | null> {
  try {
    const access = await mailboxAccess();
    return access && _inboxSigOfDesk(await listMailbox(access, 1));
  } catch {
    return null;
  }
}
