// What other devices send and what a damaged file holds may have anything in any field. Here a record loses what isn't of
// the kind that its field always is, so that everything behind this door can rely on the document's types.

import { asId, asText, isRecord, type Fields } from './ops-reducer/foreign';

type Check = (value: unknown) => unknown;

/** Deeper than any record of the family, and far below the depth that no record can be saved with. */
const DEEPEST = 16;

/** Turned round by one of these signs, the app's own words after it read backwards, and so does the ending of a file. */
const TURNING = /[\u202D\u202E]/;

const text: Check = (value) => {
  if (typeof value === 'string') return TURNING.test(value) ? value.split(TURNING).join('') : value;
  return typeof value === 'number' ? String(value) : undefined;
};
const number: Check = (value) => (Number.isFinite(value) ? value : undefined);
/** A time is a text in some records and a number in others. */
const scalar: Check = (value) => (typeof value === 'string' || Number.isFinite(value) ? value : undefined);
/** A picture from the web would tell a stranger whenever this computer shows it, and from where. */
const picture: Check = (value) =>
  value === 1 || value === true || (typeof value === 'string' && !/^https?:/i.test(value))
    ? value
    : undefined;
/** These travel inside the record. The path of a file would be one of this computer's, or of a stranger's server. */
const carried: Check = (value) =>
  typeof value === 'string' && /^($|data:)/i.test(value) ? value : undefined;
const scalars: Check = (value) => members(typeof value === 'string' ? [value] : value, scalar);
const record: Check = (value) => (isRecord(value) ? wellFormed(value) : undefined);
/**
 * Some phones write null for a blank. In these records it says nothing else; in others it can mean that the field stays as
 * it was, and there it stands.
 */
const withBlanks =
  (blanks: Fields): Check =>
  (value) => {
    const kept = record(value) as Fields | undefined;
    const nulls = Object.keys(blanks).filter((field) => kept?.[field] === null);
    if (!kept || !nulls.length) return kept;
    const sound = { ...kept };
    for (const field of nulls)
      if (blanks[field] === undefined) delete sound[field];
      else sound[field] = blanks[field];
    return sound;
  };
/** An item of a list, a letter or a card: whoever changes one sends all of it. */
const item = withBlanks({
  ...textsOf('text note ingredients method subject from occasion due time who color'),
  was: undefined,
});
/** A list keeps its name: nobody can take it away. */
const container = withBlanks({ name: undefined, icon: undefined });
const contact = withBlanks({ ...textsOf('name relationship email mobile phone address birthday'), kids: [] });
/** Where a sender's mail is filed: here `child` is a name, or null for everybody. */
const rule: Check = (value) => {
  if (!isRecord(value)) return undefined;
  const { child, ...more } = value;
  return {
    ...wellFormed(more),
    ...((child === null || typeof child === 'string') && { child: child && text(child) }),
  };
};
/** When what happened, by its name. */
const times: Check = (value) => {
  if (!isRecord(value)) return undefined;
  const kept = Object.entries(value).filter(([, at]) => Number.isFinite(at));
  return kept.length === Object.keys(value).length ? value : Object.fromEntries(kept);
};
const records: Check = (value) => members(value, record);

