import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface MobileArea {}

export const mobile = area<MobileArea>()({});
