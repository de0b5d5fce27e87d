// What the family's people bring to the page.

import { provide } from '../core/hooks';
import { migrateSubscribersToContacts, toggleNewsletterSubscriber } from './subscribers';

export function people(): void {
  provide({ migrateSubscribersToContacts, toggleNewsletterSubscriber });
}
