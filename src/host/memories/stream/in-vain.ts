// Parts whose downloads come and bring them no further, time after time. They keep no other part away: those go first, and at
// the end a parent is asked.

import type { Engine } from '../tools/engine';
import { isStreamPart, type SnapRun, type StreamPart } from '../tools/records';
import { _srOrd } from '../tools/room';
import { PRESS_FAILS_MAX } from '../window/press-rate';

/** Whether a part has been tried in vain: what is fetched, pressed, asked for and told of it follows from this. */
export function isInVain({ vain = 0 }: Pick<StreamPart, 'vain'>): boolean {
  return vain >= PRESS_FAILS_MAX;
}

/** By their numbers, and behind them those in vain: the least tried first, so that a parent isn't asked for one alone. */
export function firstOf(parts: readonly StreamPart[]): StreamPart | null {
  const rank = (part: StreamPart): number => (isInVain(part) ? part.vain! : 0);
  const isFirst = (one: StreamPart, other: StreamPart): boolean =>
    rank(one) === rank(other) ? _srOrd(one) <= _srOrd(other) : rank(one) < rank(other);
  return parts.reduce<StreamPart | null>(
    (first, part) => (first && isFirst(first, part) ? first : part),
    null,
  );
}

/** The page has listed the export's parts, and each has come or was tried in vain: no other will come by itself. */
export function isAllTried({ parts }: Pick<SnapRun, 'parts'>): boolean {
  const known = parts.filter(isStreamPart);
  const isTried = (part: StreamPart) =>
    part.st === 'done' || (isInVain(part) && (part.st === 'needs-click' || part.st === 'error'));
  return known.some(({ listed }) => listed) && known.every(isTried);
}

type Noting = Pick<Engine, '_srWrite' | '_srLog'>;

export function countAsInVain({ _srWrite, _srLog }: Noting, run: SnapRun, { pt, num }: StreamPart): void {
  _srWrite(run, { pt, pp: { vain: PRESS_FAILS_MAX } });
  _srLog(`part ${num ?? '?'}: the service hasn’t handed it out for too long — the others go first`);
}

/** Keeps count, after each download of a part. */
export function noteDownload(
  { _srWrite, _srLog }: Noting,
  run: SnapRun,
  part: StreamPart,
  hasMoved: boolean,
): void {
  const { pt, num, vain = 0 } = part;
  if (!hasMoved) {
    _srWrite(run, { pt, pp: { vain: vain + 1 } });
    if (vain + 1 === PRESS_FAILS_MAX)
      _srLog(`part ${num ?? '?'}: ${PRESS_FAILS_MAX} downloads brought it no further — the others go first`);
    return;
  }
  // Whatever kept it away may have kept the others away too.
  const freed = isInVain(part) ? run.parts.filter(isStreamPart).filter(isInVain) : vain > 0 ? [part] : [];
  for (const each of freed) _srWrite(run, { pt: each.pt, pp: { vain: 0 } });
}
