import type { Moment } from '../document/index';
import type { Failure, Result } from '../result';
import { area, request } from './table';

export type Enqueued =
  | {
      ok: true;
      queued: boolean;
      /** It waits there or went out before; "import": with an import run. */
      already?: true;
      sentBy?: 'import';
    }
  | (Failure & {
      /** Why it stays on this computer. */
      skipped?: 'not-archive' | 'import' | 'private' | 'not-a-photo-file' | 'not-in-archive';
    });

export type Moved = Pick<Moment, 'id' | 'folderId' | 'folderOnly'>;

export type Retracted =
  | {
      ok: true;
      /** It was still waiting, and nothing travels. */
      dropped?: true;
      notSent?: true;
      /** Whether its deletion waits to be sent; with `already` it did before. */
      queued?: boolean;
      already?: true;
    }
  | (Failure & { skipped?: 'not-archive' });

export type ParkingReason =
  | 'folder-not-on-phones'
  | 'private'
  | 'file-missing'
  | 'too-large'
  | `refused-${401 | 403 | 413}`;

export interface Parked {
  /** Of the moment, or "del-" and that. */
  id: string;
  reason: ParkingReason;
}

export type Flushed =
  | { ok: true; sent: string[]; parked: Parked[]; pending: number; busy?: undefined }
  | { ok: true; busy: true; sent?: undefined; parked?: undefined }
  | (Failure & { skipped?: 'not-archive'; sent?: string[]; parked?: Parked[] });

/** The one way out of a family's archive machine: photos that were added there by hand. */
export interface RelayOutboxArea {
  /** `movedByUser`: a person moved an imported photo into a folder. */
  archiveMomentEnqueue(event: Moment & { movedByUser?: true }): Promise<Enqueued>;
  /** Whatever waits there goes, or stays, by who sees its folder now. `queued`: it is to be sent. */
  archiveMomentMoved(moment: Moved): Promise<Result<{ queued: boolean }>>;
  archiveMomentRetract(id: string): Promise<Retracted>;
  archiveMomentStatus(): Promise<Result<{ pending: string[]; parked: Parked[] }>>;
  archiveMomentFlush(): Promise<Flushed>;
}

export const relayOutbox = area<RelayOutboxArea>()({
  archiveMomentEnqueue: request('archive:moment-enqueue', (event: Moment & { movedByUser?: true }) => [
    { event },
  ]),
  archiveMomentMoved: request('archive:moment-moved', (moment: Moved) => [moment]),
  archiveMomentRetract: request('archive:moment-retract', (id: string) => [{ id }]),
  archiveMomentStatus: request('archive:moment-status'),
  archiveMomentFlush: request('archive:moment-flush'),
});
