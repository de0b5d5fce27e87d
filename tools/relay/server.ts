// A small relay on this computer, for tests and for trying the app: real HTTPS, real WebSocket, own certificate.
//
//   const relay = await startRelay();
//   relay.next('POST /v1/push', { status: 500 });       // see switches.ts
//   await relay.receive({ from: 'school@example.com', subject: 'Excursion', text: '…', trusted: true });
//
// Who calls it must trust its certificate, and nobody needs to switch a check off for that:
// - code under test in the same process: hand it `trustingFetch(relay.certificate)` (trust.ts) as its `fetch`, and
//   `{ ca: relay.certificate }` to `ws`;
// - a Node process of its own: start it with NODE_EXTRA_CA_CERTS=<relay.certificateFile>; Node reads that only at start;
// - Chromium: start it with --ignore-certificate-errors-spki-list=<relay.spki>, which names this one key. The app hands
//   its browser what stands in KINHAVEN_BROWSER_FLAGS.
//
// cli.ts runs it on its own.
import type { IncomingMessage, ServerResponse } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo, Socket } from 'node:net';
import { accountRoutes, granted } from './accounts';
import { testCertificate } from './certificate';
import { deliver, deviceRoutes } from './devices';
import { documentRoutes } from './documents';
import { type IncomingMail, mailRoutes, receive, sendDue } from './mail';
import { mediaRoutes } from './media';
import { pageRoutes } from './pages';
import {
  Answer,
  MAX_BODY,
  Refusal,
  find,
  refuse,
  type FamilyCall,
  type PublicConfig,
  type Relay,
} from './routes';
import { openSockets } from './sockets';
import { openStore, type Account, type Body, type Role } from './state';
import { createSwitches, type Effect, type Switches } from './switches';

export interface RelayOptions {
  /** 0: any free one. */
  port?: number;
  /** Keeps everything in this folder; without it a relay forgets all when it closes. */
  dir?: string;
  now?: () => number;
}

export interface LocalRelay extends Pick<Switches, 'next'> {
  url: string;
  /** PEM text, and the file where it lies. */
  certificate: string;
  certificateFile: string;
  spki: string;
  /** What `/v1/config` answers; change it as you like. */
  config: PublicConfig;
  /** Every call so far, oldest first, at most the last 5,000. */
  calls: SeenCall[];
  /** All that the relay holds of the family registered last. */
  account(): Account;
  read: (body: Body) => Promise<Buffer>;
  /** Mail arrives for the family; null when its sender isn't trusted. */
  receive(mail: IncomingMail): Promise<string | null>;
  /** Puts any bytes into the mailbox, such as a blob that can't be opened or one without a role. */
  plant(bytes: Uint8Array | string): Promise<string>;
  /** Says yes to the next acknowledgement and forgets it, so the same blobs are delivered again. */
  deliverAgain(): void;
  /** Silent sockets stay open but answer no ping and tell nothing. */
  silence(silent?: boolean): void;
  dropSockets: () => void;
  openSockets(account: string): number;
  /** Nothing more fits into the family's storage; `false` gives it room again. */
  fill(full?: boolean): void;
  /** Takes back all switches. */
  behave(): void;
  close(): Promise<void>;
}

export interface SeenCall {
  method: string;
  /** With the query. */
  path: string;
  headers: IncomingMessage['headers'];
  /** Length of the body. */
  bytes: number;
  /** Null while the answer is under way, and for one that never came. */
  status: number | null;
}

type Caller = Pick<FamilyCall, 'account' | 'role' | 'device'>;

const MAX_CALLS = 5_000;
const ROUTES = [
  ...accountRoutes,
  ...deviceRoutes,
  ...documentRoutes,
  ...mediaRoutes,
  ...mailRoutes,
  ...pageRoutes,
];

