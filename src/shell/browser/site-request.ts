// Fetches an address as a window would, with its cookies and its name, but straight into the host's hands: several times
// faster than through the browser, and in pieces as they are read.

import { get as getPlain, type IncomingMessage } from 'node:http';
import { get } from 'node:https';
import type { Protocol } from 'devtools-protocol';
import type { SiteWindow } from '../index';

type How = Parameters<SiteWindow['request']>[1];
type Answer = Awaited<ReturnType<SiteWindow['request']>>;

export interface Identity {
  userAgent: string;
  /** The cookies that the window would send to an address. */
  cookies: (url: string) => Promise<Pick<Cookie, 'name' | 'value'>[]>;
}

export type Cookie = Protocol.Network.Cookie;

const HOPS_MAX = 20;

export async function requestAs(url: string, { range = 0, signal }: How, who: Identity): Promise<Answer> {
  let finalUrl: string | null = null;
  for (let hops = 0; hops <= HOPS_MAX; hops++) {
    const here: string = finalUrl ?? url;
    const cookies = (await who.cookies(here)).map(({ name, value }) => `${name}=${value}`);
    const response = await ask(here, signal, {
      accept: '*/*',
      // One that was kept may be gone by the next request, minutes later.
      connection: 'close',
      'user-agent': who.userAgent,
      ...(cookies.length > 0 && { cookie: cookies.join('; ') }),
      ...(range > 0 && { range: `bytes=${range}-` }),
    });
    const { statusCode: status = 0, headers } = response;
    const target = headers.location;
    if (status < 300 || status >= 400 || !target)
      return {
        status,
        headers: Object.fromEntries(Object.entries(headers).map(([name, value]) => [name, String(value)])),
        body: response,
        abort: () => void response.destroy(),
        finalUrl,
        hops,
      };
    response.destroy();
    finalUrl = new URL(target, here).href;
    if (here.startsWith('https:') && !finalUrl.startsWith('https:'))
      throw new Error('The site leads to an address that isn’t encrypted.');
  }
  throw new Error('The site sends every request on to another address.');
}

function ask(
  url: string,
  signal: AbortSignal | undefined,
  headers: Record<string, string>,
): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    const begin = url.startsWith('http:') ? getPlain : get;
    begin(url, { headers, signal }, resolve).on('error', reject);
  });
}

/** Those of a closed browser that it would have sent to an address. */
export function cookiesFor(url: string, all: readonly Cookie[]): Cookie[] {
  const { protocol, hostname, pathname } = new URL(url);
  return all.filter(
    ({ domain, path, secure, session, expires }) =>
      // A leading dot: the domain and all below it.
      (domain.startsWith('.') ? `.${hostname}`.endsWith(domain) : hostname === domain) &&
      `${pathname}/`.startsWith(path.endsWith('/') ? path : `${path}/`) &&
      (!secure || protocol === 'https:') &&
      (session || expires * 1000 > Date.now()),
  );
}
