// Notes travel whole, so of what both parents write into one at once the later text would take the place of the other. Each
// computer puts the two together when the other's arrives.

import type { Milliseconds, NoteItem } from '../../shared/document';
import { asId, asText, asTime, mapIn, type Fields } from '../../shared/ops-reducer/foreign';
import { piecesIn, withBoth, without } from '../core/forms/both-texts';
import { emitListOp } from '../core/outbox';
import { state } from '../core/state';
import { syncPushSoon } from '../sharing/ask-for-pass';
import { changeTime } from '../sharing/latest';
import { keepsArchive } from '../sharing/stays-here';

/** Whoever writes after that has seen what was written here. */
const CROSSING_MS = 20_000;

interface Written {
  /** When the text was written that was there before. */
  since: Milliseconds;
  /** Each line that has stood there since, and when it was written, taken out or put in here; 0 for what others did. */
  lines: Map<string, Milliseconds>;
  /** Those that were put in. */
  joined: Set<string>;
}

/** By the notes' ids: those that were changed on this page. */
const written = new Map<string, Written>();

/** To call before the text that a parent has written takes the place of the one that is there. */
export function rememberLines({ id, text = '', updatedAt = 0 }: NoteItem, typed: string): void {
  if (!written.has(id)) written.set(id, { since: updatedAt, lines: new Map(), joined: new Set() });
  const { lines } = written.get(id)!;
  const [before, after] = [piecesIn(text), piecesIn(typed)];
  for (const line of [...before, ...after])
    lines.set(line, before.has(line) === after.has(line) ? (lines.get(line) ?? 0) : Date.now());
}

/**
 * The note that an op brings, together with the one that is here. In a later text the lines stay as they are here that were just
 * written or taken out: its writer can't have known. Of an earlier one the lines join that were never here.
 */
export function withOwnLines(op: Fields): Fields {
  const told = op.domain === 'notes' && op.op === 'item' ? mapIn(op, 'item') : {};
  const held = state.lists.notes.items.find(({ id }) => id === asId(told.id));
  const known = held && !keepsArchive() && written.get(held.id);
  if (!known) return op;
  const { since, lines, joined } = known;
  const theirs = asText(told.text);
  const there = piecesIn(theirs);
  // Its writer had paused in the middle of such a line.
  const isWrittenOn = (line: string) => !there.has(line) && [...there].some((each) => each.startsWith(line));
  const mine = without(held.text ?? '', new Set([...joined].filter(isWrittenOn)));
  const here = piecesIn(mine);
  const toldAt = asTime(told.updatedAt);
  const isLater = toldAt >= asTime(held.updatedAt);
  const isNew = (line: string) => toldAt > since && !lines.has(line);
  const isOwn = (line: string) =>
    there.has(line) !== here.has(line) && Math.abs(Date.now() - (lines.get(line) ?? 0)) < CROSSING_MS;
  const apart = new Set(isLater ? [...there, ...here].filter(isOwn) : [...there].filter(isNew));
  if (isLater) {
    for (const line of there) if (!lines.has(line)) lines.set(line, 0);
  } else {
    for (const line of apart) {
      lines.set(line, Date.now());
      joined.add(line);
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
