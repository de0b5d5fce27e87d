// Requests that go out to the internet, and never to this computer or the family's own network: whoever named the address
// may have done so to reach what only answers from inside.

import { lookup, type LookupAddress } from 'node:dns';
import { request as httpRequest, type IncomingMessage } from 'node:http';
import { request as httpsRequest, type RequestOptions } from 'node:https';
import { isIP, type LookupFunction } from 'node:net';
import { isInternalAddress } from './internal-address';

const REFUSED = 'Requests to private/internal network addresses are not allowed';

/** Finds all addresses of a name. */
export type Resolve = (
  name: string,
  found: (error: Error | null, addresses: LookupAddress[]) => void,
) => void;

export interface OutsideOptions {
  resolve?: Resolve;
  isRefused?: (address: string) => boolean;
}

export interface Outside {
  /** Throws for an address that may not be asked. */
  check: (url: string) => URL;
  /** `body` is sent whole. Rejects when the address, or the one that its name leads to, is refused. */
  ask: (url: URL, options: RequestOptions, body?: string | null) => Promise<IncomingMessage>;
}

export function outside({
  resolve = (name, found) => lookup(name, { all: true }, found),
  isRefused = isInternalAddress,
}: OutsideOptions = {}): Outside {
  /** Hands the connection only addresses that were looked at: a name may have another one a moment later. */
  const lookupChecked: LookupFunction = (name, { all }, found) =>
    resolve(name, (error, addresses) => {
      const problem =
        error ?? (addresses.some(({ address }) => isRefused(address)) ? new Error(REFUSED) : null);
      if (problem || all) return found(problem, problem ? [] : addresses);
      found(null, addresses[0]!.address, addresses[0]!.family);
    });

  return {
    check(url) {
      const address = URL.canParse(url) ? new URL(url) : null;
      const host = address?.hostname.replace(/^\[|\]$/g, '') ?? '';
      if (!address || !/^https?:$/.test(address.protocol) || host === 'localhost') throw new Error(REFUSED);
      if (isIP(host) && isRefused(host)) throw new Error(REFUSED);
      return address;
    },

    ask: (url, options, body = null) =>
      new Promise((answered, reject) => {
        const request = url.protocol === 'https:' ? httpsRequest : httpRequest;
        // A connection of its own: one that others left open was made to an address that nobody looked at here.
        const call = request(url, { ...options, agent: false, lookup: lookupChecked }, answered);
        call.on('error', reject);
        if (body !== null && !call.hasHeader('content-length') && !call.hasHeader('transfer-encoding'))
          call.setHeader('content-length', Buffer.byteLength(body));
        call.end(body ?? undefined);
      }),
  };
}

/** Where an answer sends whoever asked; null when it is the answer itself. */
export function redirectOf({ statusCode = 0, headers }: IncomingMessage): string | null {
  return ([301, 302, 303, 307, 308].includes(statusCode) && headers.location) || null;
}
