// What this feature asks of others by name.

import type {} from '../shell/hooks';

declare module '../core/hooks' {
  interface Hooks {
    openReplyModal(monthYear: string, kidId: string): void;
    toggleNewsletterSubscriber(email: string, receives: boolean): void;
  }
}
