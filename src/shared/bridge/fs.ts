import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface FsArea {}

export const fs = area<FsArea>()({});
