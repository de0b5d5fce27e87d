// Tells the family's devices of what has landed: many moments to an envelope.

import type { MediaContext } from '../relay/media/context';
import { _postEnvelope } from '../relay/media/upload';
import { postRefusal, type Stop } from './answers';

export const IC_BATCH_MAX_EVENTS = 100;

/** Answers why it didn't arrive. `closed`: to the devices of this computer's own role only. */
export async function postOps(
  ctx: MediaContext,
  ops: readonly object[],
  closed: boolean,
): Promise<Stop | 'too-large' | undefined> {
  try {
    const answer = await _postEnvelope(ctx, ops, closed);
    if ('tooLarge' in answer || answer.status === 413) return 'too-large';
    return answer.ok ? undefined : postRefusal(answer.status);
  } catch {
    return 'interrupted';
  }
}

/** Sends items a hundred together, or fewer where those are too large. `leaveOut` hears of one that is so by itself. */
export async function inEnvelopes<Item, Why extends string>(
  items: readonly Item[],
  send: (together: readonly Item[]) => Promise<Why | 'too-large' | undefined>,
  leaveOut: (item: Item) => void,
): Promise<Exclude<Why, 'too-large'> | undefined> {
  for (let from = 0; from < items.length; from += IC_BATCH_MAX_EVENTS) {
    const stop = await inHalves(items.slice(from, from + IC_BATCH_MAX_EVENTS), send, leaveOut);
    if (stop) return stop;
  }
  return undefined;
}

async function inHalves<Item, Why extends string>(
  items: readonly Item[],
  send: (together: readonly Item[]) => Promise<Why | 'too-large' | undefined>,
  leaveOut: (item: Item) => void,
): Promise<Exclude<Why, 'too-large'> | undefined> {
  const stop = await send(items);
  if (stop !== 'too-large') return stop as Exclude<Why, 'too-large'> | undefined;
  const half = Math.floor(items.length / 2);
  if (half === 0) return leaveOut(items[0]!) as undefined;
  return (
    (await inHalves(items.slice(0, half), send, leaveOut)) ?? inHalves(items.slice(half), send, leaveOut)
  );
}
