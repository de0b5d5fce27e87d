import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface ApiArea {}

export const api = area<ApiArea>()({});
