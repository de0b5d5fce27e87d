// One sync pass: what this computer shares goes out, what the others sent comes in and is folded into the family document,
// and the relay lets go of its copies only once all of it is on disk.

import type { CalendarOp, Moment, QueuedOp } from '../../shared/document';
import type { Leaving } from '../../shared/leaving';
import type { Fields } from '../../shared/ops-reducer/foreign';
import { _pushKey } from '../../shared/push-key';
import type { Failure } from '../../shared/result';
import { attempt, myRole, toast } from '../core/basics';
import { inSlices } from '../core/breath';
import { call } from '../core/hooks';
import { whileArriving } from '../core/loose-files';
import { emitSyncOp, outboxTaken } from '../core/outbox';
import { savesSettled } from '../core/saving';
import { saveConfig, state } from '../core/state';
import { _sync } from '../core/sync-state';
import { _bgWork } from '../notices/background-work';
import { pickMoments } from '../sharing/about';
import { setSnapDirty } from '../sharing/ask-for-pass';
import { forBothParents } from '../sharing/door';
import { timesToSave } from '../sharing/latest';
import { mayBeUntold, tellWhatBecameShared, toldWhole } from '../sharing/once-shared';
import { mayLeave, sharedCalendarForSync } from '../sharing/push-set';
import { hasChanges, noArrivals, type Arrivals } from './arrivals';
import { purgeDeleted } from './deletions';
import { foldOp, foldWaiting } from './fold';
import { newMoments, takeUpFormerFiles } from './former-files';
import { _hubCatchUp, hubCatchUpSaved } from './hub-catch-up';
import { _composeSyncNotifications } from './notifications';
import { mailForPhones } from './newsletter-work';
import { isFromPhones, lostIsFound, phonesNews, phonesNewsSaved } from './phones-news';
import { rememberPull } from './pull-record';
import { publish } from './after-pass';
import { redraw } from './redraw';
import { knownNames, withMaker, withoutFilm } from './seed-corpus';
import { phonesBehind } from './snapshot/push';
import { folderSaved, pullFromFolder, pushToFolder } from './shared-folder';
import { accountsSeen, refreshSyncStatus, sayStatus, withoutConnection } from './status';
import { saveArrived, toSave } from './unsaved';

/** How long after a delivery this computer looks whether that was all. */
const LOOK_AGAIN = 1500;
const A_FRAME = 30;
const NOT_SAVED = '⚠️ What arrived couldn’t be saved: this computer’s disk takes nothing. Make some room.';
const TOO_LARGE =
  'Something you added is too large for your family’s relay and stays on this computer. Everything else was sent.';

interface Delivery {
  events: Fields[];
  undecryptable: number;
  /** The relay alone wants to know what arrived. */
  ackIds?: string[];
  pulled?: number;
}

let _syncing = false;
let running: Promise<void> = Promise.resolve();
/** Asked for while a pass was running: what it asks for may have come too late for that one. */
let askedAgain: 'quiet' | 'loud' | null = null;
let acknowledged: Promise<unknown> = Promise.resolve();
/** What the family's mailbox has of this computer, as far as this page knows, by `_pushKey`. */
let had = { place: '', keys: new Set<string | null>() };
/** What the last push offered to the relay, and what was said of it. */
let offered = { keys: '', problem: '' };

/** `loud`: a person asked for it and is told how it goes. Never rejects. */
export async function syncNow(loud = false): Promise<void> {
  if (_sync.isHeld) return;
  if (_syncing) {
    if (loud) toast('Syncing...');
    if (loud || !askedAgain) askedAgain = loud ? 'loud' : 'quiet';
    return;
  }
  _syncing = true;
  try {
    await (running = pass(loud));
  } catch (error) {
    console.error('Sync:', error);
    if (loud) toast(`Sync error: ${(error as Error).message}`);
  } finally {
    _syncing = false;
  }
  const next = askedAgain;
  askedAgain = null;
  if (next) void syncNow(next === 'loud');
}

export async function holdSync(hold: boolean): Promise<void> {
  _sync.isHeld = hold;
  await running.catch(() => undefined);
}

