// What the phones' copy tells a computer that begins to speak for the family and hasn't heard it all: a backup was put back on
// it in place of a lost one, or it was off while another one spoke. The rows come in as changes like all others, each as old
// as it says; the first whole copy of a moment brings what phones have no use for.

import type { Roster } from '../../../shared/bridge/relay-mailbox';
import type { Moment } from '../../../shared/document';
import { find } from '../../../shared/ops-reducer/by-id';
import {
  asId,
  asText,
  asTime,
  isRecord,
  listIn,
  mapIn,
  own,
  put,
  type Fields,
} from '../../../shared/ops-reducer/foreign';
import type { Result } from '../../../shared/result';
import { wellFormed } from '../../../shared/well-formed';
import { inSlices } from '../../core/breath';
import { isSamePicture } from '../../core/records/carried';
import { saveConfig, state } from '../../core/state';
import { _sync } from '../../core/sync-state';
import { toSave } from '../../core/records/to-save';
import { heldMoment } from '../../sharing/about';
import { heldInList } from '../../sharing/about-lists';
import { setSnapDirty } from '../../sharing/ask-for-pass';
import { isAdmins, isAuthor } from '../../sharing/author';
import { hasPhonesNews, readPhonesCopy, takePhonesNews } from '../../sharing/lacking';
import { isReplaced } from '../../sharing/other-computers';
import { momentOf } from './hub-catch-up';
import { isAwaited } from '../media/everything-here';
import { holidayRegion, mailActs } from '../seed-changes';
import { familyForPhones } from '../snapshot/build';
import { BROWSED_TEXT, indexRow, timelineRow } from '../snapshot/moments';
import { isHelped } from './tell-returned';

/** What phones are told beside a record's own fields. */
const DERIVED = new Set(['kidName', 'count', 'sharedWith', 'hasDoc', 'docName', 'thumb']);

/** What the lists are made of, and what a change of each is called. */
const LISTED = { lists: 'container', cats: 'container', folders: 'folder', items: 'item' };

/** The short names of the browse list, as rows in full have them. */
const IN_FULL: { readonly [name: string]: string } = {
  ty: 'type',
  t: 'caption',
  k: 'kidId',
  f: 'folderId',
  p: 'hasPhoto',
  vi: 'hasVideo',
  pa: 'peAt',
  a: 'addedAt',
  fo: 'folderOnly',
  im: 'imported',
};

const OF_NEWSLETTERS = { sent: { published: true }, out: { exclude: true }, in: { exclude: false } };

/** Whether what the phones' copy told has yet to get on disk: nothing is written over it until then. */
export let isNewsUnsaved = false;
/** What has no time of its own counts as changed then. */
let since = 0;

/** Others have it, or may not: whoever made it has told them. */
export function isFromPhones({ id }: Pick<Moment, 'id'>): boolean {
  return !!own(state.config._fromPhones ?? {}, id);
}

/** All that this computer would tell the phones otherwise. Each once, by the one that speaks for the family. */
export async function phonesNews(): Promise<Fields[]> {
  const copy = takePhonesNews();
  if (!copy) return [];
  isNewsUnsaved = true;
  // What has no time of its own was changed after this computer wrote its last copy. Where it never did, the copy has all
  // that was changed before it: what is known here came from the same computer.
  const toldAt = asTime(state.config._toldPhonesAt);
  since = toldAt ? toldAt + 1 : asTime(copy.writtenAt);
  // Whatever another computer has told them since is told anew with what is here.
  setSnapDirty(true);
  const here: Fields = await familyForPhones(asTime(copy.updatedAt));
  await nameKnownPictures(copy, here);
  const news = (...place: string[]): Fields[] => {
    const known = new Map(rowsOf(here, ...place).map((row) => [row.id, row]));
    return rowsOf(copy, ...place)
      .map((row) => changesOf(row, known.get(row.id)))
      .filter((changed) => changed !== null);
  };
  const listed = (domain: string) =>
    Object.entries(LISTED).flatMap(([part, op]) =>
      news('lists', domain, part).map((record) => listOp(domain, op, record)),
    );
  const ops = [
    ...listIn(copy, 'gone').filter(isRecord),
    names(copy),
    ...news('kids').map(child),
    ...news('folders').flatMap(folder),
    ...holidayRegion(copy),
    ...mailActs(copy),
    ...Object.entries(mapIn(copy, 'healthShare')).map(([kidKey, scope]) => ({
      kind: 'health-share-op',
      ts: since,
      kidKey,
      scope,
    })),
    ...news('people').map(contact),
    ...news('calendar').map(date),
    ...Object.keys(mapIn(copy, 'lists')).flatMap(listed),
    ...(await moments(copy)),
    ...news('health').map(healthRecord),
    ...rowsOf(copy, 'newsletters').flatMap(mailed),
  ];
  for (const { id } of ['timeline', 'index', 'health'].flatMap((name) => rowsOf(copy, name)))
    if (!heldMoment(asId(id))) put((state.config._fromPhones ??= {}), asId(id), true);
  toSave('config');
  // The rules take whoever tells of a new item for its owner.
  const makerOf = (op: Fields) => (mapIn(op, 'item').owner === 'coparent' ? 'coparent' : 'admin');
  return ops.map((op, i) => wellFormed({ id: `news-${i}`, ...op, _role: makerOf(op) }));
}

