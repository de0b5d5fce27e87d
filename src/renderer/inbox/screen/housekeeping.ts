// Mail that nobody dealt with leaves the inbox after 30 days. What was filed or done stays for good, and so does what relatives
// wrote back: a parent may have read it there, and never thought of saving it.

import type { InboxItem, Milliseconds } from '../../../shared/document';
import { _senderEmail } from '../../../shared/mail-text';
import { toast } from '../../core/basics';
import { state } from '../../core/state';
import { peopleWithEmail } from '../../people/contacts';
import { hasHeardFamily } from '../heard';
import { _inboxHandled, isWaiting, REPLY } from '../item';
import { removeMail } from './dealt-with';
import { drawInbox } from './record';

const DAY_MS = 24 * 60 * 60 * 1000;
const LAST_PASS = 'kh-inbox-housekeep-at';
/** How the newsletter's subject ends: "The Family — December 2026". */
const NEWSLETTER = / — [A-Z][a-z]+ \d{4}\s*$/;

/** Once a day on each computer. Answers how many e-mails it deleted. */
export async function _inboxHousekeep(now: Milliseconds = Date.now()): Promise<number> {
  // A parent may have taken an old e-mail back while this computer was away.
  if (Math.abs(now - lastPass()) < DAY_MS || !hasHeardFamily()) return 0;
  // First of all: drawing the inbox begins a pass, and a pass ends by drawing it.
  noteThePass(now);
  // This computer's clock may be a month ahead, for a child's game, and what goes is gone for the whole family.
  const time = _inboxStaleIds(state.inbox, now).length ? await kinhaven.relay.time() : null;
  const stale = new Set(time === null ? [] : _inboxStaleIds(state.inbox, time));
  const gone = stale.size;
  if (!gone) return 0;
  const old = state.inbox.filter(({ id }) => stale.has(id));
  if (!(await removeMail(old, { isOld: true, draw: drawInbox }))) return 0;
  const emails = gone === 1 ? '1 old email' : `${gone} old emails`;
  toast(`${emails} tidied away — the inbox keeps mail for 30 days`);
  return gone;
}

/**
 * By the age of the e-mail itself: its absence from the relay says nothing. One that a parent took back into the inbox has
 * its days from then on.
 */
export function _inboxStaleIds(inbox: readonly InboxItem[], now: Milliseconds): string[] {
  const isOver = (item: InboxItem): boolean =>
    !_inboxHandled(item) && !isWaiting(item, now) && !isOfRelative(item);
  return inbox.filter((item) => item.id && isOver(item)).map(({ id }) => id);
}

/**
 * By the relay's mark, or an answer of a contact, also by the newsletter's button for comments. Schools and shops write "Re:" as
 * well. Who answers the newsletter itself may have left the contacts since: a great-aunt's letters outlive her.
 */
function isOfRelative({ isReply, subject = '', from }: InboxItem): boolean {
  const isAnswer = REPLY.test(subject) || subject.startsWith('Comment on ');
  const isKnown = NEWSLETTER.test(subject) || peopleWithEmail(_senderEmail(from)).length > 0;
  return !!isReply || (isAnswer && isKnown);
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
