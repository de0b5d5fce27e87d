import { area } from './table';

// oxlint-disable-next-line typescript/no-empty-object-type
export interface RelayRailArea {}

export const relayRail = area<RelayRailArea>()({});
