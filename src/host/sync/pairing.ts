// The family key as a code that one parent reads out and the other types, or scans.

import { randomBytes } from 'node:crypto';
import type { Result } from '../../shared/result';
import type { Vault } from '../core/vault';
import type { SyncMetaFile } from './sync-meta';

const PREFIX = 'kinhaven-sync:';

export function _b64url(bytes: Uint8Array): string {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64url');
}

export function _unb64url(text: string): Buffer {
  return Buffer.from(text, 'base64url');
}

export async function generatePairingCode(
  vault: Vault,
  meta: SyncMetaFile,
): Promise<Result<{ code: string; qr: string | null }>> {
  let key = vault._syncKey();
  if (!key) {
    if (inAccount(meta))
      return { ok: false, error: "This computer can't read its family key at the moment." };
    await vault.unlock();
    key = vault._syncKey() ?? randomBytes(32);
    vault._setSyncKey(key);
  }
  const code = _b64url(key);
  const look = { width: 220, margin: 1, color: { dark: '#c9a96e', light: '#0a0b0c' } };
  const { default: QRCode } = await import('qrcode');
  const qr = await QRCode.toDataURL(PREFIX + code, look).catch(() => null);
  return { ok: true, code, qr };
}

export async function acceptPairingCode(entered: string, vault: Vault, meta: SyncMetaFile): Promise<Result> {
  const text = entered.trim();
  const key = _unb64url((text.startsWith(PREFIX) ? text.slice(PREFIX.length) : text).trim());
  if (key.length !== 32) return { ok: false, error: "That code doesn't look right (wrong length)." };
  // While the vault is locked a key that is there looks like none. That of an account isn't this code's to replace.
  await vault.unlock(!inAccount(meta));
  if (vault._syncKey()?.equals(key)) return { ok: true };
  // Everything that the family has on the relay is sealed under the key of its account.
  if (inAccount(meta))
    return {
      ok: false,
      error: 'This computer belongs to another family account. Unpair it first, then enter the code.',
    };
  vault._setSyncKey(key);
  return { ok: true };
}

function inAccount(meta: SyncMetaFile): boolean {
  const { relayUrl, relayAccount } = meta._syncMeta();
  return Boolean(relayUrl && relayAccount);
}
