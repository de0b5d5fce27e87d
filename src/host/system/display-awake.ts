// Keeps the display awake in the hours that a parent has set, for a computer that shows the family's day.

import type { BusinessHours, power } from '../../shared/bridge/power';
import type { Handlers } from '../../shared/bridge/table';
import type { Host } from '../core/host';

/** Runs `act` again and again until the answer is called. */
export type Every = (ms: number, act: () => void) => () => void;

const everyWhile: Every = (ms, act) => {
  const timer = setInterval(act, ms);
  timer.unref();
  return () => clearInterval(timer);
};

export function powerChannels(
  { shell, now }: Pick<Host, 'shell' | 'now'>,
  every: Every = everyWhile,
): Handlers<typeof power> {
  let stopChecking: (() => void) | null = null;
  let release: (() => void) | null = null;

  function hold(isWanted: boolean): void {
    if (isWanted) release ??= shell.power.keepAwake('display');
    else {
      release?.();
      release = null;
    }
  }

  return {
    'power:battery': async () => ({ isOnBattery: await shell.power.isOnBattery().catch(() => false) }),

    'power:business-hours'(hours) {
      stopChecking?.();
      stopChecking = null;
      hold(false);
      if (hours?.enabled) {
        const check = (): void => hold(_inBusinessHours(hours, new Date(now())));
        check();
        stopChecking = every(60_000, check);
      }
      return { ok: true };
    },
  };
}

/** Every day alike; a window never runs past midnight, and a time that can't be read is never inside. */
export function _inBusinessHours({ start, end }: BusinessHours, at: Date): boolean {
  const minutes = at.getHours() * 60 + at.getMinutes();
  return minutes >= minutesOf(start || '08:00') && minutes < minutesOf(end || '18:00');
}

function minutesOf(time: string): number {
  const [hours, minutes] = time.split(':').map(Number);
  return hours! * 60 + minutes!;
}
