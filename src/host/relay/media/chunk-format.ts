// Seals the numbered chunks in which photos and videos lie on the relay. The reader is `_decMediaChunk`.

import { createCipheriv, randomBytes } from 'node:crypto';
import { _encBlob, _khm1Aad, KHM1_HEAD, KHM1_MAGIC, TAG_LENGTH } from '../../core/envelope';

/** "m1": the compact form; the empty text: the older one, an envelope around the chunk in base64. */
export type ChunkForm = 'm1' | '';

/** Which form this computer writes. The relay's public configuration says so; until it has, the older one. */
export interface MediaFormat {
  /** Ask once for each media object, before its first chunk, so that its chunks and its manifest agree. */
  _mediaFmtWrite(): ChunkForm;
  /** Takes over what a successful answer of the relay's configuration says. */
  configure(answer: { mediaFmt?: unknown }): void;
}

export function createMediaFormat(): MediaFormat {
  let form: ChunkForm = '';
  return {
    _mediaFmtWrite: () => form,
    configure: (answer) => {
      form = answer.mediaFmt === 'm1' ? 'm1' : '';
    },
  };
}

/**
 * The body of one chunk in the given form. A caller that sends one chunk after another may hand in the buffer to
 * seal into (32 bytes longer than its largest chunk): fresh memory for each costs more than the encryption.
 */
export function _mediaChunkBody(
  raw: Uint8Array,
  key: Uint8Array,
  index: number,
  form: string,
  into?: Uint8Array,
): Buffer {
  if (form === 'm1') return _encMediaChunk(raw, key, index, into);
  const text = Buffer.from(raw.buffer, raw.byteOffset, raw.byteLength).toString('base64');
  return Buffer.from(JSON.stringify(_encBlob(text, key)), 'utf8');
}

/** Encrypted in pieces that stay in the processor's cache until they are copied to their place. */
const PIECE = 128 * 1024;

export function _encMediaChunk(
  raw: Uint8Array,
  key: Uint8Array,
  index: number,
  into: Uint8Array = Buffer.allocUnsafeSlow(raw.length + KHM1_HEAD + TAG_LENGTH),
): Buffer {
  const room = Buffer.from(into.buffer, into.byteOffset, into.byteLength);
  const body = room.subarray(0, raw.length + KHM1_HEAD + TAG_LENGTH);
  const iv = randomBytes(KHM1_HEAD - KHM1_MAGIC.length);
  const cipher = createCipheriv('aes-256-gcm', key, iv);
  cipher.setAAD(_khm1Aad(index));
  body.set(KHM1_MAGIC);
  body.set(iv, KHM1_MAGIC.length);
  for (let at = 0; at < raw.length; at += PIECE) {
    body.set(cipher.update(raw.subarray(at, at + PIECE)), KHM1_HEAD + at);
  }
  cipher.final();
  body.set(cipher.getAuthTag(), KHM1_HEAD + raw.length);
  return body;
}
