// Finds who answers a call of the page. Which calls are the page's own is settled before: the window hands over only
// those that its main frame makes while it shows the app's page.

import type { AnyHandlers } from '../shared/bridge/table';

export type Dispatch = (channel: string, args: unknown[]) => Promise<unknown>;

/** Joins the answers of all features. Two that answer one channel are a mistake that would hide one of them. */
export function createDispatch(features: readonly AnyHandlers[]): Dispatch {
  const handlers = new Map<string, (...args: never[]) => unknown>();
  for (const [channel, handler] of features.flatMap((each) => Object.entries(each))) {
    if (handlers.has(channel)) throw new Error(`Two features answer "${channel}".`);
    handlers.set(channel, handler);
  }
  return async (channel, args) => {
    const handler = handlers.get(channel);
    if (!handler) throw new Error(`Nobody answers "${channel}".`);
    return handler(...(args as never[]));
  };
}
