// Who gets the family newsletter.

import type { Person } from '../../shared/document';
import { state } from '../core/state';

export function newsletterRecipientContacts(): Person[] {
  return state.people.filter(({ canReceive, email }) => canReceive && email);
}

export function getNewsletterSubscribers(): string[] {
  return newsletterRecipientContacts().map(({ email = '' }) => email);
}
