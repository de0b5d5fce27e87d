// The small web server that a phone on the same network talks to. Whoever comes without this run's token learns nothing.

import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { _getMobileHTML } from './page';

/** What the phone's page sends; every field is whatever the phone wrote. */
export interface SentCapture {
  kidId?: unknown;
  type?: unknown;
  text?: unknown;
  photoDataUrl?: unknown;
}

export interface CompanionHooks {
  /** The family's children, read anew each time. */
  family: () => { id: string; name: string }[];
  /** Keeps a capture; answers whether it brought a photo. */
  keep: (capture: SentCapture) => Promise<{ photo: boolean }>;
  onMessage: (text: string) => void;
  print: (line: string) => void;
}

export interface Companion {
  readonly token: string;
  /** Begins to listen, once for all who ask; answers the port. */
  open(): Promise<number>;
  /** Leaves a message for whichever phone asks first, and hands it to those that listen. */
  readonly _mobilePush: (message: { type: 'confirm' | 'ai'; text: string }) => void;
  close(): void;
}

/** In characters; the photo in it is a third longer than its bytes. */
const BODY_MAX = 30 * 1024 * 1024;

export function createCompanion({ family, keep, onMessage, print }: CompanionHooks): Companion {
  const token = randomBytes(16).toString('hex');
  const queue: object[] = [];
  const streams = new Set<ServerResponse>();

  const _mobilePush: Companion['_mobilePush'] = (message) => {
    queue.push(message);
    for (const stream of streams) stream.write(frame(message));
  };

  const routes: Record<string, (request: IncomingMessage, response: ServerResponse) => unknown> = {
    'GET /': (_, response) =>
      response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' }).end(_getMobileHTML(token)),

    'GET /events'(_, response) {
      response.writeHead(200, {
        'content-type': 'text/event-stream',
        'cache-control': 'no-cache',
        connection: 'keep-alive',
      });
      response.write(frame({ type: 'connected' }));
      streams.add(response);
      response.on('close', () => streams.delete(response));
    },

    'GET /family': (_, response) => sendJson(response, 200, { family: family() }),
    'GET /poll': (_, response) => sendJson(response, 200, { messages: queue.splice(0) }),

    async 'POST /capture'(request, response) {
      const body = await bodyOf(request);
      if (body === null) return refuseLarge(request, response);
      try {
        const { photo } = await keep(JSON.parse(body) as SentCapture);
        _mobilePush({ type: 'confirm', text: 'Filed to your laptop ✓' });
        sendJson(response, 200, { ok: true, photo });
      } catch (error) {
        sendJson(response, 400, { ok: false, error: (error as Error).message });
      }
    },

    async 'POST /message'(request, response) {
      const body = await bodyOf(request);
      if (body === null) return refuseLarge(request, response);
      let text: unknown;
      try {
        ({ text } = JSON.parse(body) as { text?: unknown });
      } catch {
        return response.writeHead(400).end('Bad request');
      }
      if (text && typeof text === 'string') onMessage(text);
      sendJson(response, 200, { ok: true });
    },
  };

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const [path = '', query] = (request.url ?? '').split('?', 2);
    const given = [new URLSearchParams(query).get('t'), request.headers['x-kinhaven-token']];
    const isKnown = given.some((each) => typeof each === 'string' && isSame(each, token));
    print(`[phone] ${request.method} ${path} ${isKnown ? 'with' : 'without'} the right token`);
    if (!isKnown) return void response.writeHead(401).end('Unauthorized');
    const route = `${request.method} ${path}`;
    if (!Object.hasOwn(routes, route)) return void response.writeHead(404).end();
    await routes[route]!(request, response);
  }

  const server = createServer((request, response) => {
    // The phone went away in the middle.
    answer(request, response).catch(() => response.destroy());
  });
  let opening: Promise<number> | null = null;

  async function listen(): Promise<number> {
    server.listen(0, '0.0.0.0');
    await once(server, 'listening');
    return (server.address() as AddressInfo).port;
  }

  return {
    token,
    _mobilePush,
    open() {
      opening ??= listen().catch((error: Error) => {
        opening = null;
        throw error;
      });
      return opening;
    },
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}

/** Takes as long whatever the two have in common, their length included. */
function isSame(given: string, token: string): boolean {
  const [one, other] = [given, token].map((text) => createHash('sha256').update(text).digest());
  return timingSafeEqual(one!, other!);
}

function frame(message: object): string {
  return `data: ${JSON.stringify(message)}\n\n`;
}

function sendJson(response: ServerResponse, status: number, value: object): void {
  response.writeHead(status, { 'content-type': 'application/json', 'cache-control': 'no-cache' });
  response.end(JSON.stringify(value));
}

/** Null when it is longer than a capture may be; the rest of it is then still on its way. */
async function bodyOf(request: IncomingMessage): Promise<string | null> {
  const parts: string[] = [];
  let length = 0;
  request.setEncoding('utf8');
  for await (const part of request.iterator({ destroyOnReturn: false }) as AsyncIterable<string>) {
    length += part.length;
    if (length > BODY_MAX) return null;
    parts.push(part);
  }
  return parts.join('');
}

function refuseLarge(request: IncomingMessage, response: ServerResponse): void {
  const words = 'Photo too large';
  response.writeHead(413, { 'content-length': words.length, connection: 'close' }).write(words);
  // A phone reads the answer once it has sent everything, so the rest is let through to nowhere before the line closes.
  request.on('end', () => response.end()).resume();
}
