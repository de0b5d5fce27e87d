// Notes travel whole, so of what both parents write into one at once the later text would take the place of the other. Each
// computer puts the two together when the other's arrives.

import type { NoteItem, Times } from '../../shared/document';
import {
  asId,
  asText,
  asTime,
  isRecord,
  mapIn,
  own,
  put,
  type Fields,
} from '../../shared/ops-reducer/foreign';
import { piecesIn, withBoth, without } from '../core/forms/both-texts';
import { emitListOp } from '../core/outbox';
import { toSave } from '../core/records/to-save';
import { state } from '../core/state';
import { syncPushSoon } from '../sharing/ask-for-pass';
import { changeTime } from '../sharing/latest';
import { keepsArchive } from '../sharing/stays-here';

/** Whoever writes so long after a line left this computer has seen it. */
const CROSSING_MS = 20_000;
/** In place of the time at which a line left. */
const NOT_YET = Number.MAX_SAFE_INTEGER;
/** Whoever writes on within this time is still on the same device, and has only paused. */
const PAUSE_MS = 60_000;
/** In place of a line: under it stands when the text was written that was there before all of them. */
const SINCE = '';
/** How long the relay keeps what others wrote meanwhile. */
const REMEMBERED_MS = 30 * 86_400_000;
/** How many lines are remembered that no longer stand in a note. */
const MOST_GONE = 500;

/** Lines that were put in here, each after its note's id: whoever wrote them may have been in the middle of them. */
const joined = new Set<string>();

/**
 * To call before the text that a parent has written takes the place of the one that is there. From then on each line is kept with:
 *
 * | `NOT_YET`    | It was written, taken out or put in here, and nobody else can know.          |
 * | a time       | The same, and others could know from then on.                                |
 * | 0            | It stood there before, or others wrote it.                                   |
 * | minus a time | Others took it out then.                                                     |
 */
export function rememberLines({ id, text = '', updatedAt = 0 }: NoteItem, typed: string): void {
  const { lists } = state;
  const isRecent = (note: NoteItem) => Date.now() - asTime(note.updatedAt) < REMEMBERED_MS;
  const recent = new Set(lists.notes.items.filter(isRecent).map((note) => note.id));
  const all = Object.entries(lists._written ?? {});
  lists._written = Object.fromEntries(all.filter(([note]) => recent.has(note)));
  const [before, after] = [piecesIn(text), piecesIn(typed)];
  let lines = linesOf(id) ?? { [SINCE]: updatedAt };
  if (Object.keys(lines).length >= after.size + MOST_GONE) {
    const there = Object.entries(lines).filter(([line]) => before.has(line));
    lines = { ...Object.fromEntries(there), [SINCE]: updatedAt };
  }
  put(lists._written, id, lines);
  for (const line of [...before, ...after])
    put(lines, line, before.has(line) === after.has(line) ? asTime(own(lines, line)) : NOT_YET);
}

/** To call once a push has taken what was written here. */
export function noteLinesLeft(): void {
  for (const lines of Object.values(state.lists._written ?? {}).filter(isRecord))
    for (const [line, at] of Object.entries(lines)) {
      if (at !== NOT_YET) continue;
      put(lines, line, Date.now());
      toSave('lists');
    }
}

function linesOf(id: string): Times | undefined {
  const lines = own(state.lists._written ?? {}, id);
  return isRecord(lines) ? (lines as Times) : undefined;
}

/**
 * What came at once, without the texts in which their writer had only paused, and those of a note that he deleted in the end. Put
 * together with what was written here, a mistyped word would stay beside the right one, and the note would come back.
 */
export function withoutPauses(ops: readonly Fields[]): Fields[] {
  const following = new Map<string, Fields>();
  const isMeant = (op: Fields): boolean => {
    if (op.domain !== 'notes') return true;
    const note = `${asId(op._role)} ${asId(op.itemId ?? mapIn(op, 'item').id)}`;
    const next = following.get(note);
    const isDeleted = next?.op === 'del' && asTime(next.ts) >= asTime(op.ts);
    if (!isDeleted) following.set(note, op);
    const pause = asTime(next?.ts) - asTime(op.ts);
    // One that he shows again brings back what was written here while it was hidden.
    return op.op === 'del' || !(isDeleted || (!op.again && pause > 0 && pause < PAUSE_MS));
  };
  return ops.toReversed().filter(isMeant).toReversed();
}

/**
 * The note that an op brings, together with the one that is here. In a later text the lines stay as they are here of which its writer
 * can't have known. Of an earlier one the lines join that were never here.
 */
export function withOwnLines(op: Fields): Fields {
  const told = op.domain === 'notes' && op.op === 'item' ? mapIn(op, 'item') : {};
  const held = state.lists.notes.items.find(({ id }) => id === asId(told.id));
  const lines = held && !keepsArchive() && linesOf(held.id);
  if (!lines) return op;
  const theirs = asText(told.text);
  const there = piecesIn(theirs);
  // Its writer had paused in the middle of such a line.
  const isWrittenOn = (line: string) => !there.has(line) && [...there].some((each) => each.startsWith(line));
  const { id, text: shown = '' } = held;
  const isHalf = (line: string) => joined.has(`${id} ${line}`) && isWrittenOn(line);
  const mine = without(shown, new Set([...piecesIn(shown)].filter(isHalf)));
  const here = piecesIn(mine);
  const toldAt = asTime(told.updatedAt);
  const isLater = toldAt >= asTime(held.updatedAt);
  // Of a line that was taken out long before: `Milk`, on next week's list.
  const isAnew = (line: string) => {
    const outAt = Math.abs(asTime(own(lines, line)));
    return outAt > 0 && toldAt > outAt + CROSSING_MS;
  };
  const isNew = (line: string) =>
    toldAt > asTime(lines[SINCE]) && !here.has(line) && (!Object.hasOwn(lines, line) || isAnew(line));
  const isOwn = (line: string) => {
    const leftAt = asTime(own(lines, line));
    const isCrossing = toldAt < leftAt + CROSSING_MS || Math.abs(Date.now() - leftAt) < CROSSING_MS;
    return there.has(line) !== here.has(line) && isCrossing;
  };
  const apart = new Set(isLater ? [...there, ...here].filter(isOwn) : [...there].filter(isNew));
  if (isLater) {
    for (const line of there) if (!Object.hasOwn(lines, line)) put(lines, line, 0);
    for (const line of here) if (!there.has(line) && !apart.has(line)) put(lines, line, -toldAt);
  } else {
    for (const line of apart) {
      put(lines, line, NOT_YET);
      joined.add(`${id} ${line}`);
    }
  }
  if (!apart.size) return op;
  const text = isLater
    ? withBoth(without(mine, apart), without(theirs, apart), mine)
    : withBoth(without(theirs, apart), theirs, mine);
  const updatedAt = changeTime(toldAt, held.updatedAt);
  return { ...op, ts: updatedAt, item: { ...(isLater ? told : held), text, updatedAt }, isMerged: true };
}

/** Tells others of the note that was made of both. */
export function tellNote(item: NoteItem): void {
  emitListOp({ domain: 'notes', op: 'item', item }, item.updatedAt);
  syncPushSoon();
}
