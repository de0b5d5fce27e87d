import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface DialogsArea {}

export const dialogs = area<DialogsArea>()({});
