// What the parts of the inbox ask of each other by name: rules and records know no screen.

declare module '../core/hooks' {
  interface Hooks {
    /** Shows what was made of the open e-mail, read anew where that is needed. */
    allowKinhavenSuggestFromModal(): void | Promise<void>;
    /** Draws the family's trusted senders again, while they are on screen. */
    renderAllowlist(): void;
  }
}

export {};
