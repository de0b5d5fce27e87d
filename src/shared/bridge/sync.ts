import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface SyncArea {}

export const sync = area<SyncArea>()({});
