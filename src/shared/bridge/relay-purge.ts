import { area, request } from './table';

export type KeptBecause = 'no-gate' | 'outside' | 'not-media' | 'claimed' | 'not-a-file' | 'gone' | 'error';

export interface PurgeVerdict {
  /** False when the family's records can't be read: then no file goes. */
  ok: boolean;
  removed: string[];
  kept: { path: string; why: KeptBecause }[];
  error?: string;
}

export interface RelayPurgeArea {
  /**
   * Removes those of the files that no saved record names. `eventId`: the deleted moment or letter that they belonged to, or
   * blank.
   */
  purgeDeletedMedia(eventId: string, paths: string[]): Promise<PurgeVerdict>;
}

export const relayPurge = area<RelayPurgeArea>()({
  purgeDeletedMedia: request('media:purge-deleted', (eventId: string, paths: string[]) => [
    { eventId, paths },
  ]),
});
