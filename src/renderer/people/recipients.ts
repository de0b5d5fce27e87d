// Who gets the family newsletter.

import type { Person } from '../../shared/document';
import { state } from '../core/state';

/** What can't be an address would keep the mail from all others. */
export function newsletterRecipientContacts(): Person[] {
  return state.people.filter(({ canReceive, email }) => canReceive && email?.includes('@'));
}

export function getNewsletterSubscribers(): string[] {
  return newsletterRecipientContacts().map(({ email = '' }) => email);
}
