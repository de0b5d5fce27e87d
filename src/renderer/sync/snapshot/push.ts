// When the phones' snapshot is written, by whom, and what becomes known when that fails: a family must not believe that
// its phones are up to date when they aren't.

import { toast } from '../../core/basics';
import { bytesInSlices } from '../../core/breath';
import { call } from '../../core/hooks';
import { saveConfig, state } from '../../core/state';
import { activeTransport } from '../../core/sync-state';
import { _snapDirty, setSnapDirty } from '../../sharing/ask-for-pass';
import { isAuthor, yieldToPhone } from '../../sharing/author';
import { noteGiven } from '../given-pictures';
import { buildPhoneSnapshot } from './build';
import { forPhones } from './withheld';

declare module '../../core/hooks' {
  interface Hooks {
    /**
     * Shows and hides on the relay what the family's folders say; null when there was nothing to look at. `toReveal`:
     * media that the other parent should see already.
     */
    _mediaVisReconcileDesk(
      force: boolean,
    ): Promise<{ more?: boolean; err?: unknown; toReveal?: number } | null>;
  }
}

interface Outcome {
  at: number;
  /** Null before the first push. */
  ok: boolean | null;
  error: string;
  /** As the relay stored it. */
  bytes: number;
}

/** After this many failures in a row the parent is told. */
const TOLD_AT = 3;

export let _snapFailN = 0;
export let _snapLast: Outcome = { at: 0, ok: null, error: '', bytes: 0 };

let writing: Promise<unknown> = Promise.resolve();
let next: Promise<void> | null = null;

/** Of two snapshots that are made at once the older could land last, even over a handover. */
export function inTurn<Answer>(act: () => Promise<Answer>): Promise<Answer> {
  const turn = writing.then(act);
  writing = turn.catch(() => undefined);
  return turn;
}

/** The part of each sync pass that writes the snapshot. One step that waits for its turn does for all that ask. */
export function snapshotStep(): Promise<void> {
  next ??= inTurn(() => {
    next = null;
    return step();
  });
  return next;
}

async function step(): Promise<void> {
  if (activeTransport() !== 'relay' || !isAuthor()) return;
  if (!_snapDirty) {
    await reconcileMedia();
    return;
  }
  // First: a change while all this runs makes the snapshot stale again.
  setSnapDirty(false);
  try {
    const media = await reconcileMedia();
    if (media?.more && !media.err && (media.toReveal ?? 0) > 0) {
      // It would name media that the phones can't fetch yet.
      setSnapDirty(true);
      return;
    }
    let madeAt = 0;
    const copy = await forPhones(
      async () => {
        const family = await buildPhoneSnapshot();
        madeAt = family.updatedAt;
        // Before a phone can send any of it back.
        if (noteGiven(family)) await saveConfig();
        return bytesInSlices(family);
      },
      () => _snapDirty,
    );
    // The pass that follows the change makes another.
    if (!copy) return;
    const answer = await kinhaven.relay.snapshotPush(copy);
    if (answer?.ok) {
      state.config._toldPhonesAt = madeAt;
      return await _snapPushOk(answer);
    }
    if (answer?.error !== 'not-hub') return await _snapPushFailed(answer?.error || undefined);
    // The phones have a copy of their own now.
    yieldToPhone();
    setSnapDirty(true);
  } catch (error) {
    await _snapPushFailed((error as Error).message);
  }
}

/** Its failure never keeps the snapshot back. */
async function reconcileMedia() {
  try {
    return await call('_mediaVisReconcileDesk', false);
  } catch {
    return null;
  }
}

/** Whether the phones show the family as it was a while ago, also after a restart. */
export function arePhonesBehind(): boolean {
  return _snapFailN >= TOLD_AT || (isAuthor() && failedSoOften() >= TOLD_AT);
}

/** The same for a parent; blank while the phones have everything. */
export function phonesBehind(): string {
  if (!arePhonesBehind()) return '';
  const reason = state.config._snapLast?.error || 'unknown';
  return `Your other computers get everything, but what your phones read can’t be written (${reason}). Nothing is lost: it is tried again by itself.`;
}

/** Another device writes what the phones read: what failed here is over. */
export function leaveToOthers(): void {
  _snapFailN = 0;
}

function failedSoOften(): number {
  return state.config._snapLast?.failures ?? 0;
}

export async function _snapPushOk({ bytes = 0 }: { bytes?: number }): Promise<void> {
  const wasBehind = arePhonesBehind();
  _snapFailN = 0;
  await remember({ ok: true, error: '', bytes });
  if (wasBehind) void call('refreshSyncStatus');
}

export async function _snapPushFailed(error = 'unknown'): Promise<void> {
  setSnapDirty(true);
  _snapFailN++;
  console.warn(`[snapshot] push failed (${_snapFailN}): ${error}`);
  if (_snapFailN === TOLD_AT)
    toast(`⚠️ Your phones aren’t receiving updates — this computer can’t write the phone copy (${error})`);
  await remember({ ok: false, error, bytes: 0 }, failedSoOften() + 1);
  if (arePhonesBehind()) void call('refreshSyncStatus');
}

async function remember(outcome: Omit<Outcome, 'at'> & { ok: boolean }, failures = 0): Promise<void> {
  const last = { at: Date.now(), ...outcome };
  _snapLast = last;
  state.config._snapLast = { ...last, ...(failures && { failures }) };
  await saveConfig();
}
