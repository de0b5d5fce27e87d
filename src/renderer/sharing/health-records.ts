// Health records that are changed on a computer. They travel whole, and again after each change, so that both parents read
// the same; of every field the later one stands.

import type { HealthOp, Moment } from '../../shared/document';
import { isEditOf } from '../../shared/media-objects';
import { asId, asTime, mapIn, own, put, type Fields } from '../../shared/ops-reducer/foreign';
import { state } from '../core/state';
import { aboutHealthRecord, heldMoment } from './about';
import { isAllToldAnew } from './ask-for-pass';
import { isDeletion } from './kinds';
import { asFarAsNew, changeTime, isLater } from './latest';
import { tellWhole } from './once-shared';
import { noteOwnChange } from './others-have';
import { HEALTH_SCOPED, isShared } from './scopes';

/** Who sees a record is each parent's own to say. */
export const BROUGHT = [
  'kidId',
  'hkind',
  'ts',
  'title',
  'text',
  'photo',
  'attachment',
  'growth',
  'vaccine',
  'nextDue',
  'severity',
] as const satisfies (keyof Moment)[];

/** What a phone wrote, in the form in which phones write it. */
export function asPhonesWrite(record: Moment): HealthOp {
  const { id, ts, kidId, hkind, title, text, growth, vaccine, nextDue, severity, scope } = record;
  const fields = { id, ts, kidId, hkind, title, text, growth, vaccine, nextDue, severity, scope };
  return { ...fields, kind: 'health-op', updatedAt: record._healthUpdatedAt } as HealthOp;
}

/** The caller saves it. What is given as undefined goes. */
export function changeRecord(record: Moment, fields: Partial<Moment>): void {
  const held = record as object as Fields;
  const changed = Object.entries(fields).filter(
    ([name, value]) => JSON.stringify(held[name]) !== JSON.stringify(value),
  );
  if (!changed.length) return;
  const before: Fields = { ...held, _at: { ...record._at } };
  for (const [name, value] of changed)
    if (value === undefined) delete held[name];
    else held[name] = value;
  tellParts(
    record,
    changed.map(([name]) => name),
  );
  // A photo that is replaced leaves the archive, whoever else has it.
  if (held.photo !== before.photo) before.photo = null;
  noteOwnChange(record, before);
}

/** Tells these parts of a record as written now; with `asKnown` as written right after the latest that is known of it. */
export function tellParts(record: Moment, names: readonly string[], asKnown = false): void {
  const times = (record._at ??= {});
  const known = [record._healthUpdatedAt, ...Object.values(times)];
  const at = asKnown ? Math.max(...known.map(asTime)) + 1 : changeTime(...known);
  for (const name of ['record', ...names]) times[name] = at;
  tellWhole(record);
}

/**
 * Takes what another computer has changed about a record that is here. Whoever lacks what was changed here hears of it again:
 * the record may have been private there when it was told. Answers whether anything has to be saved.
 */
export function takeRecord(op: Fields): boolean {
  const record = op.kind || op.type !== 'health-record' ? undefined : heldMoment(asId(op.id));
  if (record?.type !== 'health-record') return false;
  const held = record as object as Fields;
  const isNewer = (one: Fields, other: Fields) => (name: string) =>
    isLater(changedAt(one, name), changedAt(other, name));
  // Phones write blanks where computers write nothing.
  const isOther = (name: string) => JSON.stringify(held[name] || '') !== JSON.stringify(op[name] || '');
  // By clocks far apart each can be newer than the other, and nobody would have the last word.
  const isMissed = (name: string) => isNewer(held, op)(name) && !isNewer(op, held)(name);
  const isLacking = !isAllToldAnew() && BROUGHT.filter(isMissed).some(isOther);
  if (isLacking) tellWhole(record);
  const newer = BROUGHT.filter(isNewer(op, held));
  const isSharedAnew = isShared(op) && isNewer(op, held)('scope');
  if (!newer.length && !isSharedAnew) return isLacking;
  const times = (record._at ??= {});
  // An older deletion, which is still on its way, doesn't count any more.
  if (isSharedAnew) times['scope'] = changedAt(op, 'scope');
  times['record'] = Math.max(...[op, held].map((each) => asTime(mapIn(each, '_at').record)));
  for (const name of newer) {
    times[name] = changedAt(op, name);
    // A picture that was too large to come along.
    if (name === 'photo' && op.photo === null) continue;
    if (name === 'photo') keepOriginal(record, asId(op.photo));
    if (op[name] === undefined) delete held[name];
    else held[name] = op[name];
  }
  // Whoever changed it without having heard that it was shared again may still delete it with what was hidden.
  if (newer.length && isMissed('scope')) tellWhole(record);
  return true;
}

/**
 * The other parent changed a record that is kept from him here, and nothing of it is taken. Once he may see the record he hears
 * how it is here, and tells what is later. One that he shares again outlasts an older deletion, which is still on its way.
 * Answers whether that has to be saved.
 */
export function noteRefusedRecord(op: Fields): boolean {
  const record = !op.kind || op.kind === 'health-op' ? heldMoment(asId(op.id)) : undefined;
  if (record?.type !== 'health-record') return false;
  if (op.kind) return keepToHer(record, op);
  const held = record as object as Fields;
  const isNewer = (name: string) => isLater(changedAt(op, name), changedAt(held, name));
  // A shared folder brings it again at each pass.
  const isNews = !record._untold?.includes('all') && BROUGHT.some(isNewer);
  if (isNews) tellWhole(record);
  const isSharedAgain = op.scope === 'shared' && isNewer('scope');
  if (isSharedAgain) (record._at ??= {})['scope'] = changedAt(op, 'scope');
  return isNews || isSharedAgain;
}

/**
 * Her phone took it away from him, and may not have deleted it: it stays, and is hers alone. As of then, or her other computer,
 * which knows better, would say in vain that it was deleted.
 */
function keepToHer(record: Moment, op: Fields): boolean {
  if (!isDeletion(op) || !isShared(record) || !asFarAsNew(op)) return false;
  record.scope = 'private';
  (record._at ??= {})['scope'] = aboutHealthRecord(op).at;
  return true;
}

/**
 * What a phone did before the record was changed or shared again here, and arrives after that. Whoever had deleted the record until
 * then has deleted that too, or hasn't taken what was changed.
 */
export function passOnLate(record: Moment | undefined, madeAt: number): void {
  const { scope, record: changedAt } = mapIn({ _at: record?._at }, '_at');
  if (record?.scope === 'shared' && madeAt < Math.max(asTime(scope), asTime(changedAt))) tellWhole(record);
}

/**
 * To call when a record is deleted for good: a phone may write it anew, and doesn't know whose it is. The caller saves the
 * settings.
 */
export function noteWhose({ id, type, _role, addedAt }: Moment): void {
  if (!HEALTH_SCOPED.includes(type)) return;
  put((state.config._filesLeft ??= {}), id, { ...(_role && { _role }), ...(addedAt && { addedAt }) });
}

/** Of a photo that was edited elsewhere the untouched one stays here: each computer holds its own. */
function keepOriginal(record: Moment, photo: string): void {
  const isEdit = isEditOf(photo, record.id);
  if (isEdit && record.photo) record.origPhoto ||= record.photo;
  if (!isEdit) delete record.origPhoto;
}

/** A phone writes all of a record, but for the files that came with it. */
function changedAt(record: Fields, name: string): number {
  const isFile = name === 'photo' || name === 'attachment';
  return Math.max(asTime(own(mapIn(record, '_at'), name)), isFile ? 0 : asTime(record._healthUpdatedAt));
}
