// How an invite is closed: its contents are sealed under a key that only a short spoken code yields. The phones read and
// write the same form.

import { pbkdf2, randomBytes, scrypt } from 'node:crypto';
import { promisify } from 'node:util';
import { _b64url, _unb64url } from '../sync/pairing';
import { _decBlob, _encBlob } from '../core/envelope';

export interface WrappedInvite {
  wrapped: string;
  salt: string;
  kdf: string;
}

/** Without I, L, O and U, so that it can be read aloud. */
const _CROCKFORD = '0123456789ABCDEFGHJKMNPQRSTVWXYZ';
const _INVITE_KDF = 'pbkdf2-sha256-210k';

/** Ten characters, grouped 4-3-3. */
export function _accessCode(): string {
  const code = Array.from(randomBytes(10), (byte) => _CROCKFORD[byte & 31]).join('');
  return `${code.slice(0, 4)}-${code.slice(4, 7)}-${code.slice(7)}`;
}

/** The code as it was meant, however it was typed. */
export function _normCode(code: string): string {
  const plain = code.toUpperCase().replace(/[^0-9A-Z]/g, '');
  return plain.replaceAll('O', '0').replace(/[IL]/g, '1');
}

export async function _wrapInviteDesk(bundle: string, code: string): Promise<WrappedInvite> {
  const salt = randomBytes(16);
  const envelope = _encBlob(bundle, await _deriveWrapKey(code, salt));
  return {
    wrapped: _b64url(Buffer.from(JSON.stringify(envelope), 'utf8')),
    salt: salt.toString('hex'),
    kdf: _INVITE_KDF,
  };
}

/** Throws when the code isn't the invite's. The form that it names is only a hint: the seal tells which one it is. */
export async function _unwrapInviteDesk(
  { wrapped, salt, kdf }: Partial<WrappedInvite> & Pick<WrappedInvite, 'wrapped' | 'salt'>,
  code: string,
): Promise<unknown> {
  const derivations = [_deriveWrapKey, _deriveWrapKeyScryptN15];
  if (String(kdf ?? '').startsWith('scrypt')) derivations.reverse();
  for (const derive of derivations) {
    const key = await derive(code, Buffer.from(salt, 'hex'));
    try {
      return JSON.parse(_decBlob(JSON.parse(_unb64url(wrapped).toString('utf8')), key)) as unknown;
    } catch {
      // Another form, or another code.
    }
  }
  throw new Error('That access code didn’t match. Check it and try again.');
}

function _deriveWrapKey(code: string, salt: Buffer): Promise<Buffer> {
  return promisify(pbkdf2)(_normCode(code), salt, 210_000, 32, 'sha256');
}

/** Older computers closed their invites so. */
function _deriveWrapKeyScryptN15(code: string, salt: Buffer): Promise<Buffer> {
  const cost = { N: 2 ** 15, r: 8, p: 1, maxmem: 96 * 1024 * 1024 };
  return new Promise((derived, failed) => {
    scrypt(_normCode(code), salt, 32, cost, (error, key) => (error ? failed(error) : derived(key)));
  });
}
