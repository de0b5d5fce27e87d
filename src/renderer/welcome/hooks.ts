// What this feature asks of others by name.

declare module '../core/hooks' {
  interface Hooks {
    openReplyModal(monthYear: string, kidId: string): void;
    toggleNewsletterSubscriber(email: string, receives: boolean): void | Promise<void>;
  }
}

export {};
