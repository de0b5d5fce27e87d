import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface SnapWindowArea {}

export const snapWindow = area<SnapWindowArea>()({});
