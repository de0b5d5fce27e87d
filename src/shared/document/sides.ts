// The two parents stand in the family's records as "admin" and "coparent". Who begins a family of his own is the admin
// there, and the parent who was it before is the other one: every record that names one of them names the other from then on.

import { isRecord, mapIn, put, type Fields } from '../ops-reducer/foreign';

/** Fields that hold a parent's role. */
const NAMES_A_PARENT = new Set(['_role', '_made', 'owner', 'who', 'by']);
/** Maps whose keys are the parents' roles. */
const BY_PARENT = new Set(['parentNames', 'r', 'ur']);
/** Times of changes, by what was changed: "admin’s name" for one, or something of `adult:admin`. */
const TIMES = '_at';

/** The record as the family of the former co-parent keeps it. */
export function withSidesChanged(record: unknown): unknown {
  if (!isRecord(record) || !isRecord(record['admin'])) return changed(record, '');
  // Settings of earlier versions hold the admin's name apart, where it would stay hers.
  const { admin, ...settings } = record;
  const names = { admin: admin['name'], ...mapIn(settings, 'parentNames') };
  return changed({ ...settings, parentNames: names }, '');
}

function changed(value: unknown, field: string): unknown {
  if (typeof value === 'string')
    return NAMES_A_PARENT.has(field) || value.startsWith('adult:') ? otherSide(value) : value;
  if (Array.isArray(value)) return value.map((each) => changed(each, field));
  if (!isRecord(value)) return value;
  const isByParent = BY_PARENT.has(field) || value['kind'] === 'names-op';
  const turned: Fields = {};
  for (const [name, inner] of Object.entries(value)) {
    const key =
      field === TIMES
        ? name.replace(/adult:\w+/, otherSide).replace(/^(?:admin|co-parent)(?=’s)/, otherWord)
        : isByParent || name.startsWith('adult:')
          ? otherSide(name)
          : name;
    put(turned, key, changed(inner, name));
  }
  return turned;
}

function otherWord(word: string): string {
  return word === 'admin' ? 'co-parent' : 'admin';
}

function otherSide(role: string): string {
  const [, start, side] = /^(adult:)?(admin|coparent)$/.exec(role) ?? [];
  return side ? `${start ?? ''}${side === 'admin' ? 'coparent' : 'admin'}` : role;
}
