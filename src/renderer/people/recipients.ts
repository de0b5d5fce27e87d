// Who gets the family newsletter.

import type { Person } from '../../shared/document';
import { state } from '../core/state';

/** What can't be an address would keep the mail from all others. */
export function newsletterRecipientContacts(): Person[] {
  return state.people.filter(({ canReceive, email }) => canReceive && email?.includes('@'));
}

/**
 * To call before contacts change. What it answers names after that who isn't on the newsletter any more: the old address of
 * somebody who has another one now.
 */
export function watchSubscribers(): () => string[] {
  const before = namesByAddress();
  return () => {
    const now = namesByAddress();
    const stay = new Set(now.values());
    const left = [...before].filter(([address]) => !now.has(address));
    return left.map(([address, name]) => (stay.has(name) ? address : name));
  };
}

function namesByAddress(): Map<string, string> {
  return new Map(
    newsletterRecipientContacts().map(({ name, email = '' }) => [email.trim().toLowerCase(), name || email]),
  );
}

export function getNewsletterSubscribers(): string[] {
  return newsletterRecipientContacts().map(({ email = '' }) => email);
}
