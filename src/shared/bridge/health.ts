import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface HealthArea {}

export const health = area<HealthArea>()({});
