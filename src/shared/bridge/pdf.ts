import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface PdfArea {}

export const pdf = area<PdfArea>()({});
