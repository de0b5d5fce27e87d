// What the autopilot remembers of the run that the window serves, also while the window is closed.

import type { AutoStatus, AutoStopReason, PressEntry } from '../../../shared/bridge/snap-window';
import type { WantedPart } from './engine-side';

export interface ListedRow {
  name: string;
  sizeText: string | null;
  /** Its place among the page's "Download" controls. */
  index: number;
}

export interface PressedPart {
  presses: number;
  /** In a row. */
  fails: number;
  /** Its presses within the last hour, the oldest first. */
  times: number[];
}

export interface AutoState {
  readonly runId: string;
  phase: Exclude<AutoStatus['phase'], 'busy' | null>;
  listed: ListedRow[] | null;
  everListed: boolean;
  stopped: { reason: AutoStopReason; n: number | null } | null;
  /** This and the other times by a clock that only goes on, but for those of a part's presses. */
  lastPressAt: number;
  /** Not before then, after a press that brought nothing. */
  nextAt: number;
  readonly parts: Map<string, PressedPart>;
  /** The last wait for a part's hour that was logged. */
  hourSaid: string;
  /** The press that waits for its download. */
  pending: { label: string; end: (came: 'will-download' | 'refused' | 'busy' | null) => void } | null;
  /** The part that was pressed last, as long as nothing has come of it: a slow service answers later. */
  unanswered: string | null;
  /** An error stands in place of the list: that waits to be loaded again, or is on its way. */
  broken: 'waits' | 'loads' | null;
  /** Until when it waits, or may take to load. */
  loadsUntil: number;
  reloads: number;
  busy: boolean;
  again: boolean;
  /** Since when the page has shown nothing that is known. */
  lookSince: number | null;
  expandAt: number;
  readonly log: PressEntry[];
}

const LOG_MAX = 200;
const LOG_SHOWN = 40;

export function freshState(runId: string): AutoState {
  return {
    runId,
    phase: 'sign-in',
    listed: null,
    everListed: false,
    stopped: null,
    lastPressAt: -Infinity,
    nextAt: 0,
    parts: new Map(),
    hourSaid: '',
    pending: null,
    unanswered: null,
    broken: null,
    loadsUntil: 0,
    reloads: 0,
    busy: false,
    again: false,
    lookSince: null,
    expandAt: -Infinity,
    log: [],
  };
}

/** What is known of a part; its earlier presses come from the run, once. */
export function pressedPart({ parts }: AutoState, { label, recent }: WantedPart): PressedPart {
  const known = parts.get(label);
  if (known) return known;
  const times = recent.filter(Number.isFinite).toSorted((one, other) => one - other);
  const part = { presses: 0, fails: 0, times };
  parts.set(label, part);
  return part;
}

export function addEntry({ log }: AutoState, entry: PressEntry): void {
  log.push(entry);
  if (log.length > LOG_MAX) log.shift();
}

export function statusOf(state: AutoState | null, on: boolean): AutoStatus {
  const presses = [...(state?.parts.values() ?? [])].reduce((sum, part) => sum + part.presses, 0);
  return {
    on,
    phase: state?.broken === 'waits' ? 'busy' : (state?.phase ?? null),
    stopped: state?.stopped ?? null,
    everListed: state?.everListed ?? false,
    parts: state?.listed?.length ?? null,
    presses,
    log: state?.log.slice(-LOG_SHOWN) ?? [],
  };
}