async function pass(loud: boolean): Promise<void> {
  const { active } = await refreshSyncStatus();
  if (!active) {
    if (loud) toast('Set up sync first (relay or folder)');
    return;
  }
  if (loud) toast('Syncing...');
  const isRelay = active === 'relay';
  // Others hear only of what is on this disk: it would be gone here after a power cut, and never come back.
  await savesSettled();
  if (timesToSave()) toSave('config');
  // Also what an earlier pass brought and the disk refused.
  await saveArrived();
  if (isRelay) await tellNamesOnce();
  const shown = noArrivals(myRole());
  await foldWaiting(shown);
  if (hasChanges(shown)) redraw(shown);
  const unsent = await push(isRelay, loud);
  if (loud && unsent) toast(unsent);
  const received = await whileArriving(() => receive(isRelay, loud));
  if (!received) {
    call('updateBgWorkBanner');
    await refreshSyncStatus();
    const missing = withoutConnection(active);
    if (missing) sayStatus(missing);
    return;
  }
  const { delivery, arrivals, isSaved } = received;
  if (isSaved) {
    purgeDeleted();
    if (isRelay) letGo(delivery);
    else if (folderSaved()) await lostIsFound();
  }
  await attempt('Notifications', () => _composeSyncNotifications(arrivals.news));
  void attempt('Clips of the phones', () => call('_drainPendingVideos'));
  if (hasChanges(arrivals)) setSnapDirty(true);
  if (isRelay) await publish(arrivals);

  await refreshSyncStatus();
  const pulled = delivery.pulled ?? 0;
  _bgWork.pulling = pulled;
  _bgWork.received += pulled;
  call('updateBgWorkBanner');
  const problem = isSaved ? unsent || (isRelay ? phonesBehind() : '') : NOT_SAVED;
  sayStatus(problem || `Synced ✓ (${active})  · ${arrivals.events ? 'updated' : 'up to date'}`);
  if (loud) toast(outcome(arrivals, delivery, problem));
}

interface Received {
  delivery: Delivery;
  arrivals: Arrivals;
  isSaved: boolean;
}

/** Fetches what others sent, folds and saves it; null when it can't be fetched. */
async function receive(isRelay: boolean, loud: boolean): Promise<Received | null> {
  const delivery = await pull(isRelay, loud);
  if (!delivery) return null;
  const arrivals = noArrivals(myRole());
  const caughtUp = isRelay ? [...(await phonesNews()), ...(await _hubCatchUp(arrivals))] : [];
  const coming = newMoments([...caughtUp, ...delivery.events]);
  // One that can't be folded must not keep the others from it, pass after pass.
  for (const op of caughtUp) await attempt('Catching up', () => foldOp(op, arrivals, { silent: true }));
  for (const op of delivery.events) await attempt('Folding what arrived', () => foldOp(op, arrivals));
  await attempt('Files from before', () => takeUpFormerFiles(coming));
  if (isRelay) await attempt('Newsletters of the phones', () => mailForPhones(arrivals, delivery.events));

  // A shared folder brings everything each time.
  if (delivery.events.length && (isRelay || hasChanges(arrivals))) rememberPull(delivery.events, arrivals);
  redraw(arrivals);
  // Saving a large family holds up the page: what arrived is seen first.
  if (hasChanges(arrivals)) await new Promise((resolve) => setTimeout(resolve, A_FRAME));
  return { delivery, arrivals, isSaved: await saveArrived() };
}

/** The family's other devices learn the parents' names from the computer where they were first typed. */
async function tellNamesOnce(): Promise<void> {
  const { config } = state;
  if (_sync.relay.coParent || config._namesOpV) return;
  config._namesOpV = 1;
  const names = knownNames();
  if (names) emitSyncOp({ kind: 'names-op', ...names });
  await saveConfig();
}

/** Answers why not all of it went out; blank when it did. What others sent is fetched all the same. */
async function push(isRelay: boolean, isAsked: boolean): Promise<string> {
  const again = _sync.relay.archiveOnly ? [] : tellWhatBecameShared(await pickMoments(mayBeUntold));
  if (again.length && isRelay) {
    const answer = await kinhaven.relay
      .pushFull(forBothParents(again.map(withoutFilm).map(asTheirs)))
      .catch(failure);
    if (!answer.ok) return problemOf(answer);
  }
  if (again.length) toldWhole(again);
  if (!isRelay) return pushAll(isAsked);
  // The relay takes each id once, and each revision of a calendar event. A large family takes seconds to hand over, so
  // only the rest is.
  const sent = await sentBefore();
  const unsent = await pickMoments((moment) => !sent.has(_pushKey(moment)) && !isFromPhones(moment));
  // Judged only now: while this waited, a parent may have hidden some of it.
  const handed = [...state.listOps];
  const shared = whatIsShared(unsent, handed, sent);
  const { place } = had;
  const keys = [place, ...shared.map(_pushKey)].join();
  if (keys === offered.keys) return offered.problem;
  const answer = await kinhaven.relay.push(shared).catch(failure);
  if (!answer.ok) return problemOf(answer);
  outboxTaken(handed);
  if (answer.tooLarge) {
    // Not known as sent, so that the parent hears of it for as long as it is here.
    offered = { keys, problem: TOO_LARGE };
  } else {
    for (const each of shared) sent.add(_pushKey(each));
    offered = { keys: place, problem: '' };
  }
  return offered.problem;
}

