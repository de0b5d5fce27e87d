// How often "Download" may be pressed: rarely enough that a service which watches for haste finds none.

import { aboveZero, envNumber, envSwitch, zeroOrMore, type Env } from '../tools/environment';

export const PRESS_GAP_MS = 2 * 60_000;
export const PRESS_WAIT_MS = 20_000;
export const PRESS_PER_HOUR = 15;
export const PRESS_HOUR_MS = 3_600_000;
/** After this many failures of a part in a row a parent is asked. */
export const PRESS_FAILS_MAX = 3;

export type PressRate = ReturnType<typeof readPressRate>;

export function readPressRate(env: Env) {
  const atLeastOne = (value: number): boolean => Number.isInteger(value) && value >= 1;
  return {
    isOn: envSwitch(env, 'AUTOPRESS'),
    /** Between any two presses. */
    gap: envNumber(env, 'PRESS_GAP_MS', PRESS_GAP_MS, zeroOrMore),
    /** For the download that a press should bring. */
    wait: envNumber(env, 'PRESS_WAIT_MS', PRESS_WAIT_MS, zeroOrMore),
    poll: Math.max(200, envNumber(env, 'PRESS_POLL_MS', 5000, zeroOrMore)),
    /** Until the list is loaded again in place of an error; longer each time. */
    reload: envNumber(env, 'PRESS_RELOAD_MS', 15_000, zeroOrMore),
    /** How long a page may show nothing that is known. */
    look: envNumber(env, 'PRESS_LOOK_MS', 60_000, zeroOrMore),
    /** Of one part, in any `hour`. */
    perHour: envNumber(env, 'PRESS_PER_HOUR', PRESS_PER_HOUR, atLeastOne),
    hour: envNumber(env, 'PRESS_HOUR_MS', PRESS_HOUR_MS, aboveZero),
  };
}

/** When the hour of a part lets it be pressed again; 0 while it does. `times` are its presses, the oldest first. */
export function hourIsOver(times: number[], { perHour, hour }: PressRate, now: number): number {
  // The clock was set back since.
  for (const [at, time] of times.entries()) if (time > now) times[at] = now;
  while (times.length > 0 && times[0]! <= now - hour) times.shift();
  return times.length < perHour ? 0 : times.at(-perHour)! + hour;
}
