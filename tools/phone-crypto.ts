// The family's sealed forms as a phone reads and writes them. Written apart from the app's own code, and stricter than
// a reader has to be, so that a mistake on either side shows.
import { createCipheriv, createDecipheriv, pbkdf2Sync, randomBytes, scryptSync } from 'node:crypto';

export type ChunkForm = 'm1' | 'json';

export interface WrappedInvite {
  wrapped: string;
  salt: string;
  kdf: string;
}

const MAGIC = Buffer.from('KHM1', 'latin1');
const LETTERS = '0123456789ABCDEFGHJKMNPQRSTVWXYZ';
const INVITE_KDF = 'pbkdf2-sha256-210k';

/** The JSON text of an envelope around the text. */
export function seal(text: string, key: Buffer, keyId = 'fam'): string {
  const iv = randomBytes(12);
  const { data, tag } = encrypt(Buffer.from(text, 'utf8'), key, iv);
  const [ivText, tagText, dataText] = [iv, tag, data].map((bytes) => bytes.toString('base64'));
  return JSON.stringify({ v: 1, k: keyId, iv: ivText, tag: tagText, data: dataText });
}

/** The text in an envelope; fails when any field strays from the form. */
export function unseal(envelope: string, key: Buffer): string {
  const fields = JSON.parse(envelope) as Record<string, unknown>;
  const names = Object.keys(fields).join();
  if (names !== 'v,k,iv,tag,data') throw new Error(`An envelope has the fields ${names}.`);
  if (fields.v !== 1 || fields.k !== 'fam')
    throw new Error(`An envelope says version ${String(fields.v)}, key ${String(fields.k)}.`);
  const [iv, tag, data] = [fields.iv, fields.tag, fields.data].map(fromBase64) as [Buffer, Buffer, Buffer];
  if (iv.length !== 12 || tag.length !== 16)
    throw new Error(`An envelope has an IV of ${iv.length} and a tag of ${tag.length} bytes.`);
  return decrypt(data, key, iv, tag).toString('utf8');
}

/** One numbered piece of a photo or clip as it lies on the relay. */
export function sealChunk(bytes: Uint8Array, index: number, key: Buffer, form: ChunkForm): Buffer {
  if (form === 'json') return Buffer.from(seal(Buffer.from(bytes).toString('base64'), key));
  const iv = randomBytes(12);
  const { data, tag } = encrypt(bytes, key, iv, position(index));
  return Buffer.concat([MAGIC, iv, data, tag]);
}

export function unsealChunk(body: Buffer, index: number, key: Buffer): { bytes: Buffer; form: ChunkForm } {
  if (body[0] === 0x7b) return { bytes: fromBase64(unseal(body.toString('utf8'), key)), form: 'json' };
  if (body.length < 32 || !body.subarray(0, 4).equals(MAGIC))
    throw new Error(`Chunk ${index} has no known form.`);
  const end = body.length - 16;
  const bytes = decrypt(
    body.subarray(16, end),
    key,
    body.subarray(4, 16),
    body.subarray(end),
    position(index),
  );
  return { bytes, form: 'm1' };
}

/** Ten characters that can be read aloud, grouped 4-3-3. */
export function newAccessCode(): string {
  const code = [...randomBytes(10)].map((byte) => LETTERS[byte % 32]).join('');
  return `${code.slice(0, 4)}-${code.slice(4, 7)}-${code.slice(7)}`;
}

export function wrapInvite(bundle: object, accessCode: string): WrappedInvite {
  const salt = randomBytes(16);
  const envelope = seal(JSON.stringify(bundle), stretch(accessCode, salt));
  return {
    wrapped: Buffer.from(envelope).toString('base64url'),
    salt: salt.toString('hex'),
    kdf: INVITE_KDF,
  };
}

/** An invite as an older computer made it, for readers that must still open those. */
export function wrapOldInvite(bundle: object, accessCode: string): WrappedInvite {
  const salt = randomBytes(16);
  const cost = { N: 2 ** 15, r: 8, p: 1, maxmem: 96 * 1024 * 1024 };
  const envelope = seal(JSON.stringify(bundle), scryptSync(plain(accessCode), salt, 32, cost));
  return {
    wrapped: Buffer.from(envelope).toString('base64url'),
    salt: salt.toString('hex'),
    kdf: 'scrypt-n15',
  };
}

export function unwrapInvite({ wrapped, salt, kdf }: WrappedInvite, accessCode: string): unknown {
  if (kdf !== INVITE_KDF) throw new Error(`A phone can't open an invite of the form ${kdf}.`);
  const envelope = Buffer.from(wrapped, 'base64url').toString('utf8');
  return JSON.parse(unseal(envelope, stretch(accessCode, Buffer.from(salt, 'hex'))));
}

function stretch(accessCode: string, salt: Buffer): Buffer {
  return pbkdf2Sync(plain(accessCode), salt, 210_000, 32, 'sha256');
}

function plain(accessCode: string): string {
  const code = accessCode.toUpperCase().replace(/[^0-9A-Z]/g, '');
  return code.replaceAll('O', '0').replace(/[IL]/g, '1');
}

/** Binds a chunk to its place in its object. */
function position(index: number): Buffer {
  const bytes = Buffer.alloc(8);
  MAGIC.copy(bytes);
  bytes.writeUInt32BE(index % 2 ** 32, 4);
  return bytes;
}

function encrypt(bytes: Uint8Array, key: Buffer, iv: Buffer, bound?: Buffer): { data: Buffer; tag: Buffer } {
  const cipher = createCipheriv('aes-256-gcm', key, iv);
  if (bound) cipher.setAAD(bound);
  const data = Buffer.concat([cipher.update(bytes), cipher.final()]);
  return { data, tag: cipher.getAuthTag() };
}

function decrypt(data: Buffer, key: Buffer, iv: Buffer, tag: Buffer, bound?: Buffer): Buffer {
  const cipher = createDecipheriv('aes-256-gcm', key, iv, { authTagLength: 16 });
  if (bound) cipher.setAAD(bound);
  cipher.setAuthTag(tag);
  return Buffer.concat([cipher.update(data), cipher.final()]);
}

function fromBase64(text: unknown): Buffer {
  const bytes = Buffer.from(String(text), 'base64');
  if (bytes.toString('base64') !== text) throw new Error('A field is not padded standard base64.');
  return bytes;
}
