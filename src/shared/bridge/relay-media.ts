import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface RelayMediaArea {}

export const relayMedia = area<RelayMediaArea>()({});
