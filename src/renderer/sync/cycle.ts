// One sync pass: what this computer shares goes out, what the others sent comes in and is folded into the family document,
// and the relay lets go of its copies only once all of it is on disk.

import { asId, type Fields } from '../../shared/ops-reducer/foreign';
import { attempt, myRole, toast } from '../core/basics';
import { call } from '../core/hooks';
import { whileArriving } from '../core/records/loose-files';
import { savesSettled } from '../core/records/saving';
import { _sync } from '../core/sync-state';
import { withoutPauses } from '../lists/note-words';
import { _bgWork, noteReceived } from '../notices/background-work';
import { setSnapDirty } from '../sharing/ask-for-pass';
import { hasChanges, noArrivals, type Arrivals } from './arrivals';
import { saveArrived } from './effects/calendar-writes';
import { purgeDeleted } from './effects/deletions';
import { forgetFilesLeft } from './effects/files-left';
import { foldOp, foldWaiting } from './fold';
import { newMoments, takeUpFormerFiles } from './returned/former-files';
import { _hubCatchUp, hubCatchUpSaved } from './returned/hub-catch-up';
import { _composeSyncNotifications } from './effects/notifications';
import { mailForPhones, toldOfMailSince } from './effects/newsletter-work';
import { watchScheduled } from './effects/taken-back';
import { push, tellNamesOnce } from './outgoing';
import { lostIsFound, phonesNews, phonesNewsSaved } from './returned/phones-news';
import { rememberPull } from './effects/pull-record';
import { publish } from './after-pass';
import { redraw } from './effects/redraw';
import { folderSaved, leaveFolder, pullFromFolder } from './shared-folder';
import { notInStep, refreshSyncStatus, sayStatus, withoutConnection } from './status';

/** How long after a delivery this computer looks whether that was all. */
const LOOK_AGAIN = 1500;
const A_FRAME = 30;
/** A message of the pass before that is younger than this may be unread: a parent who asks for the next one is told again. */
const TO_READ = 5000;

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
  const begunAt = Date.now();
  const { active } = await refreshSyncStatus();
  if (!active) {
    if (loud) toast('Set up sync first (relay or folder)');
    return;
  }
  if (loud) toast('Syncing...');
  const isRelay = active === 'relay';
  // Others hear only of what is on this disk: it would be gone here after a power cut, and never come back.
  await savesSettled();
  // What the settings remember of changes that were made here, and what an earlier pass brought and the disk refused.
  _sync.isUnsaved = !(await saveArrived());
  if (isRelay) await attempt('Leaving the shared folder', leaveFolder);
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
  const { delivery, arrivals, count, isSaved } = received;
  _sync.isUnsaved = !isSaved;
  if (isSaved) {
    purgeDeleted();
    await attempt('Files of hidden records', forgetFilesLeft);
    if (isRelay) letGo(delivery);
    else if (folderSaved()) await lostIsFound();
  }
  await attempt('Notifications', () => _composeSyncNotifications(arrivals.news));
  void attempt('Clips of the phones', () => call('_drainPendingVideos'));
  void attempt('Scheduled newsletters', () => call('askOfTakenBack'));
  if (hasChanges(arrivals)) setSnapDirty(true);
  if (isRelay) await publish(arrivals);

  await refreshSyncStatus();
  _bgWork.pulling = count;
  call('updateBgWorkBanner');
  if (count && !delivery.ackIds?.length) lookAgain();
  const problem = (isSaved && unsent) || notInStep(active);
  sayStatus(problem || `Synced ✓ (${active})  · ${arrivals.events ? 'updated' : 'up to date'}`);
  // A parent may have asked for this pass while the one before was mailing.
  const mailed = toldOfMailSince(loud ? begunAt - TO_READ : begunAt);
  if (loud || mailed.length) toast(outcome(mailed, arrivals, delivery, problem));
}

interface Received {
  delivery: Delivery;
  arrivals: Arrivals;
  /** How much came. */
  count: number;
  isSaved: boolean;
}

/** Fetches what others sent, folds and saves it; null when it can't be fetched. */
async function receive(isRelay: boolean, loud: boolean): Promise<Received | null> {
  const delivery = await pull(isRelay, loud);
  if (!delivery) return null;
  const arrivals = noArrivals(myRole());
  const noteTakenBack = watchScheduled();
  const caughtUp = isRelay ? [...(await phonesNews()), ...(await _hubCatchUp(arrivals))] : [];
  const coming = newMoments([...caughtUp, ...delivery.events]);
  const { pulled = 0 } = delivery;
  // A shared folder brings everything each time.
  noteReceived([...caughtUp, ...(pulled ? delivery.events : [])].map(({ id }) => asId(id)));
  // One that can't be folded must not keep the others from it, pass after pass.
  for (const op of caughtUp) await attempt('Catching up', () => foldOp(op, arrivals, { silent: true }));
  for (const op of withoutPauses(delivery.events))
    await attempt('Folding what arrived', () => foldOp(op, arrivals));
  noteTakenBack();
  await attempt('Files from before', () => takeUpFormerFiles(coming));
  if (isRelay) await attempt('Newsletters of the phones', () => mailForPhones(arrivals, delivery.events));

  if (delivery.events.length && (isRelay || hasChanges(arrivals))) rememberPull(delivery.events, arrivals);
  redraw(arrivals);
  // Saving a large family holds up the page: what arrived is seen first.
  if (hasChanges(arrivals)) await new Promise((resolve) => setTimeout(resolve, A_FRAME));
  return { delivery, arrivals, count: caughtUp.length + pulled, isSaved: await saveArrived() };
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
  if (answer?.ok) lookAgain();
}

/** Until a pass brings nothing more, the page says that the family's copy is arriving. */
function lookAgain(): void {
  setTimeout(() => void syncNow(), LOOK_AGAIN);
}

/** What the parent is told at the end of the pass. */
function outcome(
  mailed: readonly string[],
  { news }: Arrivals,
  { undecryptable }: Delivery,
  problem: string,
): string {
  const received = news.moments > 0 ? `${news.moments} new from your family ✓` : '';
  const unread = undecryptable > 0 ? "Note: some packets couldn't be read — codes may differ" : '';
  return [...mailed, received, problem, unread].filter(Boolean).join(' · ') || 'Up to date ✓';
}
