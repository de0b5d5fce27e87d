import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface ArchiveArea {}

export const archive = area<ArchiveArea>()({});
