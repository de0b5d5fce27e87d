// The key that seals the vault. It lies beside the vault, itself sealed under a key that only the system's keystore
// holds, so that a copy of the data folder opens nothing. Whatever becomes of either key, the vault's bytes are kept.

import { randomBytes, timingSafeEqual } from 'node:crypto';
import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { KeystoreTrouble } from '../../shared/bridge/secrets';
import { QuestionClosed, type Shell } from '../../shell/index';
import { _blobKeyId, _decBlob, _encBlob } from './envelope';
import type { Host } from './host';
import { _chmod600, _quarantine, _writePrivate, readText, type SetAside } from './private-file';
import { ensureDataDir } from './store';
import { quietly } from './quietly';

export interface MachineKey {
  /** Throws "VAULT_LOCKED" while the keystore can't be used; nothing on disk changes then. */
  _getMachineKey(): Buffer;
  _keychainReady(): boolean;
  /** Before a secret is read. Settled once the keystore has answered, or has had its time. Never rejects. */
  opened(): Promise<void>;
  /**
   * Before a parent's press keeps a secret: asks them for the keystore's password, however often they have closed that
   * question. Throws in words. Where a computer `isPairedAnew`, a key that only another computer's keystore opens gives way.
   */
  unlock(isPairedAnew?: boolean): Promise<void>;
  /** Why the key that is here can't be had now; null when it can, and when there is none. */
  trouble(): KeystoreTrouble | null;
}

export interface MachineKeyOptions extends Pick<Host, 'dataDir'>, SetAside {
  keystore: Shell['keystore'];
}

export const VAULT_FILE = '_secrets.enc';

/** What a parent is told who wanted a secret kept. */
export const NOT_OPEN: Record<KeystoreTrouble, string> = {
  locked: 'This computer’s keychain is locked. Unlock it and try again.',
  refused:
    'Kinhaven keeps the key to your family in this computer’s keychain, and got no password for it. Try again and type it in.',
  none: 'The key to your family is in a keychain that this computer doesn’t have. Enter a code from a phone or another computer of your family.',
};

