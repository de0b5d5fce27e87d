// Fetches a part of the export as the window would, with its sign-in. No failure carries an address: a signed link is a key.

import type { SiteWindow } from '../../../shell/index';
import { _srNoUrl } from '../tools/links';
import { _srAbortErr, StreamError } from '../tools/stream-error';
import { hostOf } from './destinations';

export interface PartOptions {
  /** The byte to begin with. */
  range?: number;
  signal?: AbortSignal;
}

/** An answer is handed on whatever it is: whoever reads it knows an expired link from a part. */
export type PartAnswer = Awaited<ReturnType<SiteWindow['request']>>;

export async function openPart(
  site: Pick<SiteWindow, 'request'> | null,
  url: string,
  { signal, range }: PartOptions = {},
): Promise<PartAnswer> {
  if (!site) throw new StreamError('NO_SESSION', 'no Snapchat session');
  if (!hostOf(url)) throw new StreamError('BAD_URL', 'not an https link');
  if (signal?.aborted) throw _srAbortErr();
  try {
    const answer = await site.request(url, { signal, range });
    return { ...answer, body: bodyOf(answer.body, signal) };
  } catch (error) {
    if (signal?.aborted) throw _srAbortErr();
    const { message, code } = error as NodeJS.ErrnoException;
    throw Object.assign(new Error(_srNoUrl(message)), { code });
  }
}

async function* bodyOf(
  body: AsyncIterable<Uint8Array>,
  signal?: AbortSignal,
): AsyncGenerator<Uint8Array, void> {
  try {
    yield* body;
  } catch {
    throw signal?.aborted ? _srAbortErr() : new StreamError('DROPPED', 'the download was cut off');
  }
}
