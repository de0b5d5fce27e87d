// The children and the contacts.

import { CHILD_FIELDS } from './shared-records';
import { append, find, remove } from './by-id';
import { isAtLeastAsNew, type Fold } from './fold';
import {
  asText,
  asTime,
  ensureList,
  ensureMap,
  isRecord,
  listIn,
  mapIn,
  own,
  put,
  type Fields,
} from './foreign';

const CONTACT_FIELDS = [
  'name',
  'relationship',
  'email',
  'mobile',
  'phone',
  'address',
  'dob',
  'birthday',
  'bdayLead',
  'photo',
  'kids',
  'canReceive',
  'canContribute',
];

export function familyOp(state: Fields, op: Fields, fold: Fold, id: string): boolean {
  const child = op.child as Fields;
  if (!(child._deleted ? remove(listIn(state, 'family'), id) : writeChild(state, child, id))) {
    return false;
  }
  fold.effect({ persist: 'family' }, { render: 'family' });
  return true;
}

function writeChild(state: Fields, child: Fields, id: string): boolean {
  const family = ensureList(state, 'family');
  let held = find(family, id);
  let changed = false;
  if (!held) {
    held = { id, name: asText(child.name) || 'Child', dob: asText(child.dob) };
    append(family, held);
    changed = true;
  }
  for (const field of CHILD_FIELDS) {
    const value = child[field];
    if (typeof value !== 'string' || value === held[field] || (field === 'photoData' && !value)) continue;
    held[field] = value;
    changed = true;
  }
  return changed;
}

export function peopleOp(state: Fields, op: Fields, fold: Fold, id: string): boolean {
  const person = op.person as Fields;
  return person._deleted
    ? deletePerson(state, person, op, fold, id)
    : writePerson(state, person, op, fold, id);
}

function deletePerson(state: Fields, person: Fields, op: Fields, fold: Fold, id: string): boolean {
  const deleted = ensureMap(ensureMap(state, 'config'), 'deletedPeople');
  const at = asTime(person.updatedAt) || asTime(op.ts) || fold.now();
  put(deleted, id, Math.max(asTime(own(deleted, id)), at));
  fold.effect({ persist: 'config' });
  if (remove(listIn(state, 'people'), id)) fold.effect({ persist: 'people' }, { render: 'settings' });
  return true;
}

function writePerson(state: Fields, person: Fields, op: Fields, fold: Fold, id: string): boolean {
  const deleted = mapIn(mapIn(state, 'config'), 'deletedPeople');
  const deletedAt = asTime(own(deleted, id));
  if (deletedAt && (asTime(person.updatedAt) || asTime(op.ts)) <= deletedAt) return false;
  if (Object.hasOwn(deleted, id)) {
    delete deleted[id];
    fold.effect({ persist: 'config' });
  }

  const people = ensureList(state, 'people');
  let held = find(people, id);
  const isNew = !held;
  if (!held) {
    held = { id };
    append(people, held);
  }
  if (!isNew && !isAtLeastAsNew(person, held)) return false;
  for (const field of CONTACT_FIELDS) if (person[field] !== undefined) held[field] = person[field];
  held.name ||= 'Contact';
  held.relationship ||= 'other';
  held.updatedAt = asTime(person.updatedAt) || fold.now();
  fold.effect({ persist: 'people' }, { render: 'settings' });
  return true;
}

/** A phone turned a contact's newsletter on or off. */
export function peopleNewsletterOp(state: Fields, op: Fields, fold: Fold, email: string): boolean {
  const wanted = email.toLowerCase();
  let person = listIn(state, 'people').find(
    (entry): entry is Fields => isRecord(entry) && asText(entry.email).toLowerCase() === wanted,
  );
  if (!person) {
    if (!op.subscribed) return false;
    person = {
      id: fold.uid(),
      name: asText(op.name) || email,
      email,
      relationship: 'friend',
      canReceive: false,
      canContribute: false,
      updatedAt: 0,
    };
    append(ensureList(state, 'people'), person);
  }
  person.canReceive = Boolean(op.subscribed);
  person.updatedAt = Math.max(asTime(person.updatedAt), asTime(op.ts) || fold.now());
  fold.effect({ persist: 'people' }, { render: 'settings' });
  return true;
}
