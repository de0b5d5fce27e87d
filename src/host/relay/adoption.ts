// Takes over an account's credentials. They lie in two files, so what was there before is noted in the vault first: the
// computer ends up in the new account or in the old one, never between them, even when it stops half-way.

import type { Vault } from '../core/vault';
import type { SyncMeta, SyncMetaFile } from '../sync/sync-meta';
import { _isSecure } from './request';

export interface Grant {
  account: string;
  token: string;
  /** Absent: the family key stays as it is. */
  key?: Uint8Array;
}

export interface Adoption {
  /** Throws when this computer can't keep the grant; everything is then as it was. */
  readonly adopt: (grant: Grant, change: (meta: SyncMeta) => void) => void;
  /** Ends what an earlier run or a full disk left half done. */
  readonly settle: () => void;
}

interface Credentials {
  account: string;
  token: string | null;
  /** In base64. */
  key: string | null;
}

interface Unfinished {
  before: Credentials;
  /** The record of the account once the change is complete. */
  becomes: string;
}

/** Its entry in the vault. */
export const RELAY_TOKEN = 'relay-token';
const SYNC_KEY = 'sync-key';
const UNFINISHED = 'relay-joining';
const NOT_SAVED =
  'This computer couldn’t save the connection to your family. Check that its disk isn’t full and try again.';

export function createAdoption({ vault, meta }: { vault: Vault; meta: SyncMetaFile }): Adoption {
  let settled = false;

  function held(): Credentials {
    const token = vault.readSecret(RELAY_TOKEN);
    return {
      account: token?.username ?? '',
      token: token?.password ?? null,
      key: vault._syncKey()?.toString('base64') ?? null,
    };
  }

  /** An entry that can't be opened reads as none and isn't touched for the sake of none. */
  function put({ account, token, key }: Credentials): void {
    const now = held();
    if (key === null && now.key !== null) vault.deleteSecret(SYNC_KEY);
    else if (key !== null && key !== now.key) vault._setSyncKey(Buffer.from(key, 'base64'));
    if (token === null && now.token !== null) vault.deleteSecret(RELAY_TOKEN);
    else if (token !== null && (token !== now.token || account !== now.account))
      _setRelayToken(vault, token, account);
  }

  function settle(): void {
    if (settled) return;
    if (Object.hasOwn(vault._loadSecrets(), UNFINISHED)) {
      // Throws while the keystore is locked, when nothing can be told.
      vault._getMachineKey();
      const note = vault.readSecret(UNFINISHED);
      if (note) {
        const { before, becomes } = JSON.parse(note.password) as Unfinished;
        if (binding() !== becomes) put(before);
      }
      vault.deleteSecret(UNFINISHED);
    }
    settled = true;
  }

  /** Read by way of a write: a disk that doesn't give the record now must not make it look like another. */
  function binding(): string {
    let found = '';
    if (!meta.updateSyncMeta((record) => void (found = placeOf(record)))) throw new Error(NOT_SAVED);
    return found;
  }

  return {
    settle,
    adopt({ account, token, key }, change) {
      settle();
      vault._getMachineKey();
      const before = held();
      const record = { ...meta._syncMeta() };
      change(record);
      settled = false;
      try {
        const note: Unfinished = { before, becomes: placeOf(record) };
        vault.writeSecret(UNFINISHED, { username: account, password: JSON.stringify(note) });
        put({ account, token, key: key ? Buffer.from(key).toString('base64') : before.key });
        if (!meta.updateSyncMeta(change)) throw new Error(NOT_SAVED);
      } catch (cause) {
        attempt(() => {
          put(before);
          settle();
        });
        throw new Error(NOT_SAVED, { cause });
      }
      attempt(settle);
    },
  };
}

export function _setRelayToken(vault: Vault, token: string, account: string): void {
  vault.writeSecret(RELAY_TOKEN, { label: 'Relay token', username: account, password: token });
}

/** Reads what a pairing code or an invite holds; null when something is missing. */
export function readGrant(bundle: unknown): { url: string; grant: Grant & { key: Buffer } } | null {
  const { url, account, token, key } = (bundle ?? {}) as Record<string, unknown>;
  const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';
  if (!isText(url) || !isText(account) || !isText(token) || !isText(key) || !_isSecure(url)) return null;
  return { url, grant: { account, token, key: Buffer.from(key, 'base64') } };
}

/** What only a change of account changes. */
function placeOf({
  relayUrl,
  relayAccount,
  joinedViaInvite,
  coParentDevice,
  coParentAccess,
}: Readonly<SyncMeta>): string {
  return JSON.stringify([relayUrl, relayAccount, joinedViaInvite, coParentDevice, coParentAccess]);
}

/** What fails here is done before the next call to the relay. */
function attempt(act: () => void): void {
  try {
    act();
  } catch {
    // `settled` still says that something is left.
  }
}
