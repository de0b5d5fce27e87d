// Has the relay keep room for the parts that are still to come. The reservation is renewed whenever a part has become known,
// and with it the header that goes with every upload.

import { IC_TIER_EST } from '../../runs/media-sizes';
import { reserve } from '../../runs/reservation';
import { isOfAccount } from '../tools/journal';
import type { Passing, Stopped } from '../tools/pass-tools';
import { isStreamPart, type SnapRun } from '../tools/records';
import { SR_PART_EST } from '../tools/tuning';

const OBJECT_BYTES = 4 * 1024 * 1024;

/** Null: uploads may go on. "interrupted": it may go better later, and what is reserved still holds. */
export async function _srStreamPlan(
  {
    ctx,
    now,
    _srWrite,
    _srLoadAll,
    _srUpLocks,
  }: Pick<Passing, 'ctx' | 'now' | '_srWrite' | '_srLoadAll' | '_srUpLocks'>,
  run: SnapRun,
  headers: Record<string, string>,
  force: boolean,
): Promise<(Stopped & { reason?: string }) | null> {
  const bytes = run.parts
    .filter(isStreamPart)
    .filter(({ st }) => st !== 'done')
    .reduce((sum, { total }) => sum + Math.ceil((total > 0 ? total : SR_PART_EST) * (1 + IC_TIER_EST)), 0);
  if (bytes === 0) return null;
  const { plan } = run;
  const holds = plan?.reserveId && plan.expiresAt > now() && plan.parts === run.parts.length;
  if (holds && !force) {
    headers['x-import-run'] = plan.reserveId;
    return null;
  }

  // An upload that named the old reservation after it was replaced would count as an ordinary photo.
  const release = await _srUpLocks.get(run.runId)?.exclusive();
  try {
    const roomFor = (wanted: number) =>
      reserve(ctx, run.runId, {
        bytes: wanted,
        count: Math.max(1, Math.ceil(wanted / OBJECT_BYTES)),
        source: 'stream',
      });
    let reserved = await roomFor(bytes);
    // A later export holds again what earlier ones have brought, and none of that goes up a second time.
    const known = 'stop' in reserved && reserved.stop === 'over-cap' ? sentBefore(_srLoadAll(), run) : 0;
    if (known > 0) reserved = await roomFor(Math.max(1, bytes - known));
    if ('reason' in reserved) return { stop: 'interrupted', reason: reserved.reason };
    if ('stop' in reserved) return { stop: reserved.stop, body: reserved.refusal };
    _srWrite(run, { r: { plan: { ...reserved.plan, parts: run.parts.length } } });
    headers['x-import-run'] = reserved.plan.reserveId;
    return null;
  } finally {
    release?.();
  }
}

/** What other runs have sent to the same family and the parts to come may hold again, in bytes. */
function sentBefore(runs: readonly SnapRun[], run: SnapRun): number {
  const others = runs.filter((other) => other !== run && isOfAccount(other, run.account));
  const passed = new Set(
    run.items.filter(({ pt }) => run.parts[pt]?.st === 'done').map(({ snapId }) => snapId),
  );
  const sent = others
    .flatMap(({ items }) => items)
    .filter(({ st, snapId }) => st === 'sent' && !passed.has(snapId));
  const bytes = sent.reduce((sum, { size, ov }) => sum + size + (ov?.size ?? 0), 0);
  return Math.floor(bytes * (1 + IC_TIER_EST));
}
