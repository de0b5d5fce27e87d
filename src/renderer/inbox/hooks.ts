// What the parts of the inbox ask of each other by name: rules and records know no screen.

import type { InboxItem } from '../../shared/document';
import type { Html } from '../core/markup';
import type { Choices } from './mail/filing-controls';

declare module '../core/hooks' {
  interface Hooks {
    /** Shows what was made of the open e-mail, read anew where that is needed. */
    allowKinhavenSuggestFromModal(): void | Promise<void>;
    /** Draws the family's trusted senders again, while they are on screen. */
    renderAllowlist(): void;
    /** Has the relay let in these, or else whoever may write by what stands among the contacts. */
    letWritersIn(writers?: string[]): Promise<void>;
    /** Has the relay let some in, and others no longer, since a parent has just said so. */
    changeWriters(started: readonly string[], stopped: readonly string[]): Promise<void>;

    // What an e-mail's card leads to.
    /** Opens an e-mail together with what is suggested for it. */
    allowKinhavenSuggest(id: string): void | Promise<void>;
    /** Files an e-mail as its control says, or as a parent has chosen beside it, or by its suggestion. */
    fileEmailInKinhaven(id: string, said?: Choices): void | Promise<void>;
    /** Files an e-mail at once: into this folder, or else where its sender's mail usually goes. */
    quickFile(id: string, folderId?: string): void | Promise<void>;
    /** Offers to keep the recipe that an e-mail holds; nothing for any other e-mail. */
    _khDeskRecipeBanner(item: InboxItem): Html | null | undefined;
    /** Reads the shared pages that e-mails link to. Each drawing of the inbox starts it. */
    _backfillShareText(): void | Promise<void>;

    /** Files of filed e-mails that the relay couldn't give so far. */
    fetchLateFiles(): Promise<void>;
  }
}
