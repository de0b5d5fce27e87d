import type { Milliseconds, PhotoField, Role } from './common';
import type { Item } from './lists';
import type { Moment } from './moment';

/** Folders of letters form a tree. One that is private keeps everything below it private. */
export interface LettersFolder extends Item {
  name?: string;
  /** Null at the top. */
  parentId?: string | null;
}

export interface LettersItem extends Item {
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
}

export interface LettersCards {
  folders: { [id: string]: LettersFolder };
  items: { [id: string]: LettersItem };
  /** The older form, a group of letters for each sender; `ensureLettersCards` turns it into folders. */
  letters?: { [sender: string]: { name?: string; items?: (LettersItem & { senderId?: string })[] } };
  _migrated?: boolean;
}
