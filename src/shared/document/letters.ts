import type { Milliseconds, PhotoField, Role, SenderRole, Scope } from './common';
import type { Moment } from './moment';

/** Folders of letters form a tree. One that is private keeps everything below it private. */
export interface LettersFolder {
  id: string;
  name?: string;
  /** Null at the top. */
  parentId?: string | null;
  scope?: Scope;
  createdAt?: Milliseconds;
  updatedAt?: Milliseconds;
  owner?: SenderRole;
}

export interface LettersItem {
  id: string;
  kind?: 'letter' | 'card';
  folderId?: string | null;
  from?: string;
  kidId?: string | null;
  occasion?: string;
  subject?: string;
  text?: string;
  photo?: PhotoField;
  /** A phone's photo that is on the relay and hasn't come home yet. */
  _photoRef?: Moment['_photoRef'];
  /** When a parent last picked a photo on a computer, and whose that was, or took it out (`by` nobody). */
  photoChosen?: { at: Milliseconds; by?: Role };
  scope?: Scope;
  createdAt?: Milliseconds;
  updatedAt?: Milliseconds;
  owner?: SenderRole;
}

export interface LettersCards {
  folders: { [id: string]: LettersFolder };
  items: { [id: string]: LettersItem };
  /** The older form, a group of letters for each sender; `ensureLettersCards` turns it into folders. */
  letters?: { [sender: string]: OldLettersGroup };
  _migrated?: boolean;
}

export interface OldLettersGroup {
  name?: string;
  items?: OldLetter[];
}

export interface OldLetter {
  id: string;
  senderId?: string;
  kidId?: string | null;
  subject?: string;
  text?: string;
  photo?: PhotoField;
  scope?: Scope;
  createdAt?: Milliseconds;
  updatedAt?: Milliseconds;
}
