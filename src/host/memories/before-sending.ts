// What is settled before a pass sends anything: the account, what was held, what other runs have sent, and what lies on the
// relay already.

import { tierKeys } from '../runs/tier-keys';
import type { Engine } from './tools/engine';
import { _srMapOf } from './tools/live-state';
import { type SnapEntry, type SnapItem, type SnapRun, SR_RETRYABLE, type Tier } from './tools/records';

type Writing = Pick<Engine, '_srWrite'>;

/** Nothing of a run lies on the relay of another family, and nobody there has heard of it. */
export function enterAccount(writing: Writing, run: SnapRun, account: string): void {
  if (run.account !== undefined && run.account !== account) {
    change(writing, run, () => true, { p: { id: null, tiers: {} } });
    change(writing, run, ({ st }) => st !== 'held', { p: { st: 'queued', reason: null } });
    writing._srWrite(run, { r: { plan: null, folderSent: 0, sent: {}, snapSent: {} } });
  }
}

/** `canMakePosters`: without stills a clip would be held again, after a parent had fetched its whole part once more. */
export function takeUpHeld(writing: Writing, run: SnapRun, canMakePosters: boolean): void {
  const isRetryable = ({ st, reason }: SnapItem) =>
    st === 'held' &&
    SR_RETRYABLE(reason) &&
    (canMakePosters || run.mode !== 'stream' || reason !== 'no-poster');
  // What lies on the relay whole lacks its moment only, and its file may be gone by now.
  const isWhole = ({ mime, tiers }: SnapItem) => Boolean(mime && tiers.orig);
  change(writing, run, (item) => isRetryable(item) && isWhole(item), { p: { st: 'media', reason: null } });
  change(writing, run, isRetryable, { p: { st: 'queued', reason: null } });
}

/** What another run has brought to the family doesn't go again, and isn't told again where it has landed already. */
export function leaveOutSent({ _srWrite, _srSentAnywhere, _srLoad }: Engine, run: SnapRun): void {
  const sentBy = new Map<string, number[]>();
  for (const item of run.items) {
    const { i, id, snapId } = item;
    const by = isWaiting(item) ? _srSentAnywhere(id, snapId, run.account) : null;
    // One that this run itself holds twice is found out when its turn comes.
    if (by !== null && by !== run.runId) _srMapOf(sentBy, by, () => []).push(i);
  }
  for (const [dupOf, i] of sentBy) {
    _srWrite(run, { i, p: { st: 'dup', reason: 'already-sent', dupOf } });
    // What is drawn over one may have lain in a file that couldn't be read then.
    const sent = _srLoad(dupOf)?.items.filter((item) => item.st === 'sent' && !item.tiers.ov) ?? [];
    const bare = new Set(sent.map(({ snapId }) => snapId));
    const late = i.filter((each) => run.items[each]!.ov && bare.has(run.items[each]!.snapId));
    if (late.length > 0) _srWrite(run, { i: late, p: { ovMiss: 'late' } });
  }
}

const TIERS = Object.keys(tierKeys) as Tier[];

/** Uploads that the relay has, and that no line here tells of: a quit or a lost answer cut them off. */
export function markLanded({ _srWrite }: Writing, run: SnapRun, listed: ReadonlySet<string> | null): void {
  const landed = new Map<string, number[]>();
  for (const { i, id, st, tiers } of run.items) {
    if (st !== 'queued' || !id) continue;
    const fresh = TIERS.filter((tier) => !tiers[tier] && listed?.has(tierKeys[tier](id)));
    if (fresh.length > 0) _srMapOf(landed, fresh.join(), () => []).push(i);
  }
  for (const [fresh, i] of landed)
    _srWrite(run, { i, t: Object.fromEntries(fresh.split(',').map((tier) => [tier, true])) });
}

/** All that is left waits for a parent, also what has landed: else there would be nothing to continue with. */
export function holdWaiting({ _srHold }: Pick<Engine, '_srHold'>, run: SnapRun, reason: string): void {
  const waiting = run.items.filter(isWaiting).map(({ i }) => i);
  _srHold(run, waiting, reason);
}

export function isWaiting({ st }: SnapItem): boolean {
  return st === 'queued' || st === 'media';
}

function change(
  { _srWrite }: Writing,
  run: SnapRun,
  fits: (item: SnapItem) => boolean,
  entry: SnapEntry,
): void {
  const i = run.items.filter(fits).map((item) => item.i);
  if (i.length > 0) _srWrite(run, { i, ...entry });
}
