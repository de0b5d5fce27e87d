import type { Leaving } from '../leaving';
import type { Result } from '../result';
import { area, request } from './table';

/** Sync through a folder that both parents' computers keep in step by a cloud drive of their own. */
export interface SyncArea {
  status(): Promise<{
    ok: true;
    /** This computer holds a family key. */
    paired: boolean;
    deviceId: string;
    /** The empty text when none is chosen. */
    folder: string;
    /** ISO times; null when never. */
    lastPush: string | null;
    lastPull: string | null;
  }>;
  /** The code of the family key, made when there is none. */
  pairGenerate(): Promise<Result<{ code: string; qr: string | null }>>;
  pairAccept(code: string): Promise<Result>;
  unpair(): Promise<{ ok: true }>;
  pickFolder(): Promise<Result<{ folder: string }>>;
  /** Everything that this computer shares. `isMore`: some photos are still to be written, by the next push. */
  push(events: Leaving<readonly object[]>): Promise<Result<{ count: number; isMore?: boolean }>>;
  /**
   * Everything that the other computers share, but for what hasn't changed since it was `seen`: by the marks that came with
   * it, once it was saved.
   */
  pull(seen?: readonly string[]): Promise<Result<FolderDelivery>>;
}

interface FolderDelivery {
  events: Record<string, unknown>[];
  peers: number;
  undecryptable: number;
  marks?: string[];
  /** Nothing of another computer that this one can read lies there. */
  isAlone?: boolean;
  /** Some photos are still to be read, by the next pull. */
  isMore?: boolean;
}

export const sync = area<SyncArea>()({
  status: request('sync:status'),
  pairGenerate: request('sync:pair-generate'),
  pairAccept: request('sync:pair-accept', (code: string) => [{ code }]),
  unpair: request('sync:unpair'),
  pickFolder: request('sync:pick-folder'),
  push: request('sync:push', (events: readonly object[]) => [{ events }]),
  pull: request('sync:pull', (seen: readonly string[] = []): [asked?: { seen: readonly string[] }] => [
    { seen },
  ]),
});
