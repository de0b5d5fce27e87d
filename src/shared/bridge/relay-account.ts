import type { Failure, Result } from '../result';
import type { ArchiveRefusal } from './relay-rail';
import type { KeystoreTrouble } from './secrets';
import { area, event, request } from './table';

export interface RelayStatus {
  ok: true;
  /** The relay's address and the account's id; empty texts while this computer is in no account. */
  url: string;
  account: string;
  deviceId: string;
  /** The computer out of whose backup this one came. */
  replaces: string | null;
  /** Empty in a development build, which asks for an address. */
  defaultUrl: string;
  paired: boolean;
  /** Why this computer can't open what let it into its family; null when it can, or when nothing did. */
  keystore: KeystoreTrouble | null;
  /** A parent deleted the account from here. */
  deleted: boolean;
  /** A new access code was made and reached no device. */
  codeLost: boolean;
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

export interface SharedChild {
  id: string;
  name: string;
  /** Empty when it isn't known. */
  dob: string;
}

/** How this computer came into the account that it is in. */
export interface Settling {
  account: string;
  by: 'invite' | 'code' | 'own';
  kids: SharedChild[];
  access: object | null;
  archiveOnly: boolean;
  /** What a family of one's own begins with; null for everything. */
  keeping?: Keeping | null;
}

/** What stays of the records, as the parent ticked it. */
export interface Keeping {
  /** `timeline` and folder ids. */
  rows: string[];
  calendar: boolean;
  lists: boolean;
  people: boolean;
}

/** A family that this computer has left for another. It lies whole in the data folder. */
export interface LeftFamily {
  account: string;
  children: string[];
  /** The parent who uses this computer leads it. Whoever has parted knows it by that: the children are the same. */
  own: boolean;
}

/**
 * Another family's records are here: the parent is asked before they make way. Where the children are the same, only the parent
 * can tell whether it is another family at all.
 */
export interface OtherFamily extends Failure {
  needsConfirm: 'other-family' | 'same-children';
}

/** Whether what is here makes way when this computer joins. */
export type Leaves = boolean | 'unless-archive';

/** This computer in its family's relay account. */
export interface RelayAccountArea {
  status(): Promise<RelayStatus>;
  /**
   * For the page's own requests to the family's mailbox. The token goes into their `authorization` header and nowhere
   * else: not into storage, a log or the screen.
   */
  getMetadata(): Promise<{ ok: true; url: string; account: string; token: string; paired: boolean }>;
  /** Now, by the relay's clock: for what is dropped by its age. Null while nobody knows. */
  time(): Promise<number | null>;
  /**
   * Without an address: the build's relay. `existing` when this computer is in an account there already; `isAnew`: also where
   * that can't be told, because a keystore that isn't here has the key.
   */
  register(url?: string, isAnew?: boolean): Promise<Result<{ account: string; existing?: true }>>;
  /** Leaves the family's account; what is on this computer stays. */
  unpair(): Promise<Result>;
  /** Makes this computer the owner of an account of its own, with a new family key. The page then loads anew. */
  startOwn(keeping: Keeping | null): Promise<Result<{ account: string }>>;
  /** To ask before anything reads the records; null on a computer that is in no account. */
  arrival(): Promise<Settling | null>;
  leftFamilies(): Promise<LeftFamily[]>;
  /** From the next start on that family is open again, as it was left. */
  returnTo(account: string): Promise<Result>;
  /** Ends the app and starts it again, with the family that it has moved to. */
  startAnew(): Promise<void>;
  accountEmail(): Promise<
    Result<{
      /** Told to the admin only. */
      email: string | null;
      has: boolean;
      bounced: boolean;
    }>
  >;
  setAccountEmail(email: string): Promise<Result<{ email: string | null }> | ArchiveRefusal>;
  /** What the relay tells every app; `level` is "warn" for a warning. */
  config(): Promise<Result<{ notice: { text: string; level: string } | null; tooOld: boolean }>>;
  /** Why this computer lost its access: "revoked", "replaced", "valid" or "unknown". */
  authWhy(): Promise<
    | { ok: true; reason: string; seat: string; valid: boolean; account: string }
    | { ok: false; reason: 'unknown' }
  >;
  /** An `error` when there was no answer; an older relay, which can't tell, gives none. */
  coparentStatus(): Promise<
    Result<{ joined: boolean; hasSecret: boolean; joinedAt: number | string | null }>
  >;
  /** Everything a phone needs, in one code; `qr` is its picture. */
  pairGenerate(): Promise<
    | Result<{
        code: string;
        qr: string | null;
        qrTarget: string;
        /** The picture leads a phone's camera to a page that explains the rest. */
        opensLanding: boolean;
      }>
    | ArchiveRefusal
  >;
  /**
   * `leaves`: what the parent said when asked. What is here is set aside then, and comes back when this computer does; false:
   * it comes along. `restarts`: once the app starts anew, the records of the family that was joined take their place.
   */
  pairAccept(code: string, leaves?: boolean): Promise<Result<{ restarts?: true }> | OtherFamily>;
  /** The link goes by mail and the access code by another way. `access` is handed to the computer that joins. */
  inviteGenerate(access: object | null): Promise<
    | Result<{
        inviteId: string;
        accessCode: string;
        joinUrl: string;
        expiresAt: number | string | null;
      }>
    | ArchiveRefusal
  >;
  /**
   * `leaves`: as above, and 'unless-archive' before anybody knows what kind of invite it is: what is here makes way, but for an
   * archive of the same children, which is mostly their own family's, the parent is asked.
   */
  inviteAccept(
    inviteId: string,
    code: string,
    leaves?: Leaves,
  ): Promise<
    | Result<{
        account: string;
        kids: SharedChild[];
        access: object | null;
        /** This computer is now the family's archive machine. */
        archiveOnly: boolean;
        restarts?: true;
      }>
    | OtherFamily
  >;
  /** A new access code was asked for earlier, and has come only now. */
  onNewCode(callback: () => void): void;
  /** Another device changed something. */
  onPoke(callback: () => void): void;
  onWsState(callback: (state: { live?: boolean }) => void): void;
}

export const relayAccount = area<RelayAccountArea>()({
  status: request('relay:status'),
  getMetadata: request('relay:get-metadata'),
  time: request('relay:time'),
  register: request(
    'relay:register',
    (url?: string, isAnew?: boolean): [{ url?: string; isAnew?: boolean }] => [{ url, isAnew }],
  ),
  unpair: request('relay:unpair'),
  startOwn: request('relay:start-own', (keeping: Keeping | null): [{ keeping?: Keeping | null }] => [
    { keeping },
  ]),
  arrival: request('relay:arrival'),
  leftFamilies: request('relay:left-families'),
  returnTo: request('relay:return-to', (account: string) => [{ account }]),
  startAnew: request('relay:start-anew'),
  accountEmail: request('relay:account-email', () => []),
  setAccountEmail: request('relay:account-email', (email: string) => [{ email }]),
  config: request('relay:config'),
  authWhy: request('relay:auth-why'),
  coparentStatus: request('relay:coparent-status'),
  pairGenerate: request('relay:pair-generate'),
  pairAccept: request(
    'relay:pair-accept',
    (code: string, leaves?: boolean): [{ code: string; leaves?: boolean }] => [{ code, leaves }],
  ),
  inviteGenerate: request('relay:invite-generate', (access: object | null) => [{ access }]),
  inviteAccept: request(
    'relay:invite-accept',
    (
      inviteId: string,
      code: string,
      leaves?: Leaves,
    ): [{ inviteId: string; code: string; leaves?: Leaves; relayUrl?: string }] => [
      { inviteId, code, leaves },
    ],
  ),
  onNewCode: event('relay:new-code', () => []),
  onPoke: event('relay:poke', () => []),
  onWsState: event('relay:ws', (state: { live?: boolean } | null | undefined) => [state ?? {}]),
});
