import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface ClipboardArea {}

export const clipboard = area<ClipboardArea>()({});
