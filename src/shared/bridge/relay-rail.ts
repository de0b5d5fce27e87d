import type { Failure } from '../result';
import { area } from './table';

/** The family's archive machine was asked to manage the account. */
export interface ArchiveRefusal extends Failure {
  archiveOnly: true;
  error: string;
}

// oxlint-disable-next-line typescript/no-empty-object-type
export interface RelayRailArea {}

export const relayRail = area<RelayRailArea>()({});
