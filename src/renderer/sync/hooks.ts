// What a sync pass asks of other features by name, and what it offers them.

import type { FileEmailOp, Newsletter, NewsletterItem } from '../../shared/document';
import type { Result } from '../../shared/result';

/** How far the family's archive has come up to its cloud. */
export interface CloudBacklog {
  previews: Backlog;
  originals: Backlog & {
    /** Photos and clips that stay on this computer because nobody else may see them. */
    keptHere: number;
  };
}

interface Backlog {
  /** -1 until the relay was first asked. */
  remaining: number;
  /** Files that can't be read and don't go up. */
  unreadable: number;
}

declare module '../core/hooks' {
  interface Hooks {
    openSync(mode?: 'relay'): void | Promise<void>;
    /**
     * Leads a computer that belongs to a family, and has no key to its account, back into it. Answers whether it had to;
     * `isStart` when the app has just opened.
     */
    askToLinkUp(isStart?: boolean): Promise<boolean>;

    /**
     * The snapshot's step of each pass over the relay: writes what the phones read when it is stale and this computer may,
     * and lets their media be shown and hidden. The pass doesn't wait for it.
     */
    snapshotStep(): Promise<void>;

    // Media. The pass waits for none of these.
    publishRecentMedia(): Promise<void>;
    publishRequestedThumbs(momentIds: readonly string[], options?: { refresh?: boolean }): Promise<void>;
    backfillArchiveProxies(): Promise<void>;
    backfillArchiveOriginals(): Promise<void>;
    cloudBacklog(): CloudBacklog;
    drainPhoneMedia(): Promise<void>;
    /** Whether every photo and clip is here that the family sent, as far as this computer may have it. */
    isEverythingHere(): boolean;
    /** How many of them are on their way here. */
    stillToCome(): number;
    /** Whether that is known: everything was asked for once since the page began. */
    hasAskedForAll(): boolean;
    /** Joins the phones' clips whose parts have all arrived. */
    _drainPendingVideos(): Promise<void>;
    /** Draws the state of the memories' download anew. */
    _snapHubRefresh(): void;

    // Inbox
    applyFileEmailOp(op: FileEmailOp): Promise<void>;
    /** Lays what the family did with its mail over the inbox of this computer. */
    _applyTriageToInboxDesk(): void | Promise<void>;

    // Newsletters
    sendArchivedNewsletter(
      issue: Newsletter,
    ): Promise<
      Result<{ sent?: number; /** What a parent is told of it; blank for nothing. */ leftOut?: string }>
    >;
    /** Asks once about what other devices have taken back of a newsletter that is scheduled. The pass doesn't wait for it. */
    askOfTakenBack(): Promise<void>;
    renderNewsletterHTML(page: {
      title: string;
      month?: string;
      year?: number | string;
      items: readonly NewsletterItem[];
      qr: string;
      code: string;
      commentTo: string;
    }): string;

    // Settings
    /** Asks the relay whether the co-parent's place is taken; `_cpSeatDesk` then knows. */
    _refreshCpSeat(): Promise<void>;
    /** Whether another parent is in this family; undefined while nobody knows. */
    isSeatTaken(): boolean | undefined;
    _cpSeatDesk(): { joined: boolean; hasSecret: boolean } | null;
  }
}
