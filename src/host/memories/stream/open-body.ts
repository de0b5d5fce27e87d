// Looks at the first bytes of a download before anybody takes them for a part: storage answers an expired link with a small
// document, now and then as if all were well.

import { _sniffHead, type HeadSniff } from '../../imports/zip/snap-stream';
import { SR_PK_LOCAL } from '../tools/tuning';

const HEAD_BYTES = 4096;
const SIGNATURE_BYTES = SR_PK_LOCAL.length;
/** Answers of a storage whose link has run out. */
const EXPIRED = new Set([400, 403, 410]);

export type OpenBody =
  /** Refused: `expired-link` or `http-<status>`. */
  | { exp: string; body: null }
  /** The body begins with the bytes that were looked at; `head4` are its first four, if it has so many. */
  | { exp: null; body: AsyncGenerator<Uint8Array, void>; kind: HeadSniff['kind']; head4: Uint8Array };

export async function _srOpenBody({
  status = 0,
  body,
}: {
  status?: number;
  body: AsyncIterable<Uint8Array>;
}): Promise<OpenBody> {
  const chunks = body[Symbol.asyncIterator]();
  let head = Buffer.alloc(0);
  while (head.length < SIGNATURE_BYTES || (head.length < HEAD_BYTES && mayBecomeError(head))) {
    const { done, value } = await chunks.next();
    if (done) break;
    head = Buffer.concat([head, value]);
  }
  const { kind } = _sniffHead(head.subarray(0, HEAD_BYTES));
  const isExpired = kind === 'xml-error' || EXPIRED.has(status);
  if (status >= 400) return { exp: isExpired ? 'expired-link' : `http-${status}`, body: null };
  if (kind === 'xml-error') return { exp: 'expired-link', body: null };
  return {
    exp: null,
    body: from(head, chunks),
    kind,
    head4: Uint8Array.from(head.subarray(0, SIGNATURE_BYTES)),
  };
}

/** So far it's the beginning of some document. */
function mayBecomeError(head: Uint8Array): boolean {
  return _sniffHead(head).kind === 'other' && /^\s*(?:<|$)/.test(Buffer.from(head).toString('utf8'));
}

async function* from(head: Uint8Array, rest: AsyncIterator<Uint8Array>): AsyncGenerator<Uint8Array, void> {
  try {
    if (head.length > 0) yield head;
    for (let next = await rest.next(); !next.done; next = await rest.next()) yield next.value;
  } finally {
    await rest.return?.();
  }
}
