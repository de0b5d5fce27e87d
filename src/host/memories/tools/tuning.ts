// How much of an export a run may hold on this computer, and how patiently it fetches and sends. The rule behind the numbers:
// what lies on the disk never exceeds the cap in force, and a part is begun only when it can move.

import { aboveZero, type Env, envNumber, envNumbers, envSwitch, zeroOrMore } from './environment';

const SECOND = 1000;
const MINUTE = 60 * SECOND;
const DAY = 24 * 60 * MINUTE;
const KIB = 1024;
const MIB = 1024 * KIB;
const GIB = 1024 * MIB;

/** One read from the network. */
export const SR_KA_SLICE = 64 * KIB;
/** The largest overlay that is taken. */
export const SR_OV_MAX = 16 * MIB;
/** The largest list of memories that is read. */
export const SR_JSON_MAX = 256 * MIB;
/** Kept free beyond the largest memory of a part before that is begun. */
export const SR_HEADROOM = GIB;
/** With less room than this a part isn't read on. */
export const SR_LOW_FREE = 512 * MIB;
/** Counted for a part whose size nobody knows. */
export const SR_PART_EST = 2.2 * GIB;
/** The piece in which a tail is copied and read again. */
export const SR_TAIL_READ = MIB;
/** What an entry of a ZIP begins with. */
export const SR_PK_LOCAL: Uint8Array = Buffer.from('PK\x03\x04', 'latin1');
export const SR_RESUME_ROOM_FRAC = 0.15;
/** Of parts that were cut off in the middle. */
export const SR_RESUME_REASONS: ReadonlySet<string | null> = new Set(['dropped', 'stalled']);
/** How many presses of a part are remembered. */
export const SR_PRESS_TIMES = 64;

export type Tuning = ReturnType<typeof readTuning>;

/** To be read once, when the app starts. */
export function readTuning(env: Env = process.env) {
  const number = (name: string, fallback: number, accepts = aboveZero) =>
    envNumber(env, name, fallback, accepts);
  const whole = (name: string, fallback: number, accepts = aboveZero) =>
    Math.floor(number(name, fallback, (value) => accepts(Math.floor(value))));

  const SNAP_BUFFER_MAX = whole('BUFFER_MAX', 1_500_000_000);
  const SR_BUF_MARGIN = Math.min(64 * MIB, Math.floor(SNAP_BUFFER_MAX / 8));
  const halfMargin = Math.floor(SR_BUF_MARGIN / 2);
  return {
    /** The steady cap: the most that a run holds on a computer that is short of room. */
    SNAP_BUFFER_MAX,
    /** Kept free below the cap for the smaller pictures of what is going up. */
    SR_BUF_MARGIN,
    /** A part comes down whole when so much more than it is free. */
    SR_FULL_HEADROOM: whole('FULL_HEADROOM', 3 * GIB, zeroOrMore),
    /** A part that was cut off needs so much room, or its share of the cap, before it is fetched again. */
    SR_RESUME_ROOM_MIN: whole('RESUME_ROOM_MIN', 200_000_000),
    /** Free room is measured each time so many bytes were written. */
    SR_DISK_CHECK: whole('DISK_CHECK_BYTES', 32 * MIB),

    /** A download that brings nothing for this long is given up. */
    SR_STALL_MS: number('STALL_MS', 5 * MINUTE),
    /** A part that the service is too busy for counts as tried in vain after this long, and not while its link lives. */
    SR_BUSY_MS: number('BUSY_MS', 60 * MINUTE),
    /** A download that must wait for room is read a little so often, so that its server doesn't hang up. */
    SR_KA_MS: number('KEEPALIVE_MS', 20 * SECOND),
    /** What these reads may bring before there is room for it. */
    SR_KA_BUDGET: Math.min(64 * MIB, halfMargin),

    /** Overlays that wait in memory for their photo, and those that also lie on a disk that is short of room. */
    SR_OV_HOLD_MAX: SR_BUF_MARGIN,
    SR_OV_DISK_MAX: halfMargin,
    /** Whether overlays are kept on the disk as well, for the next start. Asked at each use. */
    SR_OV_KEEP: () => envSwitch(env, 'OV_KEEP'),

    /** Whether a part's own bytes are kept while it's read, so that it goes on in the middle. Asked at each use. */
    SR_TAIL_ON: () => envSwitch(env, 'TAIL'),
    SR_TAIL_ROLL: whole('TAIL_ROLL', 64 * MIB, zeroOrMore),
    SR_TAIL_HEADROOM: whole('TAIL_HEADROOM', GIB, zeroOrMore),
    /** With so much room free, these bytes don't count towards the cap. */
    SR_TAIL_FREE_FLOOR: whole('TAIL_FREE_FLOOR', 5_000_000_000, zeroOrMore),

    /** How long to wait after the first, second, … failure in a row. */
    SR_COOL_MS: envNumbers(env, 'COOL_MS', [2 * MINUTE, 5 * MINUTE, 10 * MINUTE], zeroOrMore),
    /** The first wait when the relay is busy. */
    SR_BACKOFF_BASE: number('BACKOFF_MS', SECOND, zeroOrMore),
    /** Memories that go up at once. */
    SNAP_UP_CONC: Math.min(
      8,
      number('UP_CONC', 3, (count) => Number.isInteger(count) && count >= 1),
    ),
    /** How long a sign-in may be kept for its run. */
    SR_SIGNIN_MAX_MS: number('SIGNIN_MAX_MS', 7 * DAY),
  };
}
