// A run may take a night: it keeps the computer awake, and rests while that sleeps all the same or runs on its battery.

import type { PowerChange, Shell } from '../../shell/index';
import type { PauseReason } from './tools/pass-tools';

export type Rest = Exclude<PauseReason, 'person'>;

export interface StayingAwake {
  /** From then on `rests` and `resumes` are told. */
  hold(): void;
  release(): void;
  readonly isHeld: () => boolean;
  /** Whether what a run rests for is still so. */
  readonly isResting: (reason: Rest) => boolean;
}

const CHANGES: Record<PowerChange, [Rest, begins: boolean]> = {
  sleep: ['sleep', true],
  wake: ['sleep', false],
  battery: ['on-battery', true],
  mains: ['on-battery', false],
};

export function createStayingAwake(
  power: Shell['power'],
  tell: { rests: (reason: Rest) => void; resumes: (reason: Rest) => void },
): StayingAwake {
  const resting = new Set<Rest>();
  let isWatching = false;
  let release: (() => void) | null = null;

  function watch(): void {
    isWatching = true;
    power.onChange((change) => {
      const [reason, begins] = CHANGES[change];
      if (begins) {
        resting.add(reason);
        tell.rests(reason);
      } else {
        resting.delete(reason);
        tell.resumes(reason);
      }
    });
  }

  return {
    hold() {
      if (!isWatching) watch();
      try {
        release ??= power.keepAwake('computer');
      } catch {
        // The run goes on; it may take longer.
      }
    },
    release() {
      release?.();
      release = null;
    },
    isHeld: () => release !== null,
    isResting: (reason) => resting.has(reason),
  };
}
