// A service that is busy, broken or out of reach is asked for a part again, later each time, and the other parts go first
// meanwhile. Only one that stays so for good counts as tried in vain.

import type { Engine } from '../tools/engine';
import { linkLifetime } from '../tools/link-lifetime';
import { _srMapOf } from '../tools/live-state';
import type { SnapRun, StreamPart } from '../tools/records';
import { _srCoolSay, laterEachTime } from '../tools/words';
import { countAsInVain } from './in-vain';

/** By a clock that only goes on. */
export interface Rest {
  until: number;
  /** When it has lasted for too long: not before the first link has died. */
  end: number;
  tries: number;
}

/** No answer came at all. */
export const UNREACHABLE = 'unreachable';
/** In units of the wait for a busy relay. */
const FIRST_WAIT = 15;

export function isBusy(status: number): boolean {
  return status === 408 || status === 429 || status >= 500;
}

/** Why a link has brought no part: whether that may pass. */
export function mayPass(reason: string): boolean {
  return reason === UNREACHABLE || isBusy(Number(/^http-(\d+)$/.exec(reason)?.[1] ?? 0));
}

export function isResting(
  { _srRests }: Pick<Engine, '_srRests'>,
  { runId }: SnapRun,
  { pt }: Pick<StreamPart, 'pt'>,
): boolean {
  return (_srRests.get(runId)?.get(pt)?.until ?? 0) > performance.now();
}

/** False when it has lasted for too long. */
export function letRest(engine: Engine, run: SnapRun, part: StreamPart, reason: string): boolean {
  const { tuning, now, _srLog, _srRests, _srRefAt, _srUrls } = engine;
  const { pt, num } = part;
  const ofRun = _srMapOf(_srRests, run.runId, () => new Map<number, Rest>());
  const rest = _srMapOf(ofRun, pt, () => {
    const life = linkLifetime(_srUrls.get(run.runId)?.get(pt) ?? '', now())?.leftS ?? 0;
    return { until: 0, end: performance.now() + Math.max(tuning.SR_BUSY_MS, life * 1000), tries: 0 };
  });
  // Where this computer is offline the part isn't to blame.
  if (performance.now() >= rest.end && reason !== UNREACHABLE) {
    ofRun.delete(pt);
    countAsInVain(engine, run, part);
    return false;
  }
  const wait = laterEachTime(FIRST_WAIT * tuning.SR_BACKOFF_BASE, rest.tries++);
  rest.until = performance.now() + wait;
  // A fresh link may be had then.
  _srRefAt.get(run.runId)?.delete(pt);
  _srLog(`part ${num ?? '?'}: ${reason} — asked for again in ${_srCoolSay(wait)}; the others go first`);
  return true;
}