/** To call once all of it is saved. */
export function phonesNewsSaved(): void {
  if (isNewsUnsaved && state.config._lostRecords) void lostIsFound();
  isNewsUnsaved = false;
}

/**
 * What came out of a backup in place of a lost computer, and what lost records, asks the others for all they have: they can't
 * know by themselves.
 */
export async function askForCopy(roster: Result<Roster>): Promise<void> {
  const { config } = state;
  const { account, replaces } = _sync.relay;
  const hasLost = config._lostRecords === 'gone';
  // The other parent's never reads what the phones have: it holds what she keeps from him.
  if (hasLost && isAdmins() && !isAuthor()) await readPhonesCopy();
  // Once: the phones have news whenever the computer that was replaced is opened again. Should that one be back, as from a repair, it
  // has whole what they have in short, and is asked once itself.
  const isBack = roster.ok && !!replaces && !!roster.roster[replaces] && !isReplaced(replaces, roster);
  const asked = `${account} ${replaces}${isBack ? ' back' : ''}`;
  const asksAnew =
    !!replaces &&
    !config._askedAnew?.startsWith(asked) &&
    (hasPhonesNews() ||
      Object.keys(config._fromPhones ?? {}).length > 0 ||
      // The phones' copy went with the former account.
      (isAuthor() && roster.ok && !roster.roster[replaces] && isHelped(roster)));
  if (!hasLost && !asksAnew) return;
  const answer = await kinhaven.relay.seedRequest().catch(() => null);
  if (asksAnew && answer?.ok) {
    config._askedAnew = asked;
    await saveConfig();
  }
  if (hasLost && answer?.ok && !hasPhonesNews()) await lostIsFound();
}

/** What could come back has come. */
export async function lostIsFound(): Promise<void> {
  delete state.config._lostRecords;
  delete state.config._lostMoments;
  await saveConfig();
}

/** Fills up a moment that was made of the phones' copy, with what its first whole copy knows of it. */
export function fillUp(op: Fields): void {
  const held = op.kind === undefined ? heldMoment(asId(op.id)) : undefined;
  if (!held || !isFromPhones(held)) return;
  // What was changed since comes with its time, as a change.
  const { photo, _at, ...rest } = op;
  const known = Object.entries(held).filter(
    ([, value]) => value !== undefined && value !== null && value !== '',
  );
  Object.assign(held, rest, Object.fromEntries(known), { _role: op._role });
  const words = asText(rest.text);
  if (words.startsWith(asText(held.text).replace(/…$/, ''))) held.text = words;
  if (typeof photo === 'string' && photo && typeof held.photo !== 'string') held.photo = photo;
  // Until then the relay is asked for files that only the lost computer had.
  if (!isAwaited(held)) delete state.config._fromPhones![held.id];
  toSave('events', 'config');
}

/** Here a picture lies in a file, which says nothing of whether the phones have the same one. */
async function nameKnownPictures(copy: Fields, here: Fields): Promise<void> {
  for (const place of [['people'], ['lists', 'recipes', 'items'], ['lists', 'notes', 'items']]) {
    const known = new Map(rowsOf(here, ...place).map((row) => [row.id, row]));
    for (const row of rowsOf(copy, ...place)) {
      const photo = known.get(row.id)?.photo;
      if (await isSamePicture(photo, row.photo)) row.photo = photo;
    }
  }
}

/** The fields of a row that phones have otherwise, with its id and time; null when they are the same. */
function changesOf(row: Fields, known: Fields = {}): Fields | null {
  const isOther = (name: string) =>
    !DERIVED.has(name) && JSON.stringify(row[name] || '') !== JSON.stringify(known[name] || '');
  const changed = Object.keys({ ...known, ...row }).filter(isOther);
  if (!changed.some((name) => name !== 'updatedAt')) return null;
  const fields = Object.fromEntries(changed.map((name) => [name, row[name]]));
  return { ...fields, id: row.id, updatedAt: asTime(row.updatedAt) || since };
}

function names({ admin, coparent, familyName }: Fields): Fields {
  return { kind: 'names-op', ts: since, admin, coparent, ...(!!familyName && { familyName }) };
}

function child({ photo, updatedAt: ts, ...changed }: Fields): Fields {
  const held = state.family.find(({ id }) => id === changed.id);
  return { kind: 'family-op', ts, child: { dob: '', ...held, ...changed, photoData: photo } };
}

