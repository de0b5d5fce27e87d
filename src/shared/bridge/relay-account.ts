import { area, request } from './table';

export interface RelayStatus {
  ok: true;
  /** The relay's address and the account's id; empty texts while this computer is in no account. */
  url: string;
  account: string;
  deviceId: string;
  /** Empty in a development build, which asks for an address. */
  defaultUrl: string;
  paired: boolean;
  /** Joined by an invite; true for a family's archive machine too. */
  coParent: boolean;
  archiveOnly: boolean;
  /** The stamp under which this computer handed the family over to the phones. */
  flippedAt: string | number | null;
  /** ISO times; null when it isn't so or never was. */
  authLost: string | null;
  lastPush: string | null;
  lastPull: string | null;
  /** The relay can wake this computer. */
  realtime: boolean;
}

/** This computer in its family's relay account. */
export interface RelayAccountArea {
  status(): Promise<RelayStatus>;
  /**
   * For the page's own requests to the family's mailbox. The token goes into their `authorization` header and nowhere
   * else: not into storage, a log or the screen.
   */
  getMetadata(): Promise<{ ok: true; url: string; account: string; token: string; paired: boolean }>;
}

export const relayAccount = area<RelayAccountArea>()({
  status: request('relay:status'),
  getMetadata: request('relay:get-metadata'),
});
