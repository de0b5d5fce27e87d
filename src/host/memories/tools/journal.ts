// The journals of all runs, in `snap-run/`: so that each goes on where a quit, a crash or a lost connection stopped it, and no
// run sends a second time what another has sent.

import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import type { Host } from '../../core/host';
import { createJournals } from '../../runs/journal';
import type { LiveState } from './live-state';
import { _srSpoolKept, type SnapEntry, type SnapItem, type SnapRun } from './records';

export interface SnapJournals {
  /** The one record of a run; null when there is no such run. */
  readonly _srLoad: (runId: string) => SnapRun | null;
  /** Every run, in the order in which they were made. */
  readonly _srLoadAll: () => readonly SnapRun[];
  /** Puts a new run on the disk. */
  readonly _srBegin: (run: SnapRun) => void;
  /** Applies a change and writes it down. Throws when the disk refuses. */
  readonly _srWrite: (run: SnapRun, entry: SnapEntry) => void;
  /** Writes the whole record and empties the log. */
  readonly _srCompact: (run: SnapRun) => void;
  /** Leaves memories out for a reason, with whatever else is to be noted of them. */
  readonly _srHold: (
    run: SnapRun,
    i: number | readonly number[],
    reason: string,
    more?: Partial<SnapItem>,
  ) => void;
  /** The run that has sent a memory to an account, by its content id or its own. */
  readonly _srSentAnywhere: (id: string | null, snapId: string | null, account?: string) => string | null;
}

export function createSnapJournals(
  { dataDir, now }: Pick<Host, 'dataDir' | 'now'>,
  { _srBufOf }: Pick<LiveState, '_srBufOf'>,
): SnapJournals {
  const journals = createJournals<SnapRun, SnapEntry>({
    dir: join(dataDir, 'snap-run'),
    isRunId: _srSafeRunId,
    decode,
    encode: (run) => run,
    apply: _srApply,
    opened(run) {
      if (run.source !== 'window') return;
      const owed = run.items.filter(_srSpoolKept).reduce((sum, { spool }) => sum + (spool?.size ?? 0), 0);
      if (owed > 0) _srBufOf(run.runId).bytes = owed;
    },
  });

  return {
    _srLoad: (runId) => journals.load(runId),
    _srLoadAll: () => journals.loadAll(),
    _srBegin: (run) => journals.create(run),
    _srWrite: (run, entry) => journals.write(run, entry),
    _srCompact: (run) => journals.compact(run),
    _srHold(run, i, reason, more) {
      if ([i].flat().length > 0)
        journals.write(run, { i, p: { st: 'held', reason, heldAt: now(), ...more } });
    },
    _srSentAnywhere(id, snapId, account) {
      const hasSent = (run: SnapRun) =>
        isOfAccount(run, account) &&
        ((id && Object.hasOwn(run.sent, id)) || (snapId && Object.hasOwn(run.snapSent, snapId)));
      return journals.loadAll().find(hasSent)?.runId ?? null;
    },
  };
}

/** What went to another family is still to go to this one. */
export function isOfAccount(run: SnapRun, account: string | undefined): boolean {
  return run.account === undefined || account === undefined || run.account === account;
}

export function newRunId(now: number): string {
  return `sr-${now.toString(36)}-${randomBytes(4).toString('hex')}`;
}

/** Run ids come from the page too, and name files here. */
export function _srSafeRunId(runId: string): boolean {
  return /^sr-[\w-]{6,80}$/.test(runId);
}

function decode(record: unknown): SnapRun | null {
  const run = record as SnapRun | null;
  if (run?.kind !== 'stream' || !Array.isArray(run.items) || !Array.isArray(run.parts)) return null;
  run.sent ??= {};
  run.snapSent ??= {};
  return run;
}

/** Makes the change that a line of the log tells. */
export function _srApply(run: SnapRun, entry: SnapEntry): void {
  const { r, addPt, add, pt, pp, i, t, p, s, sn, done, ovm, ovmx } = entry;
  if (r) Object.assign(run, r);
  if (addPt && Number.isInteger(addPt.pt)) run.parts[addPt.pt] = addPt;
  if (add && Number.isInteger(add.i)) run.items[add.i] = add;
  const part = pt === undefined ? undefined : run.parts[pt];
  if (part && pp) Object.assign(part, pp);
  for (const each of i === undefined ? [] : [i].flat()) {
    const item = run.items[each];
    if (item && t) item.tiers = { ...item.tiers, ...t };
    if (item && p) Object.assign(item, p);
  }
  if (s) Object.assign(run.sent, s);
  if (sn) Object.assign(run.snapSent, sn);
  for (const each of done ?? []) {
    const sent = run.items[each];
    if (sent) Object.assign(sent, { st: 'sent', reason: null });
  }
  if (ovm) run.ovMem = { ...run.ovMem, ...ovm };
  for (const id of ovmx ?? []) delete run.ovMem?.[id];
}
