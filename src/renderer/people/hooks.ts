// What other features may ask of the family's people by name, and what the people's dialogs ask of them.

declare module '../core/hooks' {
  interface Hooks {
    /** A contact's profile. */
    openPerson(id: string): void;
    /** The code by which a phone comes into the family. */
    openPhone(): void | Promise<void>;
    /** Fills `pmCoParent`, the place of the second parent in the dialog of all contacts. */
    _renderPmCoParent(): void;
  }
}

export {};
