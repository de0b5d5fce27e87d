import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface RelayOutboxArea {}

export const relayOutbox = area<RelayOutboxArea>()({});
