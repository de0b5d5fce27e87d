// What Today leads to and asks for.

import type { InboxItem } from '../../shared/document';

declare module '../core/hooks' {
  interface Hooks {
    openEmailModal(id: string): void | Promise<void>;
    /** Deletes an e-mail that its suggestion calls safe to delete. */
    safeDeleteEmail(id: string): void | Promise<void>;
    /** Who an address belongs to, as the family knows them. */
    getContactName(address: string): string;
    /** Whether this parent has read the e-mail, here or on another device. */
    _emailReadDesk(item: InboxItem): boolean;
    /** A phone may have joined just now: the checklist looks at once, not when its ten minutes are over. */
    onboardLookAgain(): void;
  }
}