export function createMachineKey(options: MachineKeyOptions): MachineKey {
  const { dataDir, log, keystore } = options;
  const [wrappedFile, plainFile, vault] = ['_machine.key.enc', '_machine.key', VAULT_FILE].map((name) =>
    join(dataDir, name),
  ) as [string, string, string];
  const wrapping = createWrapping(keystore, () => readText(wrappedFile), options);
  let held: Buffer | null = null;

  function _getMachineKey(): Buffer {
    held ??= openWrapped() ?? findOrMake();
    return held;
  }

  /** Null when there is no wrapped key or it can never be opened again. */
  function openWrapped(): Buffer | null {
    const sealed = readText(wrappedFile);
    const key = sealed === null ? null : keyFrom(wrapping.open(sealed));
    if (!key) return null;
    _chmod600(wrappedFile);
    // A move into the keystore that was cut off before its last step.
    const plain = plainKey();
    if (plain && timingSafeEqual(plain, key)) quietly(() => rmSync(plainFile, { force: true }));
    return key;
  }

  function findOrMake(): Buffer {
    const plain = plainKey();
    if (existsSync(wrappedFile)) {
      _quarantine(wrappedFile, 'the Keychain no longer holds this app’s key', options);
      // A plain key that is still here may be the vault's.
      if (!plain) setVaultAside('its key is gone');
    }
    if (plain) {
      _chmod600(plainFile);
      _migrateMachineKey(plain);
      return plain;
    }
    if (!['none', 'ready'].includes(wrapping.state())) throw new Error('VAULT_LOCKED');
    if (existsSync(plainFile)) {
      _quarantine(plainFile, 'it is not a 32-byte key', options);
      setVaultAside('its key is unusable');
    }
    setVaultAside('no machine key exists for it');
    ensureDataDir(dataDir);
    const key = randomBytes(32);
    if (_keychainReady()) wrap(key);
    else {
      log(
        'vault',
        'This computer has no keystore: the key of its secrets is kept in a file for its owner only.',
      );
      _writePrivate(plainFile, key.toString('hex'));
    }
    return key;
  }

  function plainKey(): Buffer | null {
    const text = readText(plainFile);
    return text === null ? null : keyFrom(text.trim());
  }

  function setVaultAside(why: string): void {
    if (existsSync(vault)) _quarantine(vault, why, options);
  }

  /** Moves a key that still lies in a plain file into the keystore. */
  function _migrateMachineKey(key: Buffer): boolean {
    if (!_keychainReady()) return false;
    try {
      wrap(key);
    } catch (error) {
      const { message } = error as Error;
      log('vault', `could not move the machine key into the Keychain, keeping the file: ${message}`);
      return false;
    }
    quietly(() => rmSync(plainFile, { force: true }));
    console.log('[vault] machine key moved into the Keychain; plaintext copy removed');
    return true;
  }

  /** Only a key that was read back from disk counts as kept. */
  function wrap(key: Buffer): void {
    try {
      _writePrivate(wrappedFile, wrapping.seal(key.toString('hex')));
      const back = keyFrom(wrapping.open(readText(wrappedFile) ?? ''));
      if (!back || !timingSafeEqual(back, key)) throw new Error('round-trip mismatch');
    } catch (error) {
      quietly(() => rmSync(wrappedFile, { force: true }));
      throw error;
    }
  }

  function _keychainReady(): boolean {
    return wrapping.state() === 'ready';
  }

  async function opened(): Promise<void> {
    if (held && wrapping.state() !== 'waiting') return;
    // A family without secrets isn't asked for a password before there is one to keep.
    if (![wrappedFile, plainFile, vault].some((file) => existsSync(file))) return;
    await wrapping.reach();
    if (!_keychainReady()) return;
    // The keystore's new key is of use only once a file names it, and a plain one moves as early as it can.
    if (!held) quietly(_getMachineKey);
    else if (existsSync(plainFile)) _migrateMachineKey(held);
  }

  async function unlock(isPairedAnew = false): Promise<void> {
    if (canOpen()) return;
    keystore.askAgain();
    await wrapping.reachNow();
    if (isPairedAnew && wrapping.state() === 'none') letGo();
    if (!canOpen()) throw new Error(NOT_OPEN[closedBy()]);
  }

  /** Throws when the disk refuses a key. */
  function canOpen(): boolean {
    try {
      return _getMachineKey().length > 0;
    } catch (error) {
      if ((error as Error).message !== 'VAULT_LOCKED') throw error;
      return false;
    }
  }

  /**
   * A parent pairs this computer, which can't know whether the keystore is only away: it looks the same where the app was
   * started outside the desktop. Whatever the old key opens stays beside the new one.
   */
  function letGo(): void {
    if (!existsSync(wrappedFile)) return;
    const { tellDamaged: _itIsBeingPaired, ...quiet } = options;
    const isKept = plainKey() !== null;
    // First: a disk that refuses this leaves everything as it was.
    if (!isKept) _writePrivate(plainFile, randomBytes(32).toString('hex'));
    _quarantine(wrappedFile, 'this computer has no keystore', quiet);
    if (!isKept && existsSync(vault)) _quarantine(vault, 'its key is gone', quiet);
  }

  function closedBy(): KeystoreTrouble {
    const state = wrapping.state();
    return state === 'none' || state === 'refused' ? state : 'locked';
  }

  return {
    _getMachineKey,
    _keychainReady,
    opened,
    unlock,
    trouble: () => (held || !existsSync(wrappedFile) ? null : closedBy()),
  };
}

/**
 * "none": this system has no keystore. "waiting": it has one that can't be used now, or hasn't answered yet. "refused": a
 * parent was asked to open it, and didn't.
 */
type KeystoreState = 'none' | 'waiting' | 'refused' | 'ready';

interface Wrapping {
  state(): KeystoreState;
  /**
   * Asks the keystore, once at a time and not again right after an answer. Settled when it has answered, or has had its
   * time: it may be waiting for a parent to type a password. Never rejects.
   */
  reach(): Promise<void>;
  /** The same for a parent who has just pressed something: settled once they have answered. */
  reachNow(): Promise<void>;
  seal(text: string): string;
  /** Null when the keystore no longer holds the key, or the bytes are damaged. Throws while that can't be told. */
  open(sealed: string): string | null;
}