/** What the other parent made stays theirs to delete. */
function asTheirs(moment: Moment): Moment {
  return moment._role === myRole() ? moment : withMaker(moment);
}

/** A shared folder takes everything as it is now. */
async function pushAll(isAsked: boolean): Promise<string> {
  const handed = [...state.listOps];
  const answer = await pushToFolder(handed, isAsked).catch(failure);
  if (!answer.ok) return problemOf(answer);
  outboxTaken(handed);
  return '';
}

function whatIsShared(
  moments: readonly Moment[],
  ops: readonly QueuedOp[],
  sent: ReadonlySet<string | null>,
): Leaving<readonly (Moment | CalendarOp | QueuedOp)[]> {
  const isNew = (each: CalendarOp | QueuedOp) => !sent.has(_pushKey(each));
  return forBothParents([
    ...moments.map((moment) => ({ ...withoutFilm(moment), _sentAt: Date.now() })),
    ...sharedCalendarForSync().filter(isNew),
    ...ops.filter(isNew),
  ]);
}

/**
 * Another account begins with nothing, and so does the same one after this computer had left it. An archive's host takes
 * nothing either, until the handover that made it one is taken back.
 */
async function sentBefore(): Promise<Set<string | null>> {
  const place = [accountsSeen, _sync.relay.archiveOnly].join();
  if (had.place === place) return had.keys;
  const moments = await inSlices(state.events, (moment) =>
    mayLeave(moment, 'both parents') && !isFromPhones(moment) ? moment.id : [],
  );
  const others = whatIsShared([], state.listOps, new Set()).flatMap((each) => _pushKey(each) ?? []);
  const keys = [...moments, ...others];
  const answer = await kinhaven.relay.unsent(keys).catch(failure);
  // All of it is offered then, and the host leaves out what has travelled.
  const unsent = new Set(answer.ok ? answer.keys : keys);
  had = { place, keys: new Set(keys.filter((key) => !unsent.has(key))) };
  return had.keys;
}

function failure(error: Error): Failure {
  return { ok: false, error: error.message };
}

function problemOf({ error }: Failure): string {
  return `Push: ${error || 'failed'}`;
}

async function pull(isRelay: boolean, loud: boolean): Promise<Delivery | null> {
  // Else the relay would deliver the last ones again.
  await acknowledged;
  const answer = isRelay ? await kinhaven.relay.pull() : await pullFromFolder();
  _sync.isMissing = !answer.ok;
  if (answer.ok) {
    if (isRelay) call('_setLockUi', false);
    return answer;
  }
  const error = answer.error ?? 'failed';
  if (isRelay && error.includes('401')) void call('maybeShowDisconnected');
  if (loud) toast(`Pull: ${error}`);
  return null;
}

function letGo({ ackIds }: Delivery): void {
  if (ackIds?.length) acknowledged = acknowledge(ackIds);
  hubCatchUpSaved();
  phonesNewsSaved();
}

async function acknowledge(ids: readonly string[]): Promise<void> {
  const answer = await kinhaven.relay.ack(ids).catch(() => null);
  // Until a pass brings nothing more, the page says that the family's copy is arriving.
  if (answer?.ok) setTimeout(() => void syncNow(), LOOK_AGAIN);
}

/** What the parent who asked for the pass is told at its end. */
function outcome({ news }: Arrivals, { undecryptable }: Delivery, problem: string): string {
  const received = news.moments > 0 ? `${news.moments} new from your family ✓` : '';
  const unread = undecryptable > 0 ? "Note: some packets couldn't be read — codes may differ" : '';
  return [received, problem, unread].filter(Boolean).join(' · ') || 'Up to date ✓';
}
