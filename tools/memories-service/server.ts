// A stand-in for the service that hands out a family's memories, on this computer only: sign-in, now and then a check, the
// page of the export and its parts behind links that expire.
//
//   const service = await startMemoriesService({ parts: ['/…/mydata~1767225600000.zip', '/…/mydata~1767225600000-2.zip'] });
//   app settings: service.settings           // its hosts in place of the real ones
//   service.next(2, { cutAt: 1_000_000 });   // what happens to the next request for a part; see storage.ts
//   service.expireLinks(); service.signOut(); service.page.opens = 'mouse';
//
// It speaks https with the local relay's certificate: whoever trusts that one trusts this (see relay/server.ts).

import { randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import type { Settings } from '../../src/shared/settings';
import { testCertificate, type TestCertificate } from '../relay/certificate';
import { checkPage, exportPage, signInPage, type ExportPage } from './pages';
import { partOf, refuse, servePart, type Part, type PartEffect, type PartSource } from './storage';

export interface MemoriesServiceOptions {
  parts: PartSource[];
  /** For how long a link takes new requests, in seconds. */
  linkLife?: number;
}

export interface MemoriesService extends TestCertificate {
  /** For the app: the service's hosts. */
  settings: Pick<Settings, 'snapchat'>;
  /** How the export's page looks from now on. */
  page: Omit<ExportPage, 'parts'>;
  /** A parent must first show that nobody is a robot. */
  check: boolean;
  /** The status that a page of the service fails with for whoever has signed in; null shows it. */
  failsWith: (path: string) => number | null;
  /** What the app has fetched by itself, the oldest first. */
  requests: { part: string; from: number }[];
  /** By the place of the part in the list, from 1; `any` for whichever comes. Effects wait in line. */
  next(part: number | 'any', effect: PartEffect, times?: number): void;
  /** A fresh link to a part, as a press of its "Download" ends at. */
  link(part: number): string;
  /** Ends every sign-in. */
  signOut(): void;
  /** No link that was handed out so far takes another request. */
  expireLinks(): void;
  close(): Promise<void>;
}

const PAGE = '/v2/download-my-data';
const SIGNED_IN = 'session=';

export async function startMemoriesService({
  parts: sources,
  linkLife = 600,
}: MemoriesServiceOptions): Promise<MemoriesService> {
  const certificate = await testCertificate();
  const parts = sources.map(partOf);
  const sessions = new Set<string>();
  const links = new Map<string, { part: Part; until: number }>();
  let effects: { part: number | 'any'; effect: PartEffect; times: number }[] = [];

  const server = createServer(
    { cert: certificate.certificate, key: certificate.key },
    (request, response) => {
      response.setHeader('content-type', 'text/html');
      const url = new URL(request.url!, `https://${request.headers.host}`);
      if (url.hostname === '127.0.0.1') storage(url, request, response);
      else if (url.hostname === 'auth.localhost') signIn(url, request, response);
      else account(url, request, response);
    },
  );
  await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready));
  const { port } = server.address() as AddressInfo;

  /** A parent signs in on a host of its own, which sends them back with a ticket. */
  function signIn(url: URL, request: IncomingMessage, response: ServerResponse): void {
    const next = url.searchParams.get('next') ?? PAGE;
    if (request.method !== 'POST') return void response.end(signInPage(next));
    const ticket = randomBytes(8).toString('hex');
    sessions.add(ticket);
    send(response, `https://localhost:${port}/ticket?is=${ticket}&next=${encodeURIComponent(next)}`);
  }

  function account(
    { pathname, searchParams }: URL,
    request: IncomingMessage,
    response: ServerResponse,
  ): void {
    if (pathname === '/ticket') {
      response.setHeader(
        'set-cookie',
        `${SIGNED_IN}${searchParams.get('is')}; Secure; HttpOnly; Path=/; Max-Age=86400`,
      );
      return send(response, searchParams.get('next')!);
    }
    if (pathname === '/check') {
      service.check = false;
      return send(response, PAGE);
    }
    if (!isSignedIn(request)) {
      // Only a browser finds that host by itself.
      if (isInWindow(request))
        return send(response, `https://auth.localhost:${port}/login?next=${encodeURIComponent(PAGE)}`);
      return void response.end(signInPage(PAGE));
    }
    const status = service.failsWith(pathname);
    if (status) return void response.writeHead(status).end('<p>Sorry. Too many requests.');
    if (service.check) return void response.end(checkPage());
    if (pathname === PAGE) return void response.end(exportPage({ ...service.page, parts }));
    const part = parts[Number(searchParams.get('at'))];
    if (pathname !== `${PAGE}/part` || !part)
      return void response.writeHead(404).end('<p>There is nothing here.');
    send(response, signedLink(part));
  }

  function isSignedIn({ headers }: IncomingMessage): boolean {
    const cookies = headers.cookie?.split('; ') ?? [];
    return cookies.some(
      (cookie) => cookie.startsWith(SIGNED_IN) && sessions.has(cookie.slice(SIGNED_IN.length)),
    );
  }

  function signedLink(part: Part): string {
    const signature = randomBytes(32).toString('hex');
    links.set(signature, { part, until: Date.now() + linkLife * 1000 });
    const date = `${new Date().toISOString().replace(/[-:]|\.\d+/g, '')}`;
    return `https://127.0.0.1:${port}/exports/${part.name}?x-goog-date=${date}&x-goog-expires=${linkLife}&x-goog-signature=${signature}`;
  }

  function storage({ searchParams }: URL, request: IncomingMessage, response: ServerResponse): void {
    const { part, until } = links.get(searchParams.get('x-goog-signature') ?? '') ?? { until: 0 };
    if (!part) return refuse(response, 403, 'SignatureDoesNotMatch');
    if (until <= Date.now()) return refuse(response, 400, 'ExpiredToken');
    const inWindow = isInWindow(request);
    const [, from = 0] = /^bytes=(\d+)-/.exec(request.headers.range ?? '') ?? [];
    if (!inWindow) service.requests.push({ part: part.name, from: Number(from) });
    const place = parts.indexOf(part) + 1;
    const found = effects.find(
      (one) => (one.part === 'any' || one.part === place) && (one.effect.inWindow ?? false) === inWindow,
    );
    if (found) found.times--;
    effects = effects.filter(({ times }) => times > 0);
    servePart(part, request, response, found?.effect ?? {});
  }

  const service: MemoriesService = {
    ...certificate,
    settings: {
      snapchat: {
        domain: 'localhost',
        accountHost: `localhost:${port}`,
        pageHosts: ['auth.localhost'],
        storageHost: '127.0.0.1',
      },
    },
    page: { opens: 'here', folded: false },
    check: false,
    failsWith: () => null,
    requests: [],
    next: (part, effect, times = 1) => void effects.push({ part, effect, times }),
    link: (part) => signedLink(parts[part - 1]!),
    signOut: () => sessions.clear(),
    expireLinks() {
      for (const link of links.values()) link.until = 0;
    },
    async close() {
      server.closeAllConnections();
      await new Promise((done) => server.close(done));
    },
  };
  return service;
}

function isInWindow({ headers }: IncomingMessage): boolean {
  return headers['sec-fetch-mode'] === 'navigate';
}

function send(response: ServerResponse, to: string): void {
  response.writeHead(302, { location: to }).end();
}
