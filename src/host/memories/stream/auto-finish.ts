// Whether an export is in whole, so that a run may end without a parent who says so.

import { _srMatch } from '../export/match-run';
import { isStreamPart, type SnapRun, type StreamPart } from '../tools/records';
import { isAllTried } from './in-vain';

/** `last-part-in`: some memories of its list are in no part, and there is no further part. */
export function _srAutoFinishReady(run: SnapRun): 'all-matched' | 'last-part-in' | null {
  const { mode, rows, items } = run;
  const parts = run.parts.filter(isStreamPart);
  if (mode !== 'stream' || parts.length === 0) return null;
  if (parts.some(({ st }) => st !== 'done') || items.some(({ st }) => st === 'queued')) return null;
  // Where a parent pressed each part by themselves, only the memories tell whether that was all.
  const isListed = isAllTried(run);
  if (!rows?.length && !isListed) return null;
  // On copies: this only asks.
  const { missing } = _srMatch(
    items.map((item) => ({ ...item })),
    run.parts,
    rows ?? null,
  );
  if (missing?.count === 0) return 'all-matched';
  return isListed || hasLastPart(parts) ? 'last-part-in' : null;
}

/** All parts but the last are filled to the same size, and none of their numbers is missing. */
function hasLastPart(parts: readonly StreamPart[]): boolean {
  const inOrder = parts.toSorted((a, b) => (a.num ?? 0) - (b.num ?? 0));
  if (inOrder.length < 2 || inOrder.some(({ num }, at) => num !== at + 1)) return false;
  const sizes = inOrder.map(({ received, total }) => Math.max(received, total));
  const last = sizes.pop()!;
  return last > 0 && last < Math.max(...sizes) / 2;
}
