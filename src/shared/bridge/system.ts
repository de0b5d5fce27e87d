import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface SystemArea {}

export const system = area<SystemArea>()({});
