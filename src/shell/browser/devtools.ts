// A client for the browser's DevTools protocol over the pipe that only this process holds.

import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping';
import type { Readable, Writable } from 'node:stream';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;
type Params<M extends keyof Commands> = Commands[M]['paramsType'];

/** One target's side of the protocol; the connection itself is the browser's. */
export interface Session {
  send<M extends keyof Commands>(method: M, ...params: Params<M>): Promise<Commands[M]['returnType']>;
  on<E extends keyof Events>(event: E, listener: (...payload: Events[E]) => void): void;
}

export interface DevTools extends Session {
  session(id: string): Session;
  /** Settles when the browser's end of the pipe is gone. */
  readonly closed: Promise<void>;
}

type Listener = (payload: unknown) => void;

interface Message {
  id?: number;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
  sessionId?: string;
}

interface Call {
  method: string;
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
}

export function connectDevTools(write: Writable, read: Readable): DevTools {
  const calls = new Map<number, Call>();
  const listeners = new Map<string, Listener[]>();
  let lastId = 0;
  let open = true;
  let tellClosed = (): void => undefined;
  const closed = new Promise<void>((resolve) => void (tellClosed = resolve));

  const end = (): void => {
    if (!open) return;
    open = false;
    for (const { method, reject } of calls.values()) reject(gone(method));
    calls.clear();
    tellClosed();
  };
  for (const stream of [write, read]) for (const event of ['error', 'close']) stream.on(event, end);

  readMessages(read, (text) => {
    const message = JSON.parse(text) as Message;
    if (message.id === undefined) {
      const heard = listeners.get(`${message.sessionId ?? ''} ${message.method}`);
      for (const listener of heard ?? []) listener(message.params);
      return;
    }
    const call = calls.get(message.id);
    calls.delete(message.id);
    if (message.error) call?.reject(new Error(`${call.method}: ${message.error.message}`));
    else call?.resolve(message.result);
  });

  const sessionOf = (sessionId?: string): Session => ({
    send: (method, ...[params]) =>
      new Promise((resolve, reject) => {
        if (!open) return reject(gone(method));
        const id = ++lastId;
        calls.set(id, { method, resolve: resolve as Call['resolve'], reject });
        write.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
      }),
    on: (event, listener) => {
      const key = `${sessionId ?? ''} ${event}`;
      listeners.set(key, [...(listeners.get(key) ?? []), listener as unknown as Listener]);
    },
  });
  return { ...sessionOf(), session: sessionOf, closed };
}

function gone(method: string): Error {
  return new Error(`${method}: the browser is gone`);
}

/** Messages end with a zero byte; a large one comes in many pieces, joined once. */
function readMessages(read: Readable, take: (text: string) => void): void {
  let pieces: Buffer[] = [];
  read.on('data', (data: Buffer) => {
    let from = 0;
    for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, from)) {
      pieces.push(data.subarray(from, end));
      const text = (pieces.length === 1 ? pieces[0]! : Buffer.concat(pieces)).toString('utf8');
      pieces = [];
      from = end + 1;
      take(text);
    }
    if (from < data.length) pieces.push(data.subarray(from));
  });
}
