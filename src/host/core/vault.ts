// The few secrets that make this computer part of a family, each sealed under the machine key, in one file of the data
// folder. The file is read and written whole every time.

import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { constants, copyFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { SecretEntry, secrets } from '../../shared/bridge/secrets';
import type { Handlers } from '../../shared/bridge/table';
import { TAG_LENGTH } from './envelope';
import { attempt } from './failures';
import { createMachineKey, VAULT_FILE, type MachineKey, type MachineKeyOptions } from './machine-key';
import { _chmod600, _quarantine, _writePrivate, asideName, readText } from './private-file';
import { ensureDataDir } from './store';

/** AES-256-GCM under the machine key, all three in lower-case hex. */
export interface SealedSecret {
  iv: string;
  tag: string;
  data: string;
}

export interface VaultEntry extends Omit<SecretEntry, 'service'> {
  password: SealedSecret;
}

/** By service: `sync-key`, `relay-token`, `email-imap`. */
export type Secrets = Record<string, VaultEntry>;

/**
 * Readers answer null for a secret that can't be opened now, as if there were none; writers throw ("VAULT_LOCKED" while
 * the keystore can't be used). A request awaits `opened` before it reads a secret, and `unlock` before it keeps one.
 */
export interface Vault extends MachineKey {
  _encryptSecret(text: string): SealedSecret;
  _decryptSecret(sealed: SealedSecret): string;
  _loadSecrets(): Secrets;
  _saveSecrets(secrets: Secrets): void;
  readSecret(service: string): (SecretEntry & { password: string }) | null;
  writeSecret(service: string, secret: { label?: string; username: string; password: string }): void;
  deleteSecret(service: string): void;
  /** The family key, 32 bytes. */
  _syncKey(): Buffer | null;
  _setSyncKey(key: Uint8Array): void;
}

const SYNC_KEY = 'sync-key';

export function createVault(options: MachineKeyOptions): Vault {
  const { dataDir, log, now } = options;
  const machine = createMachineKey(options);
  const file = join(dataDir, VAULT_FILE);

  function _encryptSecret(text: string): SealedSecret {
    const iv = randomBytes(12);
    const cipher = createCipheriv('aes-256-gcm', machine._getMachineKey(), iv);
    const data = cipher.update(text, 'utf8', 'hex') + cipher.final('hex');
    return { iv: iv.toString('hex'), tag: cipher.getAuthTag().toString('hex'), data };
  }

  function _decryptSecret({ iv, tag, data }: SealedSecret): string {
    const key = machine._getMachineKey();
    const decipher = createDecipheriv('aes-256-gcm', key, Buffer.from(iv, 'hex'), {
      authTagLength: TAG_LENGTH,
    });
    decipher.setAuthTag(Buffer.from(tag, 'hex'));
    return Buffer.concat([decipher.update(data, 'hex'), decipher.final()]).toString('utf8');
  }

  function _loadSecrets(): Secrets {
    _chmod600(file);
    const text = readText(file);
    if (text === null) return {};
    const found = parseRecord(text);
    if (!found) _quarantine(file, 'it is damaged', options);
    return found ?? {};
  }

  function _saveSecrets(all: Secrets): void {
    ensureDataDir(dataDir);
    _writePrivate(file, JSON.stringify(all, null, 2));
  }

  /** Changes the vault as it is on disk at that moment. */
  function update(change: (all: Secrets) => Secrets): void {
    _saveSecrets(change(_loadSecrets()));
  }

  function openEntry(entry: VaultEntry): string | null {
    try {
      return _decryptSecret(entry.password);
    } catch {
      return null;
    }
  }

  function readSecret(service: string): (SecretEntry & { password: string }) | null {
    try {
      const all = _loadSecrets();
      const entry = Object.hasOwn(all, service) ? all[service]! : null;
      const password = entry && openEntry(entry);
      return entry && password !== null ? { ...describe(service, entry), password } : null;
    } catch (error) {
      log('vault', error);
      return null;
    }
  }

  function writeSecret(
    service: string,
    { label, username, password }: { label?: string; username: string; password: string },
  ): void {
    const entry: VaultEntry = {
      label: label || service,
      username,
      password: _encryptSecret(password),
      updatedAt: new Date(now()).toISOString(),
    };
    update((all) => {
      if (Object.hasOwn(all, service) && openEntry(all[service]!) === null) keepCopy(service);
      return { ...all, [service]: entry };
    });
  }

  /** An entry that this key can't open may be another key's: its bytes stay before they are replaced. */
  function keepCopy(service: string): void {
    const copy = asideName(file, now());
    copyFileSync(file, copy, constants.COPYFILE_EXCL);
    _chmod600(copy);
    log(
      'vault',
      `The entry "${service}" could not be opened and is replaced. A copy is kept as ${basename(copy)}.`,
    );
  }

  function _syncKey(): Buffer | null {
    const secret = readSecret(SYNC_KEY);
    return secret && Buffer.from(secret.password, 'base64');
  }

  return {
    ...machine,
    _encryptSecret,
    _decryptSecret,
    _loadSecrets,
    _saveSecrets,
    readSecret,
    writeSecret,
    deleteSecret: (service) =>
      update((all) => Object.fromEntries(Object.entries(all).filter(([each]) => each !== service))),
    _syncKey,
    _setSyncKey: (key) =>
      writeSecret(SYNC_KEY, {
        label: 'Family Sync key',
        username: 'sync',
        password: Buffer.from(key).toString('base64'),
      }),
  };
}

export function secretsChannels(vault: Vault): Handlers<typeof secrets> {
  return {
    'secrets:unlock': () =>
      attempt(async () => {
        await vault.unlock();
        return {};
      }),
    'secrets:set': async ({ service, ...secret }) => {
      await vault.unlock();
      vault.writeSecret(service, secret);
      return { ok: true };
    },
    'secrets:get': async ({ service }) => {
      await vault.opened();
      return vault.readSecret(service);
    },
    'secrets:list': () =>
      Object.entries(vault._loadSecrets()).map(([service, entry]) => describe(service, entry)),
    'secrets:delete': ({ service }) => {
      vault.deleteSecret(service);
      return { ok: true };
    },
  };
}

function describe(service: string, { label, username, updatedAt }: VaultEntry): SecretEntry {
  return { service, label, username, updatedAt };
}

/** Null for anything but a record of records. */
function parseRecord(text: string): Secrets | null {
  try {
    const found: unknown = JSON.parse(text);
    const isRecord = (value: unknown) => typeof value === 'object' && value !== null && !Array.isArray(value);
    return isRecord(found) && Object.values(found as object).every(isRecord) ? (found as Secrets) : null;
  } catch {
    return null;
  }
}
