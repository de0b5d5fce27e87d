import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface BackupArea {}

export const backup = area<BackupArea>()({});
