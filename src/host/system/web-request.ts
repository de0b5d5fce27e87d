// Asks web services for the page. Whatever the page is made to ask, it never reaches this computer or the family's own
// network through the host.

import { lookup, type LookupAddress } from 'node:dns';
import { request as httpRequest, type IncomingMessage } from 'node:http';
import { request as httpsRequest } from 'node:https';
import { isIP, type LookupFunction } from 'node:net';
import type { api, WebAnswer, WebCall } from '../../shared/bridge/api';
import type { Handlers } from '../../shared/bridge/table';
import { isInternalAddress } from './internal-address';

const REFUSED = 'Requests to private/internal network addresses are not allowed';
const REDIRECTS = 10;
const ANSWER_MAX = 64 * 1024 * 1024;

/** Finds all addresses of a name. */
export type Resolve = (
  name: string,
  found: (error: Error | null, addresses: LookupAddress[]) => void,
) => void;

export interface WebRequestOptions {
  resolve?: Resolve;
  isRefused?: (address: string) => boolean;
}

export function apiChannels({
  resolve = (name, found) => lookup(name, { all: true }, found),
  isRefused = isInternalAddress,
}: WebRequestOptions = {}): Handlers<typeof api> {
  /** Hands the connection only addresses that were looked at: a name may have another one a moment later. */
  const lookupChecked: LookupFunction = (name, { all }, found) =>
    resolve(name, (error, addresses) => {
      const problem =
        error ?? (addresses.some(({ address }) => isRefused(address)) ? new Error(REFUSED) : null);
      if (problem || all) return found(problem, problem ? [] : addresses);
      found(null, addresses[0]!.address, addresses[0]!.family);
    });

  function check(url: string): URL {
    const address = URL.canParse(url) ? new URL(url) : null;
    const host = address?.hostname.replace(/^\[|\]$/g, '') ?? '';
    if (!address || !/^https?:$/.test(address.protocol) || host === 'localhost') throw new Error(REFUSED);
    if (isIP(host) && isRefused(host)) throw new Error(REFUSED);
    return address;
  }

  async function exchange(what: WebCall, signal: AbortSignal): Promise<WebAnswer> {
    let next: Sending = {
      url: check(what.url),
      method: what.method ?? 'GET',
      headers: { ...what.headers },
      body: bodyOf(what.body),
    };
    for (let hops = 0; hops <= REDIRECTS; hops++) {
      const answer = await send(next, lookupChecked, signal);
      const status = answer.statusCode!;
      const target = [301, 302, 303, 307, 308].includes(status) && answer.headers.location;
      if (!target) {
        const text = await textOf(answer);
        return { ok: status >= 200 && status <= 299, status, text, json: jsonOf(text) };
      }
      answer.destroy();
      next = redirected(next, check(new URL(target, next.url).href), status);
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

function send(
  { url, method, headers, body }: Sending,
  lookupChecked: LookupFunction,
  signal: AbortSignal,
): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    const request = url.protocol === 'https:' ? httpsRequest : httpRequest;
    // A connection of its own: one that others left open was made to an address that nobody looked at here.
    const call = request(url, { method, headers, signal, agent: false, lookup: lookupChecked }, resolve);
    call.on('error', reject);
    if (body !== null && !call.hasHeader('content-length') && !call.hasHeader('transfer-encoding'))
      call.setHeader('content-length', Buffer.byteLength(body));
    call.end(body ?? undefined);
  });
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

async function textOf(answer: IncomingMessage): Promise<string> {
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const piece of answer as AsyncIterable<Uint8Array>) {
    size += piece.length;
    if (size > ANSWER_MAX) throw new Error('The answer of the service is too large.');
    pieces.push(piece);
  }
  return new TextDecoder().decode(Buffer.concat(pieces));
}

function jsonOf(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}
