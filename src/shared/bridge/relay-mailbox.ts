import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface RelayMailboxArea {}

export const relayMailbox = area<RelayMailboxArea>()({});
