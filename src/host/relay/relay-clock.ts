// The time by the family's relay. This computer's own clock may be wrong, by a month for a child's game, and what is dropped
// by it would be gone for good.

import type { Milliseconds } from '../../shared/document';

export interface RelayClock {
  /** The header of an answer. */
  readonly hear: (date: string | undefined) => void;
  /** Never later than it is; null as long as the relay hasn't answered since the app started. */
  readonly now: () => Milliseconds | null;
}

export function createRelayClock(elapsed: () => Milliseconds = () => performance.now()): RelayClock {
  let offset: number | null = null;
  return {
    hear(date) {
      const time = Date.parse(date ?? '');
      if (time) offset = time - elapsed();
    },
    now: () => (offset === null ? null : offset + elapsed()),
  };
}
