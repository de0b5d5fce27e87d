// What the others have of a record that is changed on a computer that keeps the archive. Nobody hears of such a change, so that
// what arrives later says nothing against it: it is folded into what the others have, and the parts that were changed here lie
// over that. The settings keep of each such record how these parts are elsewhere.

import { isCarried, lengthOfPicture } from '../../shared/document/carried';
import { find } from '../../shared/ops-reducer/by-id';
import { asId, isRecord, listIn, mapIn, own, put, type Fields } from '../../shared/ops-reducer/foreign';
import { sharedLists } from '../../shared/ops-reducer/shared-records';
import { onceABurst } from '../core/burst';
import { letGo, type Field } from '../core/records/loose-files';
import { saveConfig, state } from '../core/state';
import { heldMoment, isOfFullCopy } from './about';
import { heldInList } from './about-lists';
import { deletedBy, goneIds } from './gone';
import { isDeletion } from './kinds';
import { stampChange } from './latest';
import { isNobodyElses, keepsArchive } from './stays-here';

/** What a change leaves behind beside the parts that a parent has written. */
const MARKS = ['updatedAt', '_at', '_healthUpdatedAt', 'was'];

/** As the lists, letters and contacts were when they were last told of or heard of: a change is made before it is told. */
let seen = new Map<string, Fields>();
let seenIn: object | null = null;

/** To call as soon as this computer keeps the archive; `anew` when it has just handed the family over. */
export function lookAtRecords(anew = false): void {
  if (seenIn === state.lists && !anew) return;
  seenIn = state.lists;
  const { people, lists, lettersCards } = state;
  const inLists = sharedLists.flatMap(([name, { containers = '' }]) => {
    const store = mapIn(lists as unknown as Fields, name);
    return [...listIn(store, containers), ...listIn(store, 'items')];
  });
  const all = [
    people,
    inLists,
    Object.values(lettersCards.folders),
    Object.values(lettersCards.items),
  ].flat();
  seen = new Map(all.filter(isRecord).map((record) => [asId(record.id), copyOf(record)]));
  // The others have nothing any more of what they deleted.
  const gone = goneIds();
  const isHere = (id: string) => seen.has(id) || heldMoment(id) || find(state.calendar.events, id);
  for (const id of Object.keys(state.config._othersHave ?? {}))
    if (gone.has(id) && !isHere(id)) noteOthers(id);
}

export function isChangedHere(id: string): boolean {
  return own(state.config._othersHave ?? {}, id) !== undefined;
}

export function isPictureChangedHere(id: string): boolean {
  return mapIn((state.config._othersHave ?? {}) as Fields, id).photo !== undefined;
}

/**
 * To call for a change of a list, a letter or a contact before it is told. Answers whether it is kept beside the record, and told
 * to nobody until a handover is undone.
 */
export function isKeptBeside(op: Fields): boolean {
  if (!keepsArchive() || op.domain === 'memory') return false;
  if (isDeletion(op)) {
    // Nobody hears of it, and a card can be made anew of its moment.
    const held = heldIn(op);
    if (held) noteSeen(asOthersHave(held));
    noteOthers(deletedBy(op));
    return false;
  }
  const record = op.kind === 'people-op' ? find(state.people, asId(mapIn(op, 'person').id)) : heldIn(op);
  if (!record) return false;
  if (isOfFullCopy(op)) {
    noteSeen(record);
    return false;
  }
  stampChange(op);
  noteOwnChange(record);
  return true;
}

function heldIn(op: Fields): Fields | undefined {
  return op.kind === 'list-op' ? heldInList(op) : undefined;
}

/** To call on such a computer once a record is changed. `before`: as it was until then; null for a new one. */
export function noteOwnChange(record: object, before?: object | null): void {
  if (!keepsArchive()) return;
  lookAtRecords();
  const now = record as Fields;
  const id = asId(now.id);
  const known = own(othersHave(), id);
  const was = before === undefined ? seen.get(id) : before;
  // What is made of an e-mail or a moment here may be made of it elsewhere too, without what was changed here since.
  const mine = isNobodyElses(known) && { _madeHere: null };
  const others = was ? { ...changedParts(asOthersHave(was as Fields, known), now), ...mine } : null;
  noteOthers(id, others);
  noteSeen(now);
  saveSoon();
}

/** How the others have a record that is like this here. */
export function asOthersHave(record: Fields, known = own(othersHave(), asId(record.id))): Fields {
  // Whatever arrives about one that was made here is later.
  const parts = known === null ? Object.fromEntries(MARKS.map((name) => [name, null])) : (known as Fields);
  const others = { ...record };
  for (const [name, value] of Object.entries(parts ?? {}))
    if (value === null) delete others[name];
    else others[name] = copyOf(value);
  return others;
}

/**
 * To call for a record once a change that arrived was folded into what the others have. Lays the parts over it that were changed
 * here and that the change left alone. `mine`: as it was here. Answers whether the change brought anything.
 */
export function layOver(record: Fields, mine: Fields): boolean {
  const id = asId(record.id);
  const before = asOthersHave(mine);
  const isNew = Object.keys({ ...before, ...record }).some((name) => !isSame(record[name], before[name]));
  if (!isNew) become(record, mine);
  else {
    const isOwn = (name: string) => !isSame(mine[name], before[name]) && isSame(record[name], before[name]);
    const parts = Object.keys({ ...before, ...mine }).filter((name) => !MARKS.includes(name) && isOwn(name));
    const others = Object.fromEntries(parts.map((name) => [name, record[name] ?? null]));
    become(record, { ...record, ...Object.fromEntries(parts.map((name) => [name, mine[name]])) });
    noteOthers(id, others);
  }
  return isNew;
}

export function noteSeen(record: Fields): void {
  seen.set(asId(record.id), copyOf(record));
}

/** The same record for whoever holds it, with other fields. */
export function become(record: Fields, fields: Fields): void {
  for (const name of Object.keys(record)) if (!(name in fields)) delete record[name];
  Object.assign(record, fields);
}

function othersHave(): Fields {
  return (state.config._othersHave ??= {}) as Fields;
}

/** Without any parts they have it as it is here. A picture of theirs stays for as long as it is noted. */
function noteOthers(id: string, parts: Fields | null = {}): void {
  const { photo } = mapIn(othersHave(), id);
  if (parts && !Object.keys(parts).length) delete othersHave()[id];
  else put(othersHave(), id, parts);
  if (photo && photo !== parts?.photo) void letGo([photo as Field]);
}

/** How those parts were that are others now. What there was nothing of is noted as null. */
function changedParts(before: Fields, now: Fields): Fields {
  const names = Object.keys({ ...before, ...now }).filter((name) => !isSame(before[name], now[name]));
  return copyOf(Object.fromEntries(names.map((name) => [name, before[name] ?? null])));
}

/** A blank field is as good as none, and the file of a picture as good as the picture: by its length that is the same. */
function isSame(a: unknown, b: unknown): boolean {
  if (isCarried(a) && isPicture(b)) return lengthOfPicture(a) === lengthOfPicture(b);
  if (isCarried(b) && isPicture(a)) return isSame(b, a);
  return a === b || JSON.stringify(a || null) === JSON.stringify(b || null);
}

function isPicture(value: unknown): value is string {
  return typeof value === 'string' && value.startsWith('data:');
}

/** Long texts, such as pictures, are shared with the original. */
function copyOf<T>(value: T): T {
  if (Array.isArray(value)) return value.map(copyOf) as T;
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([name, each]) => [name, copyOf(each)])) as T;
}

const saveSoon = onceABurst(saveConfig);
