// Which times are believed to be the time of a photo, whoever names them.

/** 1826-01-01: no photograph is older. */
export const FLOOR_MS = Date.UTC(1826, 0, 1);
/** Another clock or time zone may be ahead of this computer's. */
const AHEAD_MS = 86_400_000;

/** The time itself, or null when no photo can have been taken then. */
export function clamp(time: number | null | undefined, now: () => number = Date.now): number | null {
  const believed = typeof time === 'number' && time >= FLOOR_MS && time <= now() + AHEAD_MS;
  return believed ? time : null;
}
