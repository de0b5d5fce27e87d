// The contract between page and host is data: each method of the bridge names the channel that it reaches and,
// where its arguments are packed into a record, how. The page's `kinhaven`, the host's dispatch and the fakes of
// tests are all derived from it.

import type { Leaving } from '../leaving';

export interface Request<Channel extends string = string, Sent extends unknown[] | null = unknown[] | null> {
  readonly kind: 'request';
  readonly channel: Channel;
  /** Turns the method's arguments into what is sent; null sends them as they are. */
  readonly pack: ((...args: never[]) => unknown[]) | null;
  readonly sent?: Sent;
}

export interface Event<Channel extends string = string> {
  readonly kind: 'event' | 'off';
  readonly channel: Channel;
  /** Turns the event's payload into the callback's arguments; null hands the payload on as the one argument. */
  readonly unpack: ((payload: never) => unknown[]) | null;
}

export type Table = { readonly [method: string]: Request | Event };

export function request<const Channel extends string>(channel: Channel): Request<Channel, null>;
export function request<const Channel extends string, Args extends unknown[], Sent extends unknown[]>(
  channel: Channel,
  pack: (...args: Args) => [...Sent],
): Request<Channel, Sent>;
export function request(channel: string, pack: ((...args: never[]) => unknown[]) | null = null): Request {
  return { kind: 'request', channel, pack };
}

/** A subscription. Without `unpack` the callback receives the event's payload as its only argument. */
export function event<const Channel extends string>(
  channel: Channel,
  unpack: ((payload: never) => unknown[]) | null = null,
): Event<Channel> {
  return { kind: 'event', channel, unpack };
}

/** Ends one registration that `event` of the same channel made for the same callback. */
export function off<const Channel extends string>(channel: Channel): Event<Channel> {
  return { kind: 'off', channel, unpack: null };
}

type AnyMethod = (...args: never[]) => unknown;

/** One area of the bridge: its methods' types and the table row of each. */
export interface Area<Methods, Rows> {
  readonly rows: Rows;
  readonly methods?: Methods;
}

/**
 * `area<CalendarArea>()({ get: request('calendar:get'), … })`. The compiler wants a row for every method.
 */
export function area<Methods>() {
  return <const Rows extends { readonly [M in keyof Methods]: Request | Event }>(
    rows: Rows,
  ): Area<Methods, Rows> => ({
    rows,
  });
}

/** Several features may answer methods of one area: `join(account, media)` is the area that the page sees. */
export function join<A, RA, B, RB>(first: Area<A, RA>, second: Area<B, RB>): Area<A & B, RA & RB> {
  return { rows: { ...first.rows, ...second.rows } };
}

/** The host is handed what the page has asked about, and asks no more. */
type Arrived<Given extends unknown[]> = {
  [At in keyof Given]: Given[At] extends Leaving<infer Thing> ? Thing : Given[At];
};

type MethodsOf<A> = A extends Area<infer Methods, unknown> ? Methods : never;
type RowsOf<A> = A extends { readonly rows: infer Rows } ? Rows : never;
type Answer<F> = F extends (...args: never[]) => infer R ? Awaited<R> : never;
type Args<F> = F extends (...args: infer P) => unknown ? P : never;

/** The methods of an area that reach one channel: as a rule one, for some channels two. */
type Reaching<Rows, Channel> = {
  [M in keyof Rows]: Rows[M] extends { kind: 'request'; channel: Channel } ? M : never;
}[keyof Rows];

type RequestChannel<Rows> = {
  [M in keyof Rows]: Rows[M] extends { kind: 'request'; channel: infer C extends string } ? C : never;
}[keyof Rows];

type Sent<Methods, Rows, M extends keyof Rows> = M extends keyof Methods
  ? Rows[M] extends Request<string, infer Packed>
    ? Packed extends unknown[]
      ? Packed
      : Arrived<Args<Methods[M]>>
    : never
  : never;

type AnswerOf<Methods, M> = M extends keyof Methods ? Answer<Methods[M]> : never;

/** What the host must answer for an area: one function for each channel, typed from the page's side. */
export type Handlers<A> = {
  [C in RequestChannel<RowsOf<A>>]: (
    ...args: Sent<MethodsOf<A>, RowsOf<A>, Reaching<RowsOf<A>, C>>
  ) =>
    | AnswerOf<MethodsOf<A>, Reaching<RowsOf<A>, C>>
    | Promise<AnswerOf<MethodsOf<A>, Reaching<RowsOf<A>, C>>>;
};

/** The page's view of an area. */
export type Methods<A> = MethodsOf<A>;

/** Any table of handlers, as the dispatch sees it. */
export type AnyHandlers = { readonly [channel: string]: (...args: never[]) => unknown };

/** How the page's side of the bridge reaches the host. */
export interface Transport {
  request(channel: string, args: unknown[]): Promise<unknown>;
  /** One listener for each channel that anybody subscribes to. */
  listen(channel: string, listener: (payload: unknown) => void): void;
}

/** Builds one area's object from its rows. Each subscription adds one registration, however often it is made. */
export function connect<Methods>(rows: Table, transport: Transport, registrations: Registrations): Methods {
  const methods: Record<string, AnyMethod> = {};
  for (const [name, row] of Object.entries(rows)) {
    if (row.kind === 'request') {
      const pack = row.pack as ((...args: unknown[]) => unknown[]) | null;
      methods[name] = (...args: unknown[]) =>
        transport.request(row.channel, pack ? pack(...args) : trimAbsent(args));
    } else if (row.kind === 'event') {
      const unpack = row.unpack as ((payload: unknown) => unknown[]) | null;
      methods[name] = (callback: (...args: unknown[]) => void) => {
        let listeners = registrations.get(row.channel);
        if (!listeners) {
          registrations.set(row.channel, (listeners = []));
          const heard = listeners;
          transport.listen(row.channel, (payload) => {
            // One that ends its registration while it runs must not have the next one skipped.
            for (const each of heard.slice()) each.run(payload);
          });
        }
        listeners.push({ callback, run: (payload) => callback(...(unpack ? unpack(payload) : [payload])) });
      };
    } else {
      methods[name] = (callback: (...args: unknown[]) => void) => {
        const listeners = registrations.get(row.channel) ?? [];
        const at = listeners.findIndex((each) => each.callback === callback);
        if (at >= 0) listeners.splice(at, 1);
      };
    }
  }
  return Object.freeze(methods) as Methods;
}

export type Registrations = Map<
  string,
  { callback: (...args: unknown[]) => void; run: (payload: unknown) => void }[]
>;

/** An argument left out stays out, so that the host's own defaults apply. */
function trimAbsent(args: unknown[]): unknown[] {
  let end = args.length;
  while (end > 0 && args[end - 1] === undefined) end--;
  return args.slice(0, end);
}
