// What the drawings gallery brings to the page.

import { actions, withId } from '../core/actions';
import { provide } from '../core/hooks';
import { view } from '../core/views';
import { addDrawings, galDragLeave, galDragOver, galDrop } from './add';
import './gallery.css';
import { deleteDrawing, moveDrawingToFolder, openDrawing, saveDrawing } from './lightbox';
import { chooseGalleryTab, renderGallery, showPicture } from './view';

declare module '../core/hooks' {
  interface Hooks {
    addDrawings(): Promise<void>;
    openDrawing(momentId: string): void;
    showPicture(momentId: string): void;
  }
}

export function gallery(): void {
  view('gallery', renderGallery);
  provide({ addDrawings, openDrawing, showPicture });
  actions({
    chooseGalleryTab: withId(chooseGalleryTab),
    addDrawings,
    galDragOver,
    galDragLeave,
    galDrop,
    openDrawing: withId(openDrawing),
    saveDrawing,
    moveDrawingToFolder,
    deleteDrawing,
  });
}
