// Folds one change of another device into the family document: as much of it as its sender may make and as is later than
// what is known here, by the rules that all devices share. What they make of it goes on disk.

import type { CalendarOp, TodoItem } from '../../shared/document';
import { applyOp } from '../../shared/ops-reducer';
import { isFromCoParent, isFromOtherParent } from '../../shared/ops-reducer/fold';
import { asId, asTime, type Fields } from '../../shared/ops-reducer/foreign';
import { attempt, uid } from '../core/basics';
import { call } from '../core/hooks';
import { state } from '../core/state';
import { _setFolderReach } from '../folders/actions';
import { withOwnPhoto } from '../letters/received';
import { entryAfter, entryBefore, entryGone, tellWhatIsFollowed, todoAfter } from '../lists/todo-entry';
import { tellTodo } from '../lists/todo-words';
import { _folderIsLocalOnly } from '../sharing/folders';
import { noteRefusedRecord, takeRecord } from '../sharing/health-records';
import { hear, noteChange, recallOwnChanges } from '../sharing/latest';
import { noteHiddenChange, noteRefusedChange, passOnEarly, tellLaterWords } from '../sharing/once-shared';
import { hearOfSharing, noteRefusedDeletion, noteWords, tellBack } from '../sharing/whole-list';
import type { Arrivals } from './arrivals';
import { writeCalendarOp } from './calendar-writes';
import { doomedBy, forgetMedia, replacedBy } from './deletions';
import { changesOf, changesOfShown, isPresumed, letWait } from './early-changes';
import { carryOut, noteStore } from './effects';
import { judge } from './judge';
import {
  buryUnknownFolder,
  confirmDeletion,
  emptyDeletedList,
  keepChangedChild,
  noteMaker,
  setAside,
  settleCard,
  tellDeadFolder,
  tellGoneItem,
  tellNewName,
} from './overtaken';
import { tellOwnPicture, withOwnPicture } from './given-pictures';
import { fillUp } from './phones-news';
import { judgeAgain } from './shared-folder';
import { toSave } from './unsaved';

/** `silent`: it tells of the past, and is no news. */
export async function foldOp(delivered: Fields, arrivals: Arrivals, { silent = false } = {}): Promise<void> {
  const received = await withOwnPicture(delivered);
  const { myRole, news } = arrivals;
  // What others made is told again in a full copy.
  const isSilent = silent || '_made' in received;
  const foldMore = (more: Fields) => foldOp(more, arrivals, { silent: true });
  recallOwnChanges();
  hear(asTime(received._sentAt));
  const { what, op } = judge(received, myRole);
  hearOfSharing(received);
  if (what === 'refuse') {
    judgeAgain(delivered);
    if (noteRefusedChange(op) || noteRefusedRecord(op)) toSave('events');
    if (noteRefusedDeletion(op)) toSave('config');
    return;
  }
  fillUp(op);
  const letGoOfReplaced = replacedBy(op);
  if (emptyDeletedList(op) || settleCard(op)) noteStore('lists', arrivals);
  if (what === 'wait') {
    // Whatever becomes of it, others hear how the moment is once it is shown.
    if (noteRefusedChange(op)) toSave('events');
    return letWait(op);
  }
  const foldEarly = async () => {
    for (const early of changesOf(op))
      if (!isPresumed(early, received)) await foldOp(early, arrivals, { silent: isSilent });
  };
  if (what === 'old') {
    answer(op);
    tellNewName(received, false);
    keepChangedChild(op);
    return noteMaker(received) ? foldEarly() : undefined;
  }
  if (op.kind === 'folder-reach-op' && asId(op.folderId)) return setReach(op, arrivals);
  if (buryUnknownFolder(op)) {
    noteStore('config', arrivals);
    return noteStore('events', arrivals);
  }

  tellGoneItem(received, op);
  if (takeRecord(op)) noteStore('events', arrivals);
  const doomed = op.kind === 'event-del' ? doomedBy(op) : null;
  const told = op.kind === 'list-op' ? withOwnPhoto(op) : op;
  const entry = entryAfter(told);
  const moved = entryBefore(told);
  if (op.kind === 'calendar' && op._deleted) tellWhatIsFollowed(asId(op.id));
  const putBack = setAside(op);
  const { changed, effects } = applyOp(state, told, {
    now: Date.now,
    uid,
    myRole,
  });
  putBack();
  letGoOfReplaced();
  // A co-parent's deletion of what isn't here yet is only judged when it arrives.
  const isRefused = !!doomed && !(changed && (doomed.held || !isFromCoParent(op)));
  if (!isRefused) toSave(...noteChange(op));
  noteWords(op);
  answer(op);
  tellNewName(received, changed);
  if (changed) confirmDeletion(op);
  if (doomed && !isRefused) forgetMedia(doomed);
  if (op._role === myRole) noteHiddenChange(op);
  if (changed && op.kind === 'email-triage-op') arrivals.triage = true;
  // No phone of this parent's sent it, and who wrote it knows.
  const isFromOwnComputer = op._role === myRole && '_sentAt' in received;
  for (const effect of effects)
    await attempt('What a change asks for', () =>
      'calEventDelete' in effect
        ? foldMore(entryGone(effect.calEventDelete, op))
        : carryOut(effect, op, arrivals, isSilent || isFromOwnComputer),
    );
  if (changed) passOnEarly(op);
  if (changed && entry) await foldMore(entry);
  const todo = changed && moved && todoAfter(moved);
  if (todo)
    await foldMore({
      kind: 'list-op',
      domain: 'todo',
      op: 'item',
      item: todo,
      ts: todo.updatedAt,
      _role: op._role,
    });
  // Phones know nothing of its entry.
  if (todo && op.kind === 'list-op') tellTodo(todo);
  if (changed && op.isMerged) tellTodo(told.item as TodoItem);
  // Before what has waited for it: that may bring back what is deleted here.
  if (op.kind === 'calendar' && asId(op.id)) {
    const isShown = await writeCalendarOp(op as Fields & CalendarOp);
    if (!isShown && !isSilent && isFromOtherParent(op, myRole)) news.cal = Math.max(0, news.cal - 1);
  }
  if (noteMaker(received) || changed || op.again) await foldEarly();
  if (changed && received !== delivered && !isSilent) tellOwnPicture(op);
}

/** Judges what waited for moments that are shown again. To call before others are told how these are. */
export async function foldWaiting(arrivals: Arrivals): Promise<void> {
  for (const op of changesOfShown())
    await attempt('Folding what has waited', () => foldOp(op, arrivals, { silent: true }));
}

/** Others may lack what was written here while something was hidden there. */
function answer(op: Fields): void {
  tellBack(op);
  tellDeadFolder(op);
  if (tellLaterWords(op)) toSave('events');
}

function setReach(op: Fields, arrivals: Arrivals): void {
  const folderId = asId(op.folderId);
  const toLocal = op.reach === 'local';
  toSave(...noteChange(op));
  if (toLocal === _folderIsLocalOnly(folderId)) return;
  _setFolderReach(folderId, toLocal ? 'local' : 'cloud', { emit: false });
  arrivals.settings = true;
  call('mediaReachChanged');
}
