// One HTTPS request. The built-in `fetch` gives up after five minutes, which a large upload on a slow line needs.

import type { ClientRequest, IncomingHttpHeaders } from 'node:http';
import { Agent, request } from 'node:https';
import { pipeline } from 'node:stream';

export interface Sending {
  headers?: Record<string, string>;
  /** Bytes travel as a sealed blob, any other record as JSON. */
  body?: Uint8Array | Pieces | object;
  /** Milliseconds until the request is given up. */
  limit: number;
  /** The limit begins anew with every piece of the answer: a large one may take its time as long as it moves. */
  patient?: boolean;
}

/** A blob that is made while it travels. */
export class Pieces {
  constructor(
    readonly length: number,
    readonly bytes: Iterable<Uint8Array>,
  ) {}
}

export interface Received {
  status: number;
  /** The status is one of success. */
  ok: boolean;
  headers: IncomingHttpHeaders;
  body: Buffer;
  /** The body as a record; an empty one when it is none. Its fields are whatever the relay wrote. */
  json<Fields extends object>(): Partial<Fields>;
}

export type Send = (method: string, url: string, sending: Sending) => Promise<Received>;

/** Runs `act` after so many milliseconds, unless the answer is called before. */
export type After = (ms: number, act: () => void) => () => void;

export interface Connecting {
  /** The certificate to trust in place of the system's authorities. */
  ca?: string;
  after?: After;
}

/** For the calls that say so without a body. */
export const JSON_TYPE = { 'content-type': 'application/json' };

/** No answer came. The message is for parents; `cause` says what happened. */
export class NoAnswer extends Error {
  constructor(
    readonly timedOut: boolean,
    cause?: unknown,
  ) {
    const what = timedOut
      ? 'Your family’s relay took too long to answer'
      : 'Your family’s relay can’t be reached';
    super(`${what}. Check your internet connection and try again.`, { cause });
  }
}

/** Shorter than servers keep an idle connection, so that no request meets one that is just being closed. */
const IDLE = 4_000;
/** More than twice what the relay takes in. */
const ANSWER_MAX = 64 * 1024 * 1024;

export const later: After = (ms, act) => {
  const timer = setTimeout(act, ms);
  return () => clearTimeout(timer);
};

export function createSend({ ca, after = later }: Connecting = {}): Send {
  const agent = new Agent({ ca, keepAlive: true, timeout: IDLE });

  return (method, url, { headers, body, limit, patient }) =>
    new Promise((answered, failed) => {
      const isBlob = body instanceof Uint8Array || body instanceof Pieces;
      const bytes = isBlob || body === undefined ? body : JSON.stringify(body);
      const type = body && { 'content-type': isBlob ? 'application/octet-stream' : 'application/json' };
      const length = bytes instanceof Pieces && { 'content-length': String(bytes.length) };
      let call: ClientRequest;
      try {
        call = request(url, { method, agent, headers: { ...type, ...length, ...headers } });
      } catch (cause) {
        // An address that is none.
        return failed(new NoAnswer(false, cause));
      }
      let stop = after(limit, () => fail(true));

      function fail(timedOut: boolean, cause?: unknown): void {
        stop();
        failed(new NoAnswer(timedOut, cause));
        call.destroy();
      }

      call.on('error', (error) => fail(false, error));
      call.on('response', (message) => {
        const parts: Buffer[] = [];
        let length = 0;
        message.on('data', (part: Buffer) => {
          parts.push(part);
          length += part.length;
          if (length > ANSWER_MAX) fail(false, new Error('The answer is too long.'));
          if (!patient) return;
          stop();
          stop = after(limit, () => fail(true));
        });
        message.on('error', (error) => fail(false, error));
        message.on('end', () => {
          stop();
          answered(receive(message.statusCode ?? 0, message.headers, Buffer.concat(parts)));
          // Refused before all was sent: the rest needn't go.
          if (!call.writableFinished) call.destroy();
        });
      });
      // What goes wrong on the way is told by the call's own events.
      if (bytes instanceof Pieces) pipeline(bytes.bytes, call, () => undefined);
      else call.end(bytes);
    });
}

function receive(status: number, headers: IncomingHttpHeaders, body: Buffer): Received {
  return {
    status,
    ok: status >= 200 && status < 300,
    headers,
    body,
    json<Fields extends object>() {
      try {
        const value: unknown = JSON.parse(body.toString('utf8'));
        if (typeof value === 'object' && value !== null && !Array.isArray(value))
          return value as Partial<Fields>;
      } catch {
        // A page of some server on the way, for one.
      }
      return {};
    },
  };
}

/** The form in which a relay's address is stored: its paths begin with the slash. */
export function _base(url: string): string {
  return url.trim().replace(/\/+$/, '');
}

export function _isSecure(url: string): boolean {
  return url.startsWith('https://');
}
