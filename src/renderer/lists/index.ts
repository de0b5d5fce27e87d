// What the family's lists bring to the page.

import { actions, withId } from '../core/actions';
import { keepAtClose } from '../core/forms/closing';
import { provide } from '../core/hooks';
import { view } from '../core/views';
import * as custom from './custom';
import { addCustomListItem } from './custom-view';
import './lists.css';
import * as notes from './notes';
import { addNote, keepWritten, noteKey, noteLeft, noteTyped } from './notes-view';
import * as shopping from './shopping';
import { addShopItem, openShopCat } from './shopping-view';
import * as todo from './todo';
import { addTodoItem, markUnset, setTodoAddColor } from './todo-view';
import { followEntry, tellWhatIsFollowed } from './todo-entry';
import { renderLists, setListsTab } from './view';
import * as wishlist from './wishlist';
import {
  _wishlistDismissIntroDesk,
  addWishlistItem,
  openWishlist,
  renderWishlistView,
} from './wishlist-view';

declare module '../core/hooks' {
  interface Hooks {
    /** Opens a tab of the Lists view: `todo`, `shopping`, `notes` or a custom list's id. */
    setListsTab(tab: string): void;
  }
}

export function lists(): void {
  const { toggleTodoItem, editTodoItem, deleteTodoItem } = todo;
  view('lists', renderLists);
  view('wishlist', renderWishlistView);
  keepAtClose(keepWritten);
  provide({
    calEventRevised: followEntry,
    calEventGoes: tellWhatIsFollowed,
    setListsTab,
    toggleTodoItem,
    editTodoItem,
    deleteTodoItem,
  });
  actions({
    setListsTab: withId(setListsTab),
    addTodoItem,
    todoDetail: markUnset,
    setTodoAddColor: (swatch) => setTodoAddColor(swatch.dataset['id'] ?? '', swatch),
    toggleTodo: withId(todo.toggleTodo),
    cycleTodoColor: withId(todo.cycleTodoColor),
    deleteTodo: withId(todo.deleteTodo),
  });
  actions({
    openShopCat: withId(openShopCat),
    newShopCat: shopping.newShopCat,
    addShopItem,
    toggleShop: withId(shopping.toggleShop),
    deleteShop: withId(shopping.deleteShop),
    clearShopGot: withId(shopping.clearShopGot),
    deleteShopCat: withId(shopping.deleteShopCat),
    toggleShopCatScope: withId(shopping.toggleShopCatScope),
  });
  actions({
    addNote,
    noteKey,
    noteTyped: (field) => noteTyped(field as HTMLTextAreaElement),
    noteLeft: (field) => noteLeft(field as HTMLTextAreaElement),
    deleteNote: withId(notes.deleteNote),
    toggleNoteScope: withId(notes.toggleNoteScope),
    noteToCalendar: withId(notes.noteToCalendar),
  });
  actions({
    openNewCustomListModal: custom.openNewCustomListModal,
    addCustomListItem,
    deleteCustomListItem: withId(custom.deleteCustomListItem),
    deleteCustomList: withId(custom.deleteCustomList),
  });
  actions({
    openWishlist: withId(openWishlist),
    newWishlistList: wishlist.newWishlistList,
    renameWishlistList: withId(wishlist.renameWishlistList),
    addWishlistMemberFolderDesk: withId(wishlist.addWishlistMemberFolderDesk),
    toggleWishlistScope: withId(wishlist.toggleWishlistScope),
    deleteWishlistList: withId(wishlist.deleteWishlistList),
    addWishlistItem,
    toggleWishlistItem: withId(wishlist.toggleWishlistItem),
    deleteWishlistItem: withId(wishlist.deleteWishlistItem),
    _wishlistDismissIntroDesk,
  });
}
