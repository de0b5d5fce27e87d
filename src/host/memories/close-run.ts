// Of a run whose sheet was closed nobody wants to hear any more. What has landed of it still reaches the family.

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
