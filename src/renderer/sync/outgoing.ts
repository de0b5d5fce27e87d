// What this computer sends on a pass: what became shared again, and what the family's mailbox doesn't have yet; into a shared
// folder all of it.

import type { CalendarOp, Moment, QueuedOp } from '../../shared/document';
import { isCarried } from '../../shared/document/carried';
import { eachFile, FILES } from '../../shared/document/files';
import type { Leaving } from '../../shared/leaving';
import { _pushKey } from '../../shared/push-key';
import type { Failure } from '../../shared/result';
import { attempt, myRole } from '../core/basics';
import { inSlices } from '../core/breath';
import { letGo } from '../core/records/loose-files';
import { emitSyncOp, outboxTaken, waitingOps } from '../core/outbox';
import { saveConfig, state } from '../core/state';
import { _sync } from '../core/sync-state';
import { noteLinesLeft } from '../lists/note-words';
import { pickMoments } from '../sharing/about';
import { forBothParents } from '../sharing/door';
import { opMayLeave } from '../sharing/kinds';
import { mayBeUntold, noteHeldBack, tellWhatBecameShared, toldWhole } from '../sharing/once-shared';
import { mayLeave, sharedCalendarForSync } from '../sharing/push-set';
import { keepsArchive } from '../sharing/stays-here';
import { tellKeptChanges } from './rules/on-others-copy';
import { isFromPhones } from './returned/phones-news';
import { knownNames, withMaker, withoutFilm } from './seed-corpus';
import { pushToFolder } from './shared-folder';
import { accountsSeen, notInStep } from './status';

const TOO_LARGE =
  'Something you added is too large for your family’s relay and stays on this computer. Everything else was sent.';

/** What the family's mailbox has of this computer, as far as this page knows, by `_pushKey`. */
let had = { place: '', keys: new Set<string | null>() };
/** What the last push offered to the relay, and what was said of it. */
let offered = { keys: '', problem: '' };

/** Answers why not all of it went out; blank when it did. What others sent is fetched all the same. */
export async function push(isRelay: boolean, isAsked: boolean): Promise<string> {
  if (!keepsArchive()) await attempt('What an archive kept to itself', tellKeptChanges);
  const again = keepsArchive() ? [] : tellWhatBecameShared(await pickMoments(mayBeUntold));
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
  noteTaken(handed);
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
  _sync.unsent = answer.ok ? '' : answer.error || 'failed';
  if (!answer.ok) return notInStep('folder');
  if (!answer.isMore) noteTaken(handed);
  return '';
}

/** From now on their pictures stay for the records alone. */
function noteTaken(handed: readonly QueuedOp[]): void {
  const files: string[] = [];
  const add = (path: string): void => {
    if (isCarried(path)) files.push(path);
  };
  for (const op of waitingOps()) eachFile(FILES.op, op, add);
  noteHeldBack(waitingOps().filter((op) => !opMayLeave(op) && !had.keys.has(_pushKey(op))));
  outboxTaken(handed);
  // What was written while these were on their way is still here.
  if (!waitingOps().some((op) => 'domain' in op && op.domain === 'notes')) noteLinesLeft();
  if (files.length) void letGo(files);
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
  const place = [accountsSeen, keepsArchive()].join();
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

/** The family's other devices learn the parents' names from the computer where they were first typed. */
export async function tellNamesOnce(): Promise<void> {
  const { config } = state;
  if (_sync.relay.coParent || config._namesOpV) return;
  config._namesOpV = 1;
  const names = knownNames();
  if (names) emitSyncOp({ kind: 'names-op', ...names });
  await saveConfig();
}
