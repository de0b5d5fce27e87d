// The pictures of letters, recipes, notes, contacts and children as the phones have them: small, or left out where there was
// no room. A phone that changes a word sends the whole record back with what it was given, and that mustn't take the place of
// the picture that is here.

import type { Child } from '../../shared/document';
import { asId, asTime, mapIn, own, put, type Fields } from '../../shared/ops-reducer/foreign';
import { carriedIn, isSamePicture } from '../core/records/carried';
import { _photoFlag, _photoSrc, emitListOp, emitSyncOp } from '../core/outbox';
import { state } from '../core/state';
import { markOfPicture } from '../core/text-mark';
import { toSave } from '../core/records/to-save';
import { isOfFullCopy } from '../sharing/about';
import { heldInList } from '../sharing/about-lists';
import { isAdmins } from '../sharing/author';
import { asOthersHave, isPictureChangedHere } from '../sharing/others-have';
import { kindOf } from '../sharing/kinds';
import { picturedRows, SMALLER } from './snapshot/pictures';
import { _thumbFor } from './snapshot/thumbs';

/** Phones that were off for long may still have an older one. */
const KEPT = 4;

/** To call before the phones get these copies. Answers whether the settings have to be saved. */
export function noteGiven(...copies: readonly object[]): boolean {
  const known = state.config._givenPictures ?? {};
  const given: typeof known = {};
  const { recipes, notes } = state.lists;
  const here: { id: string }[] = [
    ...state.family,
    ...state.people,
    ...recipes.items,
    ...notes.items,
    ...Object.values(state.lettersCards.items),
  ];
  const pictured = new Set(here.flatMap((record) => (pictureOf(record as never) ? record.id : [])));
  for (const row of (copies as Fields[]).flatMap(picturedRows)) {
    const id = asId(row.id);
    if (!pictured.has(id)) continue;
    const before = (own(given, id) ?? own(known, id) ?? []) as string[];
    const mark = markOfPicture(row.photo);
    put(given, id, [mark, ...before.filter((each) => each !== mark)].slice(0, KEPT));
  }
  const isNew = JSON.stringify(given) !== JSON.stringify(known);
  state.config._givenPictures = given;
  return isNew;
}

/** The change with the picture that is here, where it brings that back as the phones were given it. */
export async function withOwnPicture(op: Fields): Promise<Fields> {
  const [part, field] = placeOf(op) ?? [];
  if (!part || !field) return op;
  const record = mapIn(op, part);
  const mine = heldFor(op);
  // What others say of their picture has nothing to do with the one that was put in its place here.
  const held = mine && isPictureChangedHere(asId(mine.id)) ? asOthersHave(mine) : mine;
  const picture = pictureOf(held);
  if (!held || record._photoRef || record._deleted || record[field] === picture) return op;
  if (await isSamePicture(picture, record[field])) {
    record[field] = picture;
    return op;
  }
  if (asTime(record.photoOutAt) > asTime(held.photoOutAt)) return op;
  // A child's is only told when it was changed.
  if (part === 'child' && !record[field]) return op;
  if (isOfFullCopy(op) && (picture ? await isSmallOf(picture, record[field]) : isLeftOut(held, record))) {
    held[field] = record[field];
    toSave(op.domain === 'letters' ? 'lettersCards' : STORES[part]);
    return op;
  }
  if (!picture) return op;
  if (!(await isAsGiven(asId(record.id), record[field], picture))) return op;
  const { [field]: _small, ...rest } = record;
  // Letters and children keep theirs when they are told of none.
  const keeps = part === 'child' || op.domain === 'letters';
  return { ...op, [part]: keeps ? rest : { ...rest, [field]: held[field] } };
}

/**
 * The other parent's computer has heard the same change, and gave the phone nothing by which it could tell: it gets the record
 * once more with its picture. As right after the phone's change, and not as one that is made now: the phone's next one may be
 * on its way.
 */
export function tellOwnPicture(op: Fields): void {
  const { kind, domain } = op;
  const held = isAdmins() ? heldFor(op) : undefined;
  if (!held) return;
  const toldAt = kindOf(op)!.about(op).at;
  const at = Number.isFinite(toldAt) ? toldAt + 1 : undefined;
  if (kind === 'list-op') emitListOp({ domain, op: 'item', item: held } as never, at);
  else if (kind === 'people-op')
    emitSyncOp({ kind, person: { ...held, ...(at && { updatedAt: at }) } as never }, at);
  else if (held.photoData)
    emitSyncOp({ kind: 'family-op', child: { id: held.id, photoData: held.photoData } as Child }, at);
}

const STORES = { item: 'lists', person: 'people', child: 'family' } as const;

/** Where an op has the record, and that its picture. */
function placeOf({ kind, op, domain }: Fields): [part: keyof typeof STORES, field: string] | null {
  if (kind === 'people-op') return ['person', 'photo'];
  if (kind === 'family-op') return ['child', 'photoData'];
  const isPictured = ['recipes', 'notes', 'letters'].includes(asId(domain));
  return kind === 'list-op' && op === 'item' && isPictured ? ['item', 'photo'] : null;
}

function heldFor(op: Fields): Fields | undefined {
  if (op.kind === 'list-op') return heldInList(op);
  const id = mapIn(op, op.kind === 'people-op' ? 'person' : 'child').id;
  const records: { id: string }[] = op.kind === 'people-op' ? state.people : state.family;
  return records.find((record) => record.id === id) as Fields | undefined;
}

function pictureOf(held: Fields | undefined): string {
  return _photoSrc((held?.photoData || held?.photo) as string);
}

/** What came out of a backup doesn't know what was given since: the same picture made small in the same way tells it too. */
async function isAsGiven(id: string, photo: unknown, full: string): Promise<boolean> {
  if (_photoFlag(photo)) return true;
  const known = (own(state.config._givenPictures ?? {}, id) ?? []) as string[];
  // What a change brought that had to wait has a file by now.
  const picture = typeof photo === 'string' ? await carriedIn(photo) : photo;
  return known.includes(markOfPicture(picture)) || isSmallOf(picture, full);
}

/**
 * The phones' copy had no room for it, and so it came without: the same words of the same time have one elsewhere. Which one a
 * letter shows was picked on each computer.
 */
function isLeftOut(held: Fields, { updatedAt, photo }: Fields): boolean {
  return !!_photoSrc(photo as string) && !held.photoChosen && asTime(held.updatedAt) === asTime(updatedAt);
}

/** Also of what came from the phones' copy, whose full picture another computer has. */
async function isSmallOf(given: unknown, full: unknown): Promise<boolean> {
  if (typeof given !== 'string' || typeof full !== 'string') return false;
  const picture = await carriedIn(given);
  if (!picture.startsWith('data:')) return false;
  for (const options of SMALLER) if ((await _thumbFor(full, options)) === picture) return true;
  return false;
}
