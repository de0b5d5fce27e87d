// What the relay's refusals mean for a run that uploads thousands of items: some concern one item, others all of them.

import { RelayRefusal } from '../relay/media/upload';

/** Why a run stops. "over-cap": the family's storage is full. "interrupted": it may go better at the next attempt. */
export type Stop = 'over-cap' | 'refused-401' | 'refused-403' | 'interrupted';

export type Failed =
  | {
      stop: Stop;
      /** What the relay wrote, where that says more than the status. */
      refusal?: Record<string, unknown>;
    }
  /** This item stays on the computer, and the run goes on. */
  | { hold: `refused-${number}` };

/** Sorts what an upload threw. */
export function uploadFailure(error: unknown): Failed {
  // No answer, or trouble of this computer's own.
  if (!(error instanceof RelayRefusal)) return { stop: 'interrupted' };
  const { status, body } = error;
  if (status === 507 || status === 403)
    return { stop: status === 507 ? 'over-cap' : 'refused-403', refusal: body ?? {} };
  if (status === 401) return { stop: 'refused-401' };
  const isForThisItem = status >= 400 && status < 500 && status !== 408 && status !== 429;
  return isForThisItem ? { hold: `refused-${status}` } : { stop: 'interrupted' };
}

/** Why a run stops whose envelope was refused. One that is too large (413) can be split instead. */
export function postRefusal(status: number): Stop {
  return status === 401 || status === 403 ? `refused-${status}` : 'interrupted';
}