export async function startRelay(options: RelayOptions = {}): Promise<LocalRelay> {
  const { certificate, key, file, spki } = await testCertificate();
  const store = await openStore(options.dir);
  const switches = createSwitches();
  const calls: SeenCall[] = [];
  const server = createServer({ cert: certificate, key, keepAliveTimeout: 60_000 }, (request, response) => {
    serve(request, response).catch((error: unknown) => {
      console.error('The local relay failed:', error);
      response.destroy();
    });
  });
  let closing = false;
  server.prependListener('connection', (socket: Socket) => closing && socket.destroy());
  const sockets = openSockets(server, store, (request) => meet(request).effect);
  const relay: Relay = {
    store,
    url: '',
    config: { mediaFmt: 'm1' },
    now: options.now ?? Date.now,
    poke: sockets.poke,
    hangUp: sockets.hangUp,
  };
  await new Promise<void>((ready, failed) => {
    server.once('error', failed);
    server.listen(options.port ?? 0, '127.0.0.1', ready);
  });
  relay.url = `https://127.0.0.1:${(server.address() as AddressInfo).port}`;

  function meet(request: IncomingMessage): { seen: SeenCall; effect: Effect | undefined } {
    const { method = 'GET', url: path = '/', headers } = request;
    const seen: SeenCall = { method, path, headers, bytes: 0, status: null };
    calls.push(seen);
    if (calls.length > MAX_CALLS) calls.shift();
    return { seen, effect: switches.take(method, path.split('?')[0]!) };
  }

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method = 'GET', headers } = request;
    const url = new URL(request.url ?? '/', relay.url);
    response.setHeader('date', new Date(relay.now()).toUTCString());
    if (method === 'OPTIONS') return preflight(request, response, url);
    const { seen, effect } = meet(request);
    const match = find(ROUTES, method, url.pathname);
    if (match?.route.page) response.setHeader('access-control-allow-origin', headers.origin ?? '*');
    const cutAt = effect && 'cutRequestAt' in effect ? effect.cutRequestAt : Infinity;
    const body = await readBody(request, cutAt);
    if (!body) return void response.destroy();
    seen.bytes = body.length;

    const answer =
      effect && 'status' in effect
        ? new Answer(effect.status, effect.body ?? {}, effect.headers)
        : await answerOf(match, url.searchParams, headers, body.kept);
    store.changed();
    if (effect && 'delay' in effect) {
      if (!Number.isFinite(effect.delay)) return;
      await new Promise((done) => setTimeout(done, effect.delay));
    }
    seen.status = answer.status;
    send(response, answer, effect && 'cutAnswerAt' in effect ? effect.cutAnswerAt : null);
  }

  async function answerOf(
    match: ReturnType<typeof find>,
    query: URLSearchParams,
    headers: IncomingMessage['headers'],
    body: Buffer | null,
  ): Promise<Answer> {
    try {
      const { route, path } = match ?? refuse(404, 'There is no such call.');
      const caller = route.who ? identify(query, headers, route.who) : ({} as Caller);
      for (const name of route.needs) if (!headers[name]) refuse(400, `The call lacks its header ${name}.`);
      if (!body) return new Answer(413);
      const value: unknown = await route.answer({ relay, path, query, headers, body, ...caller });
      return value instanceof Answer ? value : new Answer(200, value as object);
    } catch (error) {
      if (error instanceof Refusal) return error.answer;
      console.error(`The local relay failed on ${match?.route.call}:`, error);
      return new Answer(500, { error: String(error) });
    }
  }

  /** The account behind the call's token; notes what the relay saw of the device. */
  function identify(
    query: URLSearchParams,
    headers: IncomingMessage['headers'],
    who: readonly Role[],
  ): Caller {
    const grant = granted(store.state, headers.authorization) ?? refuse(401, 'unauthorized');
    const account = store.state.accounts.get(grant.account)!;
    const device = String(headers['x-device-id'] ?? query.get('device') ?? '');
    const known = account.devices.get(device);
    if (grant.dead) {
      if (known) known.deniedAt = relay.now();
      refuse(401, 'unauthorized');
    }
    if (device)
      account.devices.set(device, {
        lastPush: known?.lastPush ?? null,
        deniedAt: known?.deniedAt ?? null,
        at: relay.now(),
        role: grant.role,
        v: String(headers['x-app-version'] ?? known?.v ?? '') || null,
      });
    if (!who.includes(grant.role)) refuse(403, `A token with the role "${grant.role}" may not do this.`);
    return { account, role: grant.role, device };
  }

  function accountOf(id?: string): Account {
    const found = id ? store.state.accounts.get(id) : [...store.state.accounts.values()].at(-1);
    if (!found) throw new Error(id ? `There is no account ${id}.` : 'No family has registered yet.');
    sendDue(found, relay.now());
    return found;
  }

  return {
    url: relay.url,
    certificate,
    certificateFile: file,
    spki,
    config: relay.config,
    calls,
    account: accountOf,
    read: store.get,
    async receive(mail) {
      const id = await receive(relay, accountOf(), mail);
      store.changed();
      return id;
    },
    async plant(bytes) {
      const sender = { role: undefined, from: 'planted', private: false };
      const id = await deliver(relay, accountOf(), Buffer.from(bytes as string), sender);
      store.changed();
      return id;
    },
    next: switches.next,
    deliverAgain: () => switches.next('POST /v1/ack', { status: 200, body: { ok: true } }),
    silence(silent = true) {
      sockets.silent = silent;
    },
    dropSockets: sockets.drop,
    openSockets: (account) => sockets.count(accountOf(account)),
    fill(full = true) {
      const found = accountOf();
      found.cap = full ? found.used : found.used + 50 * 1024 ** 3;
    },
    behave() {
      switches.clear();
      sockets.silent = false;
    },
    async close() {
      closing = true;
      sockets.close();
      server.closeAllConnections();
      // Whoever finds the port free finds everything in the folder.
      await store.close();
      await new Promise((done) => server.close(done));
    },
  };
}

