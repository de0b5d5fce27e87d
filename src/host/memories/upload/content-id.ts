// The ids under which memories reach the family. They are made of the bytes, so that one photo has one id in a family however
// often and wherever it turns up, and another id in every other family.

import { createHash } from 'node:crypto';

export { sha256File } from '../../imports/zip/entry-extract';

class IdError extends Error {
  constructor(
    readonly code: 'BAD_NAMESPACE' | 'BAD_DIGEST',
    message: string,
  ) {
    super(message);
  }
}

/** The namespace that RFC 4122 gives to addresses. */
const URL_NAMESPACE = '6ba7b811-9dad-11d1-80b4-00c04fd430c8';
/** Never to change: every id of every family would, and all memories would go up a second time. */
const LABEL = 'kinhaven-snap:';

/** The name-based UUID of RFC 4122, version 5. */
export function uuidV5(namespace: string, name: string | Uint8Array): string {
  if (!/^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i.test(namespace))
    throw new IdError('BAD_NAMESPACE', 'namespace must be a UUID');
  const bytes = createHash('sha1')
    .update(Buffer.from(namespace.replaceAll('-', ''), 'hex'))
    .update(name)
    .digest()
    .subarray(0, 16);
  bytes[6] = (bytes[6]! & 0x0f) | 0x50;
  bytes[8] = (bytes[8]! & 0x3f) | 0x80;
  return bytes.toString('hex').replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
}

/** The id of a photo or video, from the SHA-256 of its file in hex. */
export function mediaId(namespace: string, digest: string): string {
  if (!/^[\da-f]{64}$/i.test(digest)) throw new IdError('BAD_DIGEST', 'mediaId needs a SHA-256 hex digest');
  return uuidV5(namespace, digest.toLowerCase());
}

/** The family's own namespace. It tells of the key, so it's made anew for each run and kept nowhere. */
export function _srNamespace(familyKey: Uint8Array): string {
  return uuidV5(URL_NAMESPACE, LABEL + createHash('sha256').update(familyKey).digest('hex'));
}
