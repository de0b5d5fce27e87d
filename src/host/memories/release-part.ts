import type { Engine } from './tools/engine';
import type { SnapRun } from './tools/records';

/** Once nothing waits for a part it's done. One that the app downloaded goes, unless a memory in it was held. */
export function _srReleasePart(
  { now, _srWrite, _srIsOwned, _srRemoveOwned }: Engine,
  run: SnapRun,
  pt: number,
): void {
  const { st, kind, path } = run.parts[pt]!;
  const items = run.items.filter((item) => item.pt === pt || item.ov?.pt === pt);
  if (items.some((item) => item.st === 'queued' || item.st === 'media')) return;
  // Nobody knows what one would have held that never could be read.
  if (items.length === 0 && ['error', 'needs-click', 'empty'].includes(st)) return;
  if (st !== 'done') _srWrite(run, { pt, pp: { st: 'done', reason: null } });
  const hasArrived = items.every((item) => item.st === 'sent' || item.st === 'dup');
  if (kind === 'zip' && hasArrived && _srIsOwned(path) && _srRemoveOwned(path))
    _srWrite(run, { pt, pp: { removed: now() } });
}
