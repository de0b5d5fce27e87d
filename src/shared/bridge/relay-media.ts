import type { MediaEntry, VisibilityDeclaration } from '../media-objects';
import type { Leaving } from '../leaving';
import type { Result } from '../result';
import { area, request } from './table';

/** A file of the archive that the relay is to hold. */
export interface PublishEntry {
  /** The key of the object. */
  eventId: string;
  path: string;
  /** Whether it is a clip; absent: the file's extension tells. */
  video?: boolean;
  /** Absent: the relay keeps the stamp that it has. */
  priv?: VisibilityDeclaration;
  /** Of its moment. Others are sent for minutes before it, and the host asks once more whether the folder still lets it go. */
  folderId?: string | null | undefined;
}

export interface Withdrawn {
  /** The key of the object. */
  eventId: string;
  /** Where its file lies. Without that file the relay keeps what may be the last copy. */
  path?: string;
}

export interface PublishOptions {
  /** What the relay lets go of, of that which computers sent. */
  withdrawn?: readonly Withdrawn[];
  /** Also writes what the relay holds already. Counts only together with `noPrune`. */
  overwrite?: boolean;
}

export interface ThumbOptions {
  proxy?: boolean;
  priv?: VisibilityDeclaration | '';
}

/** A key in neither list was there already or waits for a later pass. */
export interface Published {
  pushed: number;
  /** How many entries were handed in. */
  kept: number;
  /** Keys that were written, in order. */
  done: string[];
  /** Keys whose file can't be sent: unreadable, empty, outside the archive or too large. */
  failed: string[];
}

/** How many objects, of all tiers; absent when the relay doesn't say. */
export interface Restamped {
  restamped?: number;
  refused?: number;
}

/** What this computer puts into the relay's media store, and for whom. */
export interface RelayMediaArea {
  /** `noPrune` only adds. */
  mediaSync(
    desired: Leaving<readonly PublishEntry[]>,
    noPrune?: boolean,
    options?: PublishOptions,
  ): Promise<Result<Published>>;
  /** `items` is null when the relay doesn't tell enough to act on. */
  mediaList(): Promise<Result<{ eventIds: string[]; items: MediaEntry[] | null }>>;
  /** Publishes the tile of a moment, or its proxy, in place of the one that is there. */
  thumbPut(id: string, dataUrl: Leaving<string>, options?: ThumbOptions): Promise<Result>;
  /** Makes the relay forget one object, so that a later pass publishes it anew. */
  mediaRefresh(key: string): Promise<Result>;
  /** Opens or closes everything of these moments and items to the other parent. */
  mediaVis(baseIds: readonly string[], isPrivate: boolean): Promise<Result<Restamped>>;
  /** From then on an object without a stamp is closed to the other parent. */
  mediaVisRatchet(): Promise<Result>;
}

export const relayMedia = area<RelayMediaArea>()({
  mediaSync: request(
    'relay:media-sync',
    (desired: readonly PublishEntry[], noPrune?: boolean, options: PublishOptions = {}) => [
      {
        desired,
        noPrune: Boolean(noPrune),
        withdrawn: options.withdrawn ?? [],
        overwrite: Boolean(options.overwrite),
      },
    ],
  ),
  mediaList: request('relay:media-list'),
  thumbPut: request(
    'relay:thumb-put',
    (eventId: string, dataUrl: string, { proxy, priv }: ThumbOptions = {}) => [
      { eventId, dataUrl, proxy: Boolean(proxy), priv: priv ?? '' },
    ],
  ),
  mediaRefresh: request('relay:media-refresh', (eventId: string) => [{ eventId }]),
  mediaVis: request('relay:media-vis', (ids: readonly string[], isPrivate: boolean) => [
    { ids, priv: Boolean(isPrivate) },
  ]),
  mediaVisRatchet: request('relay:media-vis-ratchet'),
});
