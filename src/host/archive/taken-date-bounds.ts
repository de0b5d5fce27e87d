// Which times are believed to be the time of a photo, whoever names them.

/** 1826-01-01: no photograph is older. */
export const FLOOR_MS = Date.UTC(1826, 0, 1);
/** Another clock or time zone may be ahead of this computer's. */
const AHEAD_MS = 86_400_000;

/**
 * Seconds since 1970, or milliseconds when there are too many for seconds. Photos from before have counts below 0; 0 and -1
 * are what services write when they know no time.
 */
export function epochMs(value: unknown, now?: () => number): number | null {
  const count = typeof value === 'number' || typeof value === 'string' ? Number(value) : 0;
  if (count === 0 || count === -1) return null;
  return clamp(Math.abs(count) > 1e11 ? count : count * 1000, now);
}

/** The time itself, or null when no photo can have been taken then. */
export function clamp(time: number | null | undefined, now: () => number = Date.now): number | null {
  const believed = typeof time === 'number' && time >= FLOOR_MS && time <= now() + AHEAD_MS;
  return believed ? time : null;
}