function folder({ updatedAt: ts, ...changed }: Fields): Fields[] {
  const { id, name, icon, visibility, reach = 'cloud' } = changed;
  return [
    { kind: 'folder-op', ts, folder: { id, name, icon, visibility } },
    ...('reach' in changed ? [{ kind: 'folder-reach-op', ts, folderId: id, reach }] : []),
  ];
}

function contact({ subscribed, phone, photo, ...person }: Fields): Fields {
  // Phones have one number of each, whoever wrote it.
  const isPhones = state.people.some((held) => held.id === person.id && held.phone);
  return {
    kind: 'people-op',
    // A blank picture is one that had no room.
    person: {
      ...person,
      ...(!!photo && { photo }),
      [isPhones ? 'phone' : 'mobile']: phone,
      canReceive: subscribed,
    },
  };
}

function date(changed: Fields): Fields {
  // An earlier version told no phone when a series ends, nor its cancelled days: that says nothing of those known here.
  const told = Object.entries(changed).filter(([, value]) => value !== undefined);
  return { ...find(state.calendar.events, asId(changed.id)), ...Object.fromEntries(told), kind: 'calendar' };
}

function listOp(domain: string, op: string, record: Fields): Fields {
  const told = { kind: 'list-op', domain, op, ts: record.updatedAt, [op]: record };
  const held = heldInList(told);
  // The small picture of a letter is a copy of the one that is here. Where there was no room for one, nobody took it out.
  const photo = held && (domain === 'letters' || !record.photo) && { photo: held.photo };
  return { ...told, [op]: { ...held, ...record, ...photo } };
}

function healthRecord({ hasPhoto, ...changed }: Fields): Fields {
  const held = heldMoment(asId(changed.id));
  return {
    ...held,
    ...changed,
    kind: 'health-op',
    updatedAt: Math.max(asTime(changed.updatedAt), since),
    photo: held?.photo || (hasPhoto ? 1 : undefined),
  };
}

/** An issue that another computer mailed would be told to the phones as a draft again. */
function mailed({ id, sent, sentAt: ts }: Fields): Fields[] {
  const isDraft = state.newsletters.some((issue) => issue.id === id && !issue.sent);
  return sent && isDraft ? [{ kind: 'newsletter-op', op: 'mark-sent', id, ts }] : [];
}

async function moments(copy: Fields): Promise<Fields[]> {
  const now = asTime(copy.updatedAt);
  const doses = new Map(rowsOf(copy, 'doses').map(({ id, name, dose }) => [id, { name, dose }]));
  const full = rowsOf(copy, 'timeline');
  const shown = new Set(full.map(({ id }) => id));
  const short = rowsOf(copy, 'index').filter(({ id }) => !shown.has(id));
  const newsOf = (toRow: (moment: Moment, now: number) => Fields) => (row: Fields) => {
    const id = asId(row.id);
    const held = heldMoment(id);
    const whole = inFull(row);
    const med = doses.get(id);
    if (!held) return [{ ...momentOf(id, asId(whole.folderId), whole), ...(med && { med }) }];
    const changed = changesOf(row, toRow(held, now));
    return changed ? changesOfMoment(held, whole, inFull(changed)) : [];
  };
  return [...(await inSlices(full, newsOf(timelineRow))), ...(await inSlices(short, newsOf(indexRow)))];
}

/** What phones have of an older moment ends after a few words. */
function inFull(row: Fields): Fields {
  const whole = Object.fromEntries(
    Object.entries(row).map(([name, value]) => [own(IN_FULL, name) ?? name, value]),
  );
  return asText(row.t).length < BROWSED_TEXT - 1 ? whole : { ...whole, caption: `${asText(row.t)}…` };
}

function changesOfMoment(held: Moment, row: Fields, changed: Fields): Fields[] {
  const isChanged = (name: string) => Object.hasOwn(changed, name);
  const { folderId, kidId, caption, title } = row;
  const op = { eventId: held.id, ts: since };
  // Of an older moment with a title phones have no more than that.
  const isCaption = isChanged('caption') && (title !== undefined || !held.title);
  const ofNewsletters = own(OF_NEWSLETTERS, asText(changed.nl));
  return [
    ...(isCaption ? [{ ...op, kind: 'event-cap', text: asText(caption) }] : []),
    ...(isChanged('folderId') || isChanged('kidId')
      ? [{ ...op, kind: 'event-folder', folderId: folderId || null, meta: { kidId: kidId || null } }]
      : []),
    ...(ofNewsletters ? [{ ...op, kind: 'event-nl', ...ofNewsletters }] : []),
  ];
}

function rowsOf(copy: Fields, ...place: string[]): Fields[] {
  const part = place.slice(0, -1).reduce(mapIn, copy);
  return listIn(part, place.at(-1)!).filter((row): row is Fields => isRecord(row) && asId(row.id) !== '');
}
