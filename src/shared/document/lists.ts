import type { DayText, Milliseconds, PhotoField, SenderRole, Scope, TimeText, Times } from './common';

/** What the lists and letters have in common. */
export interface Item {
  id: string;
  createdAt?: Milliseconds;
  /** The latest writer wins. */
  updatedAt?: Milliseconds;
  /** Stamped by the reducer on what arrives; never written here. */
  owner?: SenderRole;
  scope?: Scope;
}

/** A to-do list, shopping category, recipe folder or wishlist. */
export interface ListContainer extends Item {
  name?: string;
  icon?: string;
  purpose?: string;
  /** A private list keeps its items on this computer, whatever their own scope. */
  scope?: Scope;
}

export interface TodoItem extends Item {
  listId?: string;
  text?: string;
  /** Blank for none, like `time`. */
  due?: DayText;
  time?: TimeText;
  /** Blank for anyone, `admin`, `coparent` or `kid:` and a child's id. */
  who?: string;
  /** `red`, `yellow`, `green` or `white`, from important to not urgent. */
  color?: string;
  done?: boolean;
  doneAt?: Milliseconds;
  /** The calendar event that stands for the due date. */
  calEventId?: string | null;
  /**
   * What computers made it say, oldest first, and until when; the last is what it says since then. Who sends it whole may not
   * have heard of that, and a phone that changes it leaves this alone.
   */
  was?: { text: string; due: DayText; time: TimeText; color: string; at: Milliseconds }[];
  /** When its `words` and the `rest` were changed. Holds only while `words` is `updatedAt`; else both were changed at `updatedAt`. */
  _at?: Times;
}

export interface ShoppingItem extends Item {
  catId?: string;
  text?: string;
  /** In the basket. */
  done?: boolean;
  doneAt?: Milliseconds;
}

export interface NoteItem extends Item {
  text?: string;
  photo?: PhotoField;
}

export interface RecipeItem extends Item {
  listId?: string;
  text?: string;
  /** One ingredient a line. */
  ingredients?: string;
  /** One step a line. */
  method?: string;
  photo?: PhotoField;
  /** When a parent last took a photo out on a computer. A phone's blank one may only have had no room there. */
  photoOutAt?: Milliseconds;
  /** The photo's focal point in percent. */
  photoPos?: { x?: number; y?: number };
}

export interface WishlistItem extends Item {
  listId?: string;
  text?: string;
  note?: string;
  /** Bought. */
  done?: boolean;
  doneAt?: Milliseconds;
}

/** A list that stays on this computer. Its id is `custom-` and the time of its making. */
export interface CustomList {
  name: string;
  items: { id: string; text: string; createdAt?: Milliseconds; updatedAt?: Milliseconds }[];
  createdAt?: Milliseconds;
}

export interface Lists {
  todo: { lists: ListContainer[]; items: TodoItem[] };
  shopping: { cats: ListContainer[]; items: ShoppingItem[] };
  notes: { items: NoteItem[] };
  recipes: { lists: ListContainer[]; items: RecipeItem[] };
  wishlist: { lists: ListContainer[]; items: WishlistItem[] };
  custom: { [id: string]: CustomList };
  /** Of notes that were written into on this computer the lines that have stood there since (`lists/note-words`). Never leaves. */
  _written?: { [noteId: string]: Times };
}

/** The lists whose changes travel to the family's other devices. */
export interface SharedListItems {
  todo: TodoItem;
  shopping: ShoppingItem;
  notes: NoteItem;
  recipes: RecipeItem;
  wishlist: WishlistItem;
}
