import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface SnapRunArea {}

export const snapRun = area<SnapRunArea>()({});
