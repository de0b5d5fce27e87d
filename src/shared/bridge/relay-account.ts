import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface RelayAccountArea {}

export const relayAccount = area<RelayAccountArea>()({});
