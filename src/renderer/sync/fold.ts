// Folds one change of another device into the family document: as much of it as its sender may make and as is later than
// what is known here, by the rules that all devices share. What they make of it goes on disk.

import type { CalendarOp, NoteItem, TodoItem } from '../../shared/document';
import { applyOp } from '../../shared/ops-reducer';
import { isFromCoParent, isFromOtherParent } from '../../shared/ops-reducer/fold';
import { asId, asTime, isRecord, type Fields } from '../../shared/ops-reducer/foreign';
import { attempt, uid } from '../core/basics';
import { call } from '../core/hooks';
import { whileArriving } from '../core/records/loose-files';
import { state } from '../core/state';
import { toSave } from '../core/records/to-save';
import { dropTyped } from '../core/forms/writing';
import { _setFolderReach, freeMoments } from '../folders/actions';
import { withOwnPhoto } from '../letters/received';
import { entryAfter, entryBefore, entryGone, tellWhatIsFollowed, todoAfter } from '../lists/todo-entry';
import { tellNote } from '../lists/note-words';
import { tellTodo } from '../lists/todo-words';
import { _folderIsLocalOnly, isFolderGone } from '../sharing/folders';
import { bringsDay, heldMoment, isOfFullCopy } from '../sharing/about';
import { deletedBy } from '../sharing/gone';
import { noteRefusedRecord, noteWhose, takeRecord } from '../sharing/health-records';
import { hear, noteChange, recallOwnChanges } from '../sharing/latest';
import { noteHiddenChange, noteRefusedChange, passOnEarly } from '../sharing/once-shared';
import { hearOfSharing, noteRefusedDeletion, noteWords } from '../sharing/list-words';
import { answer } from './rules/answers';
import type { Arrivals } from './arrivals';
import { tellDeletedOnce, writeCalendarOp } from './effects/calendar-writes';
import { doomedBy, forgetMedia, replacedBy } from './effects/deletions';
import { carryOut, noteStore } from './effects/carry-out';
import { withoutFilesLeft } from './effects/files-left';
import { tellOwnPicture, withOwnPicture } from './given-pictures';
import { judge } from './rules/judge';
import { setAside } from './rules/kept-from-shared-rules';
import { buryUnknownFolder, emptyDeletedList, judgedAt, noteMaker, settleCard } from './rules/late-deletions';
import { onOthersCopy } from './rules/on-others-copy';
import { fillUp } from './returned/phones-news';
import { judgeAgain } from './shared-folder';
import { changesOf, changesOfShown, isPresumed, letWait } from './rules/waiting-changes';

/** `silent`: it tells of the past, and is no news. */
export async function foldOp(given: Fields, arrivals: Arrivals, { silent = false } = {}): Promise<void> {
  const delivered = withTimeOfList(given);
  const received = await withOwnPicture(delivered);
  // What others made is told again in a full copy.
  const isSilent = silent || '_made' in received;
  recallOwnChanges();
  hear(asTime(received._sentAt));
  const { what, op } = onOthersCopy(received, () => judge(received, arrivals.myRole));
  hearOfSharing(received);
  if (what === 'refuse') {
    judgeAgain(given);
    return noteRefused(op);
  }

  fillUp(op);
  const letGoOfReplaced = replacedBy(op);
  if (emptyDeletedList(op) || settleCard(op)) noteStore('lists', arrivals);
  if (what === 'wait') {
    // Whatever becomes of it, others hear how the moment is once it is shown.
    if (noteRefusedChange(op)) toSave('events');
    return letWait(op);
  }

  const isNew = what === 'take' && (await take(op, received, arrivals, isSilent));
  if (what === 'old') {
    answer(received, op, false);
    await tellDeletedOnce(op);
  }
  letGoOfReplaced();
  if (noteMaker(received) || isNew || op.again)
    for (const early of changesOf(op))
      if (!isPresumed(early, received)) await foldOp(early, arrivals, { silent: isSilent });
  if (isNew && received !== delivered && !isSilent) tellOwnPicture(op);
}

/** Judges what waited for moments that are shown again. To call before others are told how these are. */
export function foldWaiting(arrivals: Arrivals): Promise<void> {
  // Until a record names their pictures, nothing does.
  return whileArriving(async () => {
    for (const op of changesOfShown())
      await attempt('Folding what has waited', () => foldOp(op, arrivals, { silent: true }));
  });
}

/** Phones say when they renamed a list in the change, and not in the list. */
function withTimeOfList(op: Fields): Fields {
  const { container, ts } = op;
  if (op.op !== 'container' || !isRecord(container) || isOfFullCopy(op)) return op;
  const updatedAt = Math.max(asTime(container.updatedAt), asTime(ts));
  return { ...op, container: { ...container, ...(updatedAt && { updatedAt }) } };
}

function noteRefused(op: Fields): void {
  if (noteRefusedChange(op) || noteRefusedRecord(op)) toSave('events');
  if (noteRefusedDeletion(op)) toSave('config');
}