/** The page asks before it calls with its token: a `*` would not cover the header that carries it. */
function preflight(request: IncomingMessage, response: ServerResponse, url: URL): void {
  const method = request.headers['access-control-request-method'] ?? '';
  const allowed = find(ROUTES, method, url.pathname)?.route.page;
  if (!allowed) return void response.writeHead(403).end();
  response.writeHead(204, {
    'access-control-allow-origin': request.headers.origin ?? '*',
    'access-control-allow-methods': 'GET, POST, DELETE',
    'access-control-allow-headers': 'authorization, content-type',
    'access-control-max-age': '600',
  });
  response.end();
}

/** The whole body, its bytes dropped when it is too large; null when the connection broke or is to break at `cutAt`. */
async function readBody(
  request: IncomingMessage,
  cutAt: number,
): Promise<{ length: number; kept: Buffer | null } | null> {
  const parts: Buffer[] = [];
  let length = 0;
  if (cutAt === 0) return null;
  try {
    for await (const part of request as AsyncIterable<Buffer>) {
      length += part.length;
      if (length >= cutAt) return null;
      if (length <= MAX_BODY) parts.push(part);
      else parts.length = 0;
    }
  } catch {
    return null;
  }
  if (cutAt !== Infinity) return null;
  return { length, kept: length <= MAX_BODY ? Buffer.concat(parts) : null };
}

function send(response: ServerResponse, { status, body, headers }: Answer, cutAt: number | null): void {
  const bytes =
    body instanceof Uint8Array
      ? body
      : Buffer.from(typeof body === 'string' ? body : body === null ? '' : JSON.stringify(body));
  const type = body instanceof Uint8Array ? 'application/octet-stream' : 'application/json';
  if (cutAt === 0) return void response.destroy();
  const length = status === 204 || status === 304 ? {} : { 'content-length': bytes.length };
  response.writeHead(status, { 'content-type': type, 'cache-control': 'no-store', ...length, ...headers });
  if (cutAt === null) response.end(bytes);
  else response.write(bytes.subarray(0, cutAt), () => response.destroy());
}