/** How long requests wait for one question to the keystore, and the pause before the next. */
const REACH_LIMIT = 8_000;
const REACH_PAUSE = 5_000;

/**
 * The keystore is slow and may ask the parent for a password, while the vault is read in one step. So one key of the
 * keystore is fetched ahead and does the sealing here. Each has a name of its own that stands in what it sealed: a new
 * one never replaces an old one that the keystore only didn't show.
 */
function createWrapping(
  keystore: Shell['keystore'],
  sealedNow: () => string | null,
  { log, now }: Pick<Host, 'log' | 'now'>,
): Wrapping {
  const keys = new Map<string, Buffer | null>();
  let current = '';
  let state: KeystoreState = 'waiting';
  let answered: Promise<void> | null = null;
  let reaching: Promise<void> = Promise.resolve();
  let stopWaiting = (): void => undefined;
  let reachedAt = -Infinity;
  let lastFailure = '';

  async function fetch(name: string): Promise<boolean> {
    const value = await keystore.get(name, () => stopWaiting());
    keys.set(name, value === null ? null : Buffer.from(value, 'base64'));
    if (value !== null) current = name;
    return value !== null;
  }

  async function ask(): Promise<void> {
    if (!(await keystore.available())) {
      state = 'none';
      return;
    }
    if (state === 'none') state = 'waiting';
    const wanted = nameIn(sealedNow());
    if (!wanted || !(await fetch(wanted))) {
      const made = `machine-key-${randomBytes(6).toString('hex')}`;
      const value = randomBytes(32).toString('base64');
      await keystore.set(made, value);
      if (!(await fetch(made)) || keys.get(made)!.toString('base64') !== value)
        throw new Error('The keystore did not keep the key that it was given.');
      // Storing may have unlocked it: only now does its silence about the old key count.
      if (wanted) await fetch(wanted);
    }
    state = 'ready';
  }

  function reach(): Promise<void> {
    if (answered) return reaching;
    if (now() - reachedAt < REACH_PAUSE) return Promise.resolve();
    answered = ask()
      .catch((error: unknown) => {
        if (state !== 'ready') state = error instanceof QuestionClosed ? 'refused' : 'waiting';
        const { message } = error as Error;
        if (message !== lastFailure) log('vault', `The keystore can't be used now: ${message}`);
        lastFailure = message;
      })
      .finally(() => {
        answered = null;
        reachedAt = now();
      });
    const isAsking = new Promise<void>((done) => void (stopWaiting = done));
    reaching = Promise.race([answered, isAsking, pause(REACH_LIMIT)]);
    return reaching;
  }

  async function reachNow(): Promise<void> {
    // A question that is on the screen already is the one that they answer.
    const isAsked = answered;
    await isAsked;
    if (state === 'ready' || (isAsked && state === 'refused')) return;
    reachedAt = -Infinity;
    void reach();
    await answered;
  }

  return {
    state: () => state,
    reach,
    reachNow,
    seal: (text) => JSON.stringify(_encBlob(text, keys.get(current)!, current)),
    open(sealed) {
      const name = nameIn(sealed);
      const key = name === null ? null : keys.get(name);
      if (state !== 'ready' || key === undefined) {
        if (state === 'ready') reachedAt = -Infinity;
        void reach();
        throw new Error('VAULT_LOCKED');
      }
      if (!key) return null;
      try {
        return _decBlob(JSON.parse(sealed), key, name!);
      } catch {
        return null;
      }
    },
  };
}

/** Which key of the keystore sealed this text; null when it is no envelope. */
function nameIn(sealed: string | null): string | null {
  try {
    return _blobKeyId(JSON.parse(sealed ?? ''));
  } catch {
    return null;
  }
}

function keyFrom(hex: string | null): Buffer | null {
  return hex !== null && /^[0-9a-f]{64}$/i.test(hex) ? Buffer.from(hex, 'hex') : null;
}

function pause(milliseconds: number): Promise<void> {
  return new Promise((done) => setTimeout(done, milliseconds).unref());
}
