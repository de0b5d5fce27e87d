import type { Milliseconds } from './common';

/** Where the family files mail from one address. */
export interface SenderRule {
  id: string;
  /** Lower case; the rule's key. */
  email: string;
  folderId: string;
  folderName: string;
  /** A child's name, or null for the whole family. */
  child: string | null;
  /** Who may be called otherwise by now. Phones don't tell. */
  childId?: string;
  /** How many times in a row the sender was filed into this folder. */
  hitCount: number;
  source: 'learned';
  createdAt: Milliseconds;
  /** The latest writer wins. */
  updatedAt: Milliseconds;
  lastUsed: Milliseconds;
}

export interface Memory {
  senderRules: { [email: string]: SenderRule };
}
