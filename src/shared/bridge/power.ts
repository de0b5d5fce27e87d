import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface PowerArea {}

export const power = area<PowerArea>()({});
