import type { Leaving } from '../leaving';
import type { Failure, Result } from '../result';
import type { ArchiveRefusal } from './relay-rail';
import { area, request } from './table';

/** What one push did. */
export type PushAnswer = (
  | {
      ok: true;
      /** The relay's id of the last blob; absent when there was nothing to send. */
      id?: string;
      /** Items and blobs that went out. */
      count: number;
      blobs?: number;
      /** There was nothing to send, or this computer keeps the family's archive and sends nothing. */
      skipped?: true;
      archiveOnly?: true;
    }
  | (Failure & { sentEvents?: number; sentBlobs?: number })
) & {
  /** Items that stay on this computer because the relay takes none of their size. All others count as sent. */
  tooLarge?: number;
};

export interface Delivery {
  /** In the order in which they were sent, each with the `_role` of its sender as the relay stamped it. */
  events: Record<string, unknown>[];
  /** To acknowledge once the items are saved; until then they are delivered again. */
  ackIds: string[];
  pulled: number;
  /** Blobs that this family's key doesn't open. */
  undecryptable: number;
}

/** Records of the relay; every field is whatever it wrote. Phones' ids begin with "phone-". */
export interface Roster {
  devices: {
    [deviceId: string]: {
      at?: unknown;
      lastPush?: unknown;
      /** When its token was last refused. */
      deniedAt?: unknown;
      role?: unknown;
      v?: unknown;
    };
  };
  roster: {
    [deviceId: string]: {
      kind?: unknown;
      joinedAt?: unknown;
      rejoinedAt?: unknown;
      stale?: unknown;
      /** The relay owes this device a full copy since then. */
      seedDue?: { at?: unknown } | null;
    };
  };
  /** This computer's id. */
  self: string;
}

export type HubAnswer =
  | {
      ok: true;
      changed: false;
      /** Nothing was published yet. */
      none?: true;
      /** A computer of the family wrote it, and there is nothing to catch up from. */
      notHub?: true;
    }
  | { ok: true; changed: true; snap: Record<string, unknown>; tag: string }
  | Failure;

/** What this computer sends to the family's other devices and gets from them. */
export interface RelayMailboxArea {
  /** Of the keys of everything that this computer shares (`_pushKey`), those that haven't travelled. */
  unsent(keys: readonly string[]): Promise<Result<{ keys: string[] }>>;
  /** What this computer shares; what has travelled before stays. */
  push(events: Leaving<readonly object[]>): Promise<PushAnswer>;
  /** All of this travels, whatever was sent before: for a computer that joined or was away, and once something is shared. */
  pushFull(events: Leaving<readonly object[]>): Promise<PushAnswer>;
  /** When more waits than a few minutes bring, the rest comes with the next pull; `relay:poke` asks for it. */
  pull(): Promise<Result<Delivery>>;
  ack(ids: readonly string[]): Promise<{ ok: true; acked: number } | (Failure & { acked?: number })>;
  devices(): Promise<Result<Roster>>;
  /** The returned device got its full copy. */
  deviceSeeded(deviceId: string): Promise<Result | ArchiveRefusal>;
  /** Asks for a full copy for this computer. */
  seedRequest(): Promise<Result<{ pending: boolean }> | ArchiveRefusal>;
  /** What the phones read now; null when there is nothing that they could. `writtenAt`: by this computer's clock. */
  snapshotRead(): Promise<
    Result<{ snapshot: Record<string, unknown> | null; writtenAt?: number | undefined }>
  >;
  /** Replaces what the phones read. `snapshot`: the document as JSON, which can be long. */
  snapshotPush(snapshot: Leaving<Uint8Array>): Promise<Result<{ bytes?: number }>>;
  /** Hands the family over to the phones. Both documents carry the stamp `flipAt` in their field `flip`. */
  flip(
    statePayload: Leaving<object>,
    snapshot: Leaving<object>,
    flipAt: string | number,
  ): Promise<Result<{ flippedAt: string | number }>>;
  /** Takes that back, as long as no phone has acted on it. */
  flipUndo(): Promise<Result>;
  /** What the phone that holds the family's authority publishes, when it changed since the last one seen. */
  hubSnapshot(options?: { force?: boolean }): Promise<HubAnswer>;
  /** To call once everything taken from that snapshot is saved. */
  hubSnapshotSeen(tag: string): Promise<Result>;
}

export const relayMailbox = area<RelayMailboxArea>()({
  unsent: request('relay:unsent', (keys: readonly string[]) => [{ keys }]),
  push: request('relay:push', (events: readonly object[]) => [{ events }]),
  pushFull: request('relay:push-full', (events: readonly object[]) => [{ events }]),
  pull: request('relay:pull'),
  ack: request('relay:ack', (ids: readonly string[]) => [{ ids }]),
  devices: request('relay:devices'),
  deviceSeeded: request('relay:device-seeded', (deviceId: string) => [{ deviceId }]),
  seedRequest: request('relay:seed-request'),
  snapshotRead: request('relay:snapshot-read'),
  snapshotPush: request('relay:snapshot-push', (snapshot: Uint8Array) => [{ snapshot }]),
  flip: request('relay:flip', (statePayload: object, snapshot: object, flipAt: string | number) => [
    { statePayload, snapshot, flipAt },
  ]),
  flipUndo: request('relay:flip-undo'),
  hubSnapshot: request('relay:hub-snapshot', (options?: { force?: boolean }) => [options ?? {}]),
  hubSnapshotSeen: request('relay:hub-snapshot-seen', (tag: string) => [{ tag }]),
});
