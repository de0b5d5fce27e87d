import type { Result } from '../result';
import { area, request } from './table';

export interface DialogsArea {
  /** Lets a parent choose the folder where the family's photos live, and counts the photos in it. */
  pickFolder(): Promise<Result<{ folder: string; imageCount: number }>>;
}

export const dialogs = area<DialogsArea>()({
  pickFolder: request('dialog:pick-folder'),
});