const checks = new Map<string, Check>([
  ...of(text, 'text title name type kind notes note kid kidName html summary fullBody from occasion subject'),
  ...of(text, 'date time timeEnd startDate dayOfWeek recurring recUntil due nextDue dob birthday editedTs'),
  ...of(text, 'scope who owner color icon purpose visibility reach region relationship email mobile phone'),
  ...of(text, 'address hkind vaccine severity dose weight height head ingredients method month fromFamily'),
  ...of(text, 'category dest source origName captionFrom mime path mediaId proxyId'),
  ...of(text, 'admin coparent familyName folderName childName senderEmail senderName'),
  // Older records have numbers for ids. What names one has to be the same text.
  ...of(text, 'id kidId folderId listId catId parentId eventId targetId itemId containerId lcItemId'),
  ...of(text, 'calEventId emailId relayId srcUid childId senderId'),
  ...of((value) => members(value, text), 'ids publishedEventIds parentIds takenBack takenOff'),
  ...of(scalar, 'ts createdAt created_ts when year'),
  ...of(
    number,
    'updatedAt addedAt photoEditedAt photoOutAt takenAt _healthUpdatedAt doneAt sentAt scheduledFor recEvery bdayLead n x y',
  ),
  ...of(picture, 'photo video poster origPhoto'),
  ...of(carried, 'photoData img'),
  ...of(scalars, 'apart tags _untold byWeekday recSkip doneDates'),
  ...of((value) => members(value, carried), 'imgs'),
  ...of(record, 'folder child newsletter meta growth med attachment photoPos'),
  ...of(rule, 'rule'),
  ...of(item, 'item'),
  ...of(container, 'container'),
  ...of(contact, 'person'),
  ...of(record, '_photoRef _videoRef _photo _video photoChosen'),
  ...of(records, 'items kids attachments was'),
  ...of(times, '_at'),
]);

/** The record itself when nothing is wrong with it, else a copy without what is. Fields that nobody here knows stay. */
export function wellFormed<T extends object>(whole: T): T {
  const given = whole as Fields;
  let sound = given;
  // A whole timeline passes here at each start: nothing is copied that is sound.
  for (const field in given) {
    const value = given[field];
    const kept = value === null ? null : checked(field, value);
    if (Object.is(kept, value)) continue;
    if (sound === given) sound = { ...given };
    if (kept === undefined) delete sound[field];
    else sound[field] = kept;
  }
  return sound as T;
}

/** As they are stored. On its way to another device a child's name of null says that it stays. */
const child = withBlanks(textsOf('name dob notes'));
const issue = withBlanks({ items: [], publishedEventIds: [] });
/** Its media go by its id, as a text. One that has lost it gets the same one each time that it is read. */
const moment: Check = (value) => {
  const kept = record(value) as Fields | undefined;
  const id = asId(kept?.['id']) || `unnamed-${asText(kept?.['ts'])}`;
  return !kept || kept['id'] === id ? kept : { ...kept, id };
};

const KINDS = { record, item, container, contact, rule, child, issue, moment };

/** The members of a list that are records, each well formed; an empty list for anything else. */
export function wellFormedList<T extends object>(
  list: readonly T[] | null | undefined,
  kind: keyof typeof KINDS = 'record',
): T[] {
  return Array.isArray(list) ? (members(list, KINDS[kind]) as T[]) : [];
}

/** The same for a map of them by their ids. */
export function wellFormedMap<T extends object>(
  map: { [id: string]: T } | null | undefined,
  kind: keyof typeof KINDS = 'record',
): { [id: string]: T } {
  const found = Object.entries(isRecord(map) ? map : {}).map(
    ([id, value]) => [id, KINDS[kind](value)] as const,
  );
  return Object.fromEntries(found.filter(([, value]) => value !== undefined)) as { [id: string]: T };
}

function checked(field: string, value: unknown): unknown {
  // Copied by an assignment it would lend the record fields that nobody has looked at.
  if (field === '__proto__' || (typeof value === 'object' && !isWithin(DEEPEST, value))) return undefined;
  const check = checks.get(field);
  return check ? check(value) : value;
}

function isWithin(depth: number, value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return true;
  if (depth === 0) return false;
  for (const name in value) if (!isWithin(depth - 1, (value as Fields)[name])) return false;
  return true;
}

function members(value: unknown, check: Check): unknown {
  if (!Array.isArray(value)) return undefined;
  const kept = value.map(check);
  return kept.every((each, at) => Object.is(each, value[at]))
    ? value
    : kept.filter((each) => each !== undefined);
}

function textsOf(fields: string): Fields {
  return Object.fromEntries(fields.split(' ').map((field) => [field, '']));
}

function of(check: Check, fields: string): [string, Check][] {
  return fields.split(' ').map((field) => [field, check]);
}
