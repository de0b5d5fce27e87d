import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface UpdaterArea {}

export const updater = area<UpdaterArea>()({});
