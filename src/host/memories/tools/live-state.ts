// What a run knows only while the app is open: its signed links, which are never written down, what it holds on the disk, and
// what was already said or asked once. A quit forgets it all; the journal and the next pass make up for it.

import type { Stats } from 'node:fs';
import type { CapMode } from '../../../shared/bridge/snap-run';
import type { ReservationLock } from '../upload/reservation-lock';
import type { Rest } from '../stream/resting';
import type { Tuning } from './tuning';

/** What a run holds on this computer until it has gone up. */
export interface RunBuffer {
  /** Memories that wait in files. */
  bytes: number;
  /** Read ahead of what there was room for, so that a download stayed alive. */
  over: number;
  /** The most of both. */
  peak: number;
  /** How often a download was kept alive in that way. */
  ka: number;
  /** Whoever waits for room. */
  wakers: (() => void)[];
  /** The most that it may hold now. */
  cap: number;
  capMode: CapMode | null;
  /** The highest cap so far. */
  capMax: number;
  /** The raw bytes of parts, kept to go on in the middle of one. */
  tail: number;
  /** Overlays in files. */
  ov: number;
  /** What was free at the last look; NaN when nobody could tell. */
  freeSeen: number;
}

export interface OverlayInHand {
  bytes: Uint8Array;
  /** Of its entry. */
  name: string;
  pt: number;
}

/** What a pass answers while it is under way. */
export interface PassHooks {
  wakeProducer(): void;
}

export type LiveState = ReturnType<typeof createLiveState>;

/** Each map goes by the run's id. */
export function createLiveState({ SNAP_BUFFER_MAX, SR_TAIL_FREE_FLOOR }: Tuning) {
  /** What ends with the run: the links above all. */
  const perRun = {
    /** The signed link of each part. */
    _srUrls: new Map<string, Map<number, string>>(),
    /** Every address that a part's click led through. */
    _srChains: new Map<string, Map<number, readonly string[]>>(),
    /** When a part's link was clicked. */
    _srUrlAt: new Map<string, Map<number, number>>(),
    /** The part whose click was answered "starting": the next to be read. */
    _srSlot: new Map<string, number>(),
    /** When a part's link was last asked for again without a click. */
    _srRefAt: new Map<string, Map<number, number>>(),
    /** Parts that a busy service didn't hand out. */
    _srRests: new Map<string, Map<number, Rest>>(),
    /** The part, with its clicks and reason, that a parent was last asked for. */
    _srAsked: new Map<string, string>(),
    /** The part, with its presses and clicks, that was last said to wait for room. */
    _srRoomSaid: new Map<string, string>(),
    /** How often each job has failed in a row. */
    _srCoolTries: new Map<string, Map<string, number>>(),
    /** Files that were written or checked by this process, by their `_srSpoolSig`. */
    _srSpoolOk: new Map<string, Map<string, string>>(),
    /** Overlays that wait for their photo, and why others were lost. */
    _srOvHeld: new Map<string, Map<string, OverlayInHand>>(),
    _srOvLost: new Map<string, Map<string, 'buffer' | 'restart'>>(),
  };
  /** Of the pass that is under way. */
  const _srHooks = new Map<string, PassHooks>();
  const _srUpLocks = new Map<string, ReservationLock>();
  const _srBufs = new Map<string, RunBuffer>();
  let _srPassSeq = 0;

  return {
    ...perRun,
    _srHooks,
    _srUpLocks,
    _srBufs,

    _srBufOf: (runId: string): RunBuffer =>
      _srMapOf(_srBufs, runId, () => ({
        bytes: 0,
        over: 0,
        peak: 0,
        ka: 0,
        wakers: [],
        cap: SNAP_BUFFER_MAX,
        capMode: null,
        capMax: SNAP_BUFFER_MAX,
        tail: 0,
        ov: 0,
        freeSeen: NaN,
      })),

    /** The cap in force. */
    _srCapOf: (buffer?: Pick<RunBuffer, 'cap'>): number =>
      buffer && buffer.cap > 0 ? buffer.cap : SNAP_BUFFER_MAX,

    /** Whether the tails count towards the cap: not while there is plenty of room. */
    _srTailInCap: (buffer?: Pick<RunBuffer, 'freeSeen'>): boolean =>
      !(buffer && buffer.freeSeen >= SR_TAIL_FREE_FLOOR),

    /** Begins the names of all files of one pass: a new one never writes over what an earlier one kept. */
    passTag: (startedAt: number): string => startedAt.toString(36) + (++_srPassSeq).toString(36),

    forget: (runId: string): void => {
      for (const map of Object.values(perRun)) map.delete(runId);
    },
  };
}

/** The value of a key, made when it's missing. */
export function _srMapOf<Key, Value>(map: Map<Key, Value>, key: Key, make: () => Value): Value {
  if (!map.has(key)) map.set(key, make());
  return map.get(key)!;
}

/** What tells whether a file is still the one that was checked. */
export function _srSpoolSig(
  { size, mtimeMs, ino }: Pick<Stats, 'size' | 'mtimeMs' | 'ino'>,
  crc: number,
): string {
  return [size, mtimeMs, ino, crc >>> 0].join(':');
}

/** Whoever still finds no room waits for the next time. */
export function _srBufWake(buffer: Pick<RunBuffer, 'wakers'>): void {
  for (const wake of buffer.wakers.splice(0)) {
    try {
      wake();
    } catch {
      // The others wait too.
    }
  }
}
