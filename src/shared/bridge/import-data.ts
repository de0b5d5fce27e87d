import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface ImportDataArea {}

export const importData = area<ImportDataArea>()({});