/** Answers whether it changed anything. */
async function take(op: Fields, received: Fields, arrivals: Arrivals, isSilent: boolean): Promise<boolean> {
  const { myRole } = arrivals;
  if (op.kind === 'folder-reach-op' && asId(op.folderId)) return setReach(op, arrivals);
  if (buryUnknownFolder(op)) {
    noteStore('config', arrivals);
    noteStore('events', arrivals);
    return false;
  }

  const { changed, effects, haveFollowed } = onOthersCopy(op, () => {
    if (takeRecord(op)) noteStore('events', arrivals);
    const told = withOwnPhoto(op);
    return { haveFollowed: followers(told, arrivals), ...applyRules(told, arrivals) };
  });
  noteWords(op);
  if (op.kind === 'folder-vis-op') freeIfGone(asId(op.folderId));
  answer(received, op, changed);
  if (op._role === myRole) noteHiddenChange(op);
  if (changed && op.kind === 'email-triage-op') arrivals.triage = true;
  // Half a line for a list that somebody else has deleted shows nowhere any more.
  if (changed && op.op === 'delContainer') dropTyped(deletedBy(op));

  // No phone of this parent's sent it, and who wrote it knows.
  const isFromOwnComputer = op._role === myRole && '_sentAt' in received;
  const isNews = !isSilent && !isFromOwnComputer && !isOfFullCopy(op);
  for (const effect of effects)
    await attempt('What a change asks for', () =>
      'calEventDelete' in effect
        ? foldOp(entryGone(effect.calEventDelete, op), arrivals, { silent: true })
        : carryOut(effect, op, arrivals, isNews),
    );
  if (changed) passOnEarly(op);
  if (changed) await haveFollowed();
  // Before what has waited for it: that may bring back what is deleted here.
  if (op.kind === 'calendar' && asId(op.id)) {
    const isShown = await writeCalendarOp(op as Fields & CalendarOp);
    const { news } = arrivals;
    if (!isShown && isNews && isFromOtherParent(op, myRole)) news.cal = Math.max(0, news.cal - 1);
  }
  return changed;
}

/** Has the rules that all devices share change the document, but for what they mustn't. */
function applyRules(op: Fields, { myRole }: Arrivals): ReturnType<typeof applyOp> {
  const doomed = op.kind === 'event-del' ? doomedBy(op) : null;
  const record = doomed && heldMoment(doomed.id);
  const at = judgedAt(op);
  const putBack = setAside(op);
  const outcome = takeDay(op) ?? applyOp(state, op, { now: () => at, uid, myRole });
  putBack();
  // A co-parent's deletion of what isn't here yet is only judged when it arrives.
  const isRefused = !!doomed && !(outcome.changed && (doomed.held || !isFromCoParent(op)));
  if (isRefused) return outcome;
  toSave(...noteChange(op));
  if (doomed) forgetMedia({ ...doomed, files: [...doomed.files, ...withoutFilesLeft(doomed.id)] });
  if (record) noteWhose(record);
  return outcome;
}

/** When a picture was taken, which phones only learn from the family's copy. Null for every other change. */
function takeDay(op: Fields): ReturnType<typeof applyOp> | null {
  const moment = bringsDay(op) && heldMoment(asId(op.eventId));
  if (!moment) return null;
  const day = new Date(asTime(op.takenAt));
  const changed = !Number.isNaN(day.getTime()) && moment.ts !== day.toISOString();
  if (changed) moment.ts = day.toISOString();
  return { changed, effects: changed ? [{ persist: 'events' }] : [] };
}

/**
 * A to-do and its entry in the calendar say the same. To ask before a change of one of them is folded; the answer has the other
 * one follow.
 */
function followers(op: Fields, arrivals: Arrivals): () => Promise<void> {
  const fold = (more: Fields) => foldOp({ ...more, _role: op._role }, arrivals, { silent: true });
  const entry = entryAfter(op);
  const before = entryBefore(op);
  if (op.kind === 'calendar' && op._deleted) tellWhatIsFollowed(asId(op.id));
  return async () => {
    if (entry) await fold(entry);
    const item = before && onOthersCopy(op, () => todoAfter(before));
    if (item) await fold({ kind: 'list-op', domain: 'todo', op: 'item', item, ts: item.updatedAt });
    // Phones know nothing of its entry.
    if (item && op.kind === 'list-op') tellTodo(item);
    if (op.isMerged && op.domain === 'notes') tellNote(op.item as NoteItem);
    else if (op.isMerged) tellTodo(op.item as TodoItem);
  };
}

function setReach(op: Fields, arrivals: Arrivals): boolean {
  const folderId = asId(op.folderId);
  const toLocal = op.reach === 'local';
  toSave(...noteChange(op));
  if (toLocal === _folderIsLocalOnly(folderId)) return false;
  _setFolderReach(folderId, toLocal ? 'local' : 'cloud', { emit: false });
  freeIfGone(folderId);
  arrivals.settings = true;
  call('mediaReachChanged');
  return true;
}

/** What was kept in a folder that is gone may only stay there for as long as it is hidden. */
function freeIfGone(folderId: string): void {
  if (!isFolderGone(folderId)) return;
  freeMoments(folderId);
  toSave('events');
}
