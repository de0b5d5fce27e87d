// Seals the numbered chunks in which photos and videos lie on the relay. The reader is `_decMediaChunk`.

import { createCipheriv, randomBytes } from 'node:crypto';
import { _encBlob, _khm1Aad, KHM1_HEAD, KHM1_MAGIC } from '../../core/envelope';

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

/** The body of one chunk in the given form. */
export function _mediaChunkBody(raw: Uint8Array, key: Uint8Array, index: number, form: string): Buffer {
  if (form === 'm1') return _encMediaChunk(raw, key, index);
  const text = Buffer.from(raw.buffer, raw.byteOffset, raw.byteLength).toString('base64');
  return Buffer.from(JSON.stringify(_encBlob(text, key)), 'utf8');
}

export function _encMediaChunk(raw: Uint8Array, key: Uint8Array, index: number): Buffer {
  const { head, seal, end } = sealing(key, index);
  return Buffer.concat([head, seal(raw), end()]);
}

const PIECE = 1024 * 1024;

/** The same body, sealed while it travels: less memory to fill, and what was just sealed is sent while it is at hand. */
export function* sealedPieces(raw: Uint8Array, key: Uint8Array, index: number): Generator<Buffer, void> {
  const { head, seal, end } = sealing(key, index);
  yield head;
  for (let at = 0; at < raw.length; at += PIECE) yield seal(raw.subarray(at, at + PIECE));
  yield end();
}

function sealing(key: Uint8Array, index: number) {
  const iv = randomBytes(KHM1_HEAD - KHM1_MAGIC.length);
  const cipher = createCipheriv('aes-256-gcm', key, iv);
  cipher.setAAD(_khm1Aad(index));
  return {
    head: Buffer.concat([KHM1_MAGIC, iv]),
    seal: (piece: Uint8Array) => cipher.update(piece),
    end: () => {
      cipher.final();
      return cipher.getAuthTag();
    },
  };
}
