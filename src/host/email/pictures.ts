// Fetches the pictures that the layout of an e-mail names on the web. The page never asks for them itself: any name of the
// web may lead to this computer or to a printer in the house, and the browser would follow it.

import type { IncomingMessage } from 'node:http';
import type { RequestOptions } from 'node:https';
import type { SecureContextOptions } from 'node:tls';
import type { Result } from '../../shared/result';
import { readAll } from '../core/read-all';
import { isPublicAddress } from '../system/internal-address';
import { outside, redirectOf, type OutsideOptions } from '../system/outside';

export interface PictureOptions extends OutsideOptions {
  tls?: SecureContextOptions & Pick<RequestOptions, 'checkServerIdentity'>;
}

const PATIENCE_MS = 15_000;
const REDIRECTS = 5;
const PICTURE_MAX = 8 * 1024 * 1024;
/** Some stores of pictures don't say what they hand out. The browser looks for itself, and shows nothing but pictures. */
const PICTURE = /^(image\/[\w.+-]+|(?:application|binary)\/octet-stream|$)/i;

/** Neither cookies nor a trace of the family go along. */
const HEADERS = { accept: 'image/avif,image/webp,image/*', 'user-agent': 'Mozilla/5.0' };

export function picturesFromWeb({ tls, ...options }: PictureOptions = {}) {
  const { check, ask } = outside({ isRefused: (address) => !isPublicAddress(address), ...options });

  return async (address: string): Promise<Result<{ dataUrl: string }>> => {
    try {
      const signal = AbortSignal.timeout(PATIENCE_MS);
      let next = address;
      for (let hops = 0; hops <= REDIRECTS; hops++) {
        const url = check(next.replace(/^(?:http:)?(?=\/\/)/i, 'https:'));
        const answer = await ask(url, { ...tls, headers: HEADERS, signal });
        const target = redirectOf(answer);
        if (!target) return { ok: true, dataUrl: await read(answer) };
        answer.destroy();
        next = new URL(target, url).href;
      }
      throw new Error('The picture is sent on from one address to the next without end.');
    } catch (error) {
      return { ok: false, error: (error as Error).message };
    }
  };
}

async function read(answer: IncomingMessage): Promise<string> {
  const { statusCode = 0, headers } = answer;
  const [, type] = PICTURE.exec(headers['content-type'] ?? '') ?? [];
  try {
    if (statusCode !== 200 || type === undefined) throw new Error('There is no picture at this address.');
    const picture = await readAll(answer, PICTURE_MAX, 'The picture is too large.');
    const known = type.startsWith('image/') ? type : 'image/png';
    return `data:${known};base64,${picture.toString('base64')}`;
  } finally {
    answer.destroy();
  }
}
