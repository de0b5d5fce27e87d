// Of some runs nobody wants to hear any more. What has landed of them still reaches the family.

import type { Engine } from './tools/engine';
import { isStreamPart, type SnapRun } from './tools/records';

type Closing = Pick<Engine, 'now' | '_srWrite' | '_srWorkClean'>;

/** Whoever begins anew then gets a new export: this one's sign-in ends too. */
export function closeRun({ now, _srWrite, _srWorkClean }: Closing, run: SnapRun): void {
  const signInEndedAt = run.source === 'window' ? (run.signInEndedAt ?? now()) : undefined;
  _srWrite(run, { r: { closedAt: now(), ...(signInEndedAt && { signInEndedAt }) } });
  if (run.state === 'running') return;
  // Nobody fetches the rest of a part that was cut off.
  for (const part of run.parts)
    if (isStreamPart(part) && part.tail) _srWrite(run, { pt: part.pt, pp: { tail: null } });
  _srWorkClean(run);
}

/** Closes the runs that wait for a part whose memories a later run has brought. */
export function closeOutdated(engine: Closing & Pick<Engine, '_srLoadAll'>): void {
  const runs = engine._srLoadAll();
  for (const run of runs)
    if (run.state === 'needs-click' && !run.closedAt && runs.some((later) => hasReplaced(later, run)))
      closeRun(engine, run);
}

/** An export holds all that an earlier one of the same person did; the other parent's holds none of it. */
function hasReplaced(later: SnapRun, { createdAt, items }: SnapRun): boolean {
  if (later.createdAt <= createdAt || later.state !== 'done' || later.items.length === 0) return false;
  const ids = new Set(items.map(({ snapId }) => snapId));
  return ids.size === 0 || later.items.some(({ snapId }) => ids.has(snapId));
}
