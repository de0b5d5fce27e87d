// Asks web services for the page. Whatever the page is made to ask, it never reaches this computer or the family's own
// network through the host.

import type { api, WebAnswer, WebCall } from '../../shared/bridge/api';
import type { Handlers } from '../../shared/bridge/table';
import { readAll } from '../core/read-all';
import { outside, redirectOf, type OutsideOptions } from './outside';

const REDIRECTS = 10;
const ANSWER_MAX = 64 * 1024 * 1024;

export function apiChannels(options?: OutsideOptions): Handlers<typeof api> {
  const { check, ask } = outside(options);

  async function exchange(what: WebCall, signal: AbortSignal): Promise<WebAnswer> {
    let next: Sending = {
      url: check(what.url),
      method: what.method ?? 'GET',
      headers: { ...what.headers },
      body: bodyOf(what.body),
    };
    for (let hops = 0; hops <= REDIRECTS; hops++) {
      const { url, method, headers, body } = next;
      const answer = await ask(url, { method, headers, signal }, body);
      const status = answer.statusCode!;
      const target = redirectOf(answer);
      if (!target) {
        const bytes = await readAll(answer, ANSWER_MAX, 'The answer of the service is too large.');
        const text = new TextDecoder().decode(bytes);
        return { ok: status >= 200 && status <= 299, status, text, json: jsonOf(text) };
      }
      answer.destroy();
      next = redirected(next, check(new URL(target, url).href), status);
    }
    throw new Error('The service sends Kinhaven from one address to the next without end.');
  }

  return {
    async 'api:call'(what) {
      const timeout = what.timeout ?? 30_000;
      let limit: AbortSignal | null = null;
      try {
        limit = AbortSignal.timeout(timeout);
        return await exchange(what, limit);
      } catch (error) {
        const tooLate = `The service gave no answer within ${timeout / 1000} seconds.`;
        return { ok: false, error: limit?.aborted ? tooLate : (error as Error).message };
      }
    },
  };
}

interface Sending {
  url: URL;
  method: string;
  headers: Record<string, string>;
  body: string | null;
}

/** What a browser would send on: no body where the answer is to be fetched, no keys to another place. */
function redirected({ url, method, headers, body }: Sending, target: URL, status: number): Sending {
  const isFetched = status === 303 ? method !== 'HEAD' : status <= 302 && method === 'POST';
  const left = [
    ...(isFetched ? ['content-type', 'content-length', 'transfer-encoding'] : []),
    ...(target.origin === url.origin ? [] : ['authorization', 'cookie', 'proxy-authorization', 'host']),
  ];
  return {
    url: target,
    method: isFetched ? 'GET' : method,
    headers: Object.fromEntries(
      Object.entries(headers).filter(([name]) => !left.includes(name.toLowerCase())),
    ),
    body: isFetched ? null : body,
  };
}

function bodyOf(body: unknown): string | null {
  if (body === undefined || body === null) return null;
  return typeof body === 'string' ? body : JSON.stringify(body);
}

function jsonOf(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}
