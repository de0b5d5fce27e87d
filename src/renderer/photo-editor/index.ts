// What the photo editor brings to the page.

import { actions, withId } from '../core/actions';
import { provide } from '../core/hooks';
import * as editor from './editor';
import { editMomentPhoto, revertMomentPhoto } from './moment-photo';
import './photo-editor.css';

declare module '../core/hooks' {
  interface Hooks {
    /** Edits a picture that a form holds; null when it was cancelled or left as it was. */
    _editPickedDataUrl(source: string): Promise<string | null>;
  }
}

export function photoEditor(): void {
  const { openPhotoEditor, _editPickedDataUrl } = editor;
  provide({ openPhotoEditor, _editPickedDataUrl });
  actions({
    editMomentPhoto: withId(editMomentPhoto),
    revertMomentPhoto: withId(revertMomentPhoto),
    _peSetTool: withId(editor._peSetTool),
    _peSlide: (field) => editor._peSlide((field as HTMLInputElement).valueAsNumber),
    _peRotate: editor._peRotate,
    _peResetAll: editor._peResetAll,
    _peSave: editor._peSave,
  });
}
