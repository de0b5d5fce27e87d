// Mail that nobody dealt with leaves the inbox after 30 days. What was filed or done stays for good. What relatives wrote counts as
// done by then: a parent may have read it there, and never thought of saving it.

import type { InboxItem, Milliseconds } from '../../../shared/document';
import { toast } from '../../core/basics';
import { state } from '../../core/state';
import { peopleWithEmail } from '../../people/contacts';
import { hasHeardFamily } from '../heard';
import { _inboxHandled, isWaiting, writerEmail } from '../item';
import { removeMail } from './dealt-with';
import { drawInbox } from './record';

const DAY_MS = 24 * 60 * 60 * 1000;
const LAST_PASS = 'kh-inbox-housekeep-at';

/** Once a day on each computer. Answers how many e-mails it deleted. */
export async function _inboxHousekeep(now: Milliseconds = Date.now()): Promise<number> {
  // A parent may have taken an old e-mail back while this computer was away.
  if (Math.abs(now - lastPass()) < DAY_MS || !hasHeardFamily()) return 0;
  // First of all: drawing the inbox begins a pass, and a pass ends by drawing it.
  noteThePass(now);
  // This computer's clock may be a month ahead, for a child's game, and what goes is gone for the whole family.
  const time = _inboxStaleIds(state.inbox, now).length ? await kinhaven.relay.time() : null;
  const stale = new Set(time === null ? [] : _inboxStaleIds(state.inbox, time));
  const old = state.inbox.filter(({ id }) => stale.has(id));
  if (!old.length) return 0;
  // The relay isn't told, or the other parent's computer would drop its own copy.
  for (const item of old.filter(isOfRelative))
    Object.assign(item, { status: 'actioned', read: true, keepOnRelay: true });
  const mail = old.filter((item) => !_inboxHandled(item));
  const gone = mail.length;
  if (!(await removeMail(mail, { isOld: true, draw: drawInbox })) || !gone) return 0;
  const emails = gone === 1 ? '1 old email' : `${gone} old emails`;
  toast(`${emails} tidied away — the inbox keeps mail for 30 days`);
  return gone;
}

/**
 * By the age of the e-mail itself: its absence from the relay says nothing. One that a parent took back into the inbox has
 * its days from then on.
 */
export function _inboxStaleIds(inbox: readonly InboxItem[], now: Milliseconds): string[] {
  return inbox.filter((item) => item.id && !_inboxHandled(item) && !isWaiting(item, now)).map(({ id }) => id);
}

/** An answer by the relay's mark, or from somebody who gets the newsletter: what they only pass on is somebody else's. */
function isOfRelative(item: InboxItem): boolean {
  return !!item.isReply || peopleWithEmail(writerEmail(item)).some(({ canReceive }) => canReceive);
}

function lastPass(): Milliseconds {
  try {
    return Number(localStorage.getItem(LAST_PASS)) || 0;
  } catch {
    return 0;
  }
}

function noteThePass(now: Milliseconds): void {
  try {
    localStorage.setItem(LAST_PASS, String(now));
  } catch {
    // The next drawing looks again.
  }
}
