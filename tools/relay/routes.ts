// How the local relay's calls are written down: each names its path, who may make it and what it answers.
import type { IncomingHttpHeaders } from 'node:http';
import type { Account, Role, Store } from './state';

/** What every call can reach. */
export interface Relay {
  store: Store;
  url: string;
  config: PublicConfig;
  now: () => number;
  /** Wakes every device of the account but the one that wrote. */
  poke: (account: Account, writer: string) => void;
  /** Ends the sockets whose tokens no longer work. */
  hangUp: () => void;
}

/** Answered to everybody, also to devices that belong to no family yet. */
export interface PublicConfig {
  notice?: { text: string; level: string };
  min?: { desktop: string };
  mediaFmt?: 'm1';
}

export interface Call {
  relay: Relay;
  path: Record<string, string>;
  query: URLSearchParams;
  headers: IncomingHttpHeaders;
  body: Buffer;
}

/** A call that came with a token that works. */
export interface FamilyCall extends Call {
  account: Account;
  role: Role;
  /** The device that says it is calling; empty when the call carries none. */
  device: string;
}

export interface Route {
  call: string;
  /** Whose tokens may call; null: no token is asked for. */
  who: readonly Role[] | null;
  /** Headers that the call must carry. */
  needs: readonly string[];
  /** Called by the app's page itself, so the browser asks whether it may. */
  page: boolean;
  answer(call: FamilyCall): unknown;
}

type More = Partial<Pick<Route, 'needs' | 'page'>>;

export const EVERYBODY = ['admin', 'coparent', 'archive'] as const;
export const PARENTS = ['admin', 'coparent'] as const;
export const DEVICE = ['x-device-id', 'x-app-version'] as const;

export const MAX_BODY = 30 * 1024 * 1024;

/** A call that anybody may make. */
export function open(call: string, answer: (call: Call) => unknown, more: More = {}): Route {
  return { call, who: null, needs: [], page: false, ...more, answer };
}

/** A call for the tokens of a family. */
export function family(
  call: string,
  who: readonly Role[],
  answer: (call: FamilyCall) => unknown,
  more: More = {},
): Route {
  return { call, who, needs: [], page: false, ...more, answer };
}

/** Anything but a plain record answered with 200. */
export class Answer {
  constructor(
    readonly status: number,
    readonly body: Uint8Array | string | object | null = null,
    readonly headers: Record<string, string> = {},
  ) {}
}

export class Refusal extends Error {
  readonly answer: Answer;
  constructor(status: number, error: string, more: object = {}) {
    super(error);
    this.answer = new Answer(status, { error, ...more });
  }
}

export function refuse(status: number, error: string, more?: object): never {
  throw new Refusal(status, error, more);
}

/** The route of a call with the named parts of its path; undefined when there is none. */
export function find(
  routes: readonly Route[],
  method: string,
  pathname: string,
): { route: Route; path: Record<string, string> } | undefined {
  const given = [method, ...pathname.split('/').slice(1)];
  for (const route of routes) {
    const wanted = route.call.replace(' /', '/').split('/');
    if (wanted.length !== given.length) continue;
    const path: Record<string, string> = {};
    const fits = wanted.every((part, i) => {
      if (!part.startsWith(':')) return part === given[i];
      path[part.slice(1)] = decode(given[i]!);
      return given[i] !== '';
    });
    if (fits) return { route, path };
  }
  return undefined;
}

export function json<T extends object>(call: Call): Partial<T> {
  try {
    const value: unknown = JSON.parse(call.body.toString('utf8'));
    if (value !== null && typeof value === 'object' && !Array.isArray(value)) return value as Partial<T>;
  } catch {
    // Said below, like any other body that is no record.
  }
  return refuse(400, 'The body must be a JSON record.');
}

export function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

const ENVELOPE =
  /^\{"v":1,"k":"[^"]*","iv":"[A-Za-z0-9+/]{16}","tag":"[A-Za-z0-9+/]{22}==","data":"[A-Za-z0-9+/=]*("\}$|$)/;

/** The relay keeps nothing that it could read: a body must look like an envelope. */
export function needSealed(body: Buffer): void {
  if (!ENVELOPE.test(body.toString('latin1', 0, 300)) || body.toString('latin1', body.length - 2) !== '"}')
    refuse(400, 'The body is not a sealed envelope.');
}

function decode(part: string): string {
  try {
    return decodeURIComponent(part);
  } catch {
    return part;
  }
}
