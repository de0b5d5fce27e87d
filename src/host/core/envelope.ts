// The one sealed form in which anything leaves this computer, and the reader of media chunks. The phones read and
// write the same bytes: fields, encodings and the refusal of a foreign key id are fixed.

import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';

/** AES-256-GCM. The key id tells the reader which key it needs, before anything is decrypted. */
export interface Envelope {
  v: 1;
  k: string;
  iv: string;
  tag: string;
  data: string;
}

/** The key id of the family key. */
export const KEYID_FAM = 'fam';

export const KHM1_MAGIC = Buffer.from('KHM1', 'latin1');
/** Magic and IV before the ciphertext; the tag follows it. */
export const KHM1_HEAD = 16;
export const TAG_LENGTH = 16;

export function _encBlob(text: string, key: Uint8Array, keyId: string = KEYID_FAM): Envelope {
  const iv = randomBytes(12);
  const cipher = createCipheriv('aes-256-gcm', key, iv);
  const data = cipher.update(Buffer.from(text, 'utf8'));
  cipher.final();
  return {
    v: 1,
    k: keyId || KEYID_FAM,
    iv: iv.toString('base64'),
    tag: cipher.getAuthTag().toString('base64'),
    data: data.toString('base64'),
  };
}

/** Throws when the envelope was sealed by another key or changed on its way. */
export function _decBlob(envelope: unknown, key: Uint8Array, keyId: string = KEYID_FAM): string {
  const id = _blobKeyId(envelope);
  if (id !== (keyId || KEYID_FAM)) throw new Error(`blob key "${id}" is not available on this device`);
  const { iv, tag, data } = envelope as Envelope;
  return open(key, bytes(iv), bytes(tag), bytes(data)).toString('utf8');
}

export function _blobKeyId(envelope: unknown): string {
  const { k } = envelope as { k?: unknown };
  return typeof k === 'string' && k ? k : KEYID_FAM;
}

/** The form of a stored chunk, told by its first bytes alone; the empty text when it has neither. */
export function _mediaChunkFmt(chunk: Uint8Array): 'json' | 'm1' | '' {
  if (chunk[0] === 0x7b) return 'json';
  const binary = chunk.length >= KHM1_HEAD + TAG_LENGTH && KHM1_MAGIC.every((byte, at) => chunk[at] === byte);
  return binary ? 'm1' : '';
}

/** Binds a chunk to its place in the media object, so that chunks can't be swapped. */
export function _khm1Aad(index: number): Buffer {
  const aad = Buffer.alloc(8);
  KHM1_MAGIC.copy(aad);
  aad.writeUInt32BE(index >>> 0, 4);
  return aad;
}

/** The raw bytes of a chunk of either form. Throws when it can't be read under this key at this index. */
export function _decMediaChunk(body: Uint8Array | ArrayBuffer, key: Uint8Array, index: number): Buffer {
  const chunk = ArrayBuffer.isView(body)
    ? Buffer.from(body.buffer, body.byteOffset, body.byteLength)
    : Buffer.from(body);
  const form = _mediaChunkFmt(chunk);
  if (form === 'json') return bytes(_decBlob(JSON.parse(chunk.toString('utf8')), key));
  if (form === '') throw new Error(`media chunk ${index}: unknown format`);
  const end = chunk.length - TAG_LENGTH;
  return open(
    key,
    chunk.subarray(KHM1_MAGIC.length, KHM1_HEAD),
    chunk.subarray(end),
    chunk.subarray(KHM1_HEAD, end),
    _khm1Aad(index),
  );
}

function open(key: Uint8Array, iv: Uint8Array, tag: Uint8Array, data: Uint8Array, aad?: Uint8Array): Buffer {
  // Without the fixed length a shortened tag, which is easy to forge, would be accepted.
  const decipher = createDecipheriv('aes-256-gcm', key, iv, { authTagLength: TAG_LENGTH });
  if (aad) decipher.setAAD(aad);
  decipher.setAuthTag(tag);
  const plain = decipher.update(data);
  decipher.final();
  return plain;
}

function bytes(base64: string): Buffer {
  return Buffer.from(base64, 'base64');
}
