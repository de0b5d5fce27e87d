// What the family's letters and cards bring to the page.

import { actions, withId } from '../core/actions';
import { provide } from '../core/hooks';
import { view } from '../core/views';
import * as editor from './editor';
import * as folders from './folders';
import './letters.css';
import { lcMoveItem, moveLetterTo } from './move';
import { lcOpenPhoto, lcView } from './opened';
import { openReplyModal, sendReply } from './reply';
import { lcDeleteItem, lcToggleItemScope } from './store';
import { lcGo, renderLetters } from './view';

declare module '../core/hooks' {
  interface Hooks {
    /** Opens a letter or card to be read. */
    lcView(itemId: string): void;
  }
}

export function letters(): void {
  view('letters', renderLetters);
  provide({ lcView, openLetterModal: editor.openLetterModal, openReplyModal });
  actions({
    lcGo: withId((id) => lcGo(id || null)),
    lcNewFolder: folders.lcNewFolder,
    lcRenameFolder: withId(folders.lcRenameFolder),
    lcDeleteFolder: withId(folders.lcDeleteFolder),
    lcToggleFolderScope: withId(folders.lcToggleFolderScope),
  });
  actions({
    openWriteLetterModal: editor.openWriteLetterModal,
    lcAddItem: ({ dataset }) => editor.lcAddItem(dataset['kind']),
    lcEditItem: withId((id) => editor.lcAddItem(undefined, id)),
    lcSetKind: withId(editor.lcSetKind),
    lcPickPhoto: editor.lcPickPhoto,
    lcRemovePhoto: editor.lcRemovePhoto,
    lcToggleModalScope: editor.lcToggleModalScope,
    lcSaveItem: editor.lcSaveItem,
  });
  actions({
    lcView: withId(lcView),
    lcOpenPhoto: withId(lcOpenPhoto),
    lcMoveItem: withId(lcMoveItem),
    moveLetterTo: withId(moveLetterTo),
    lcToggleItemScope: withId(lcToggleItemScope),
    lcDeleteItem: withId(lcDeleteItem),
    sendReply,
  });
}
