import type { Result } from '../result';
import { area, request } from './table';

/** A secret of this computer as the vault lists it. */
export interface SecretEntry {
  service: string;
  label: string;
  /** The account that the secret belongs to. */
  username: string;
  /** ISO time of the last write. */
  updatedAt: string;
}

/**
 * Why the system's keystore doesn't give the key to this computer's secrets: it is locked, or a parent was asked for its
 * password and gave none, or the system has no keystore.
 */
export type KeystoreTrouble = 'locked' | 'refused' | 'none';

export interface SecretsArea {
  /** Asks the parent for the keystore's password where it is locked. */
  unlock(): Promise<Result>;
  /** Rejects when the vault can't be written. */
  set(params: { service: string; label?: string; username: string; password: string }): Promise<{ ok: true }>;
  /** Null when there is no such entry or it can't be opened now. */
  get(params: { service: string }): Promise<(SecretEntry & { password: string }) | null>;
  list(): Promise<SecretEntry[]>;
  delete(params: { service: string }): Promise<{ ok: true }>;
}

export const secrets = area<SecretsArea>()({
  unlock: request('secrets:unlock'),
  set: request('secrets:set'),
  get: request('secrets:get'),
  list: request('secrets:list'),
  delete: request('secrets:delete'),
});
