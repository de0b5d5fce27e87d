// What the messages above the views lead to.

declare module '../core/hooks' {
  interface Hooks {
    /** The form for a new letter, with this child chosen. */
    openLetterModal(kidId: string): void;
    /** Builds the newsletter of the month that its view shows. */
    buildNewsletter(): void | Promise<void>;
    /** A card for a contact's birthday. */
    birthdayMemory(personId: string): void | Promise<void>;
    /** The quick dose form, with the keyboard in its medicine field. */
    openHealthMed(): void;
    /** A parent has turned to what lies below: the message there goes with its room. */
    leaveMessage(): void;
    openEmailSetup(): void | Promise<void>;
    openPeople(): void;
  }
}

export {};
