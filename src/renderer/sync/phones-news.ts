// What the phones' copy tells a computer that begins to speak for the family and hasn't heard it all: a backup was put back on
// it in place of a lost one, or it was off while another one spoke. The rows come in as changes like all others, each as old
// as it says; the first whole copy of a moment brings what phones have no use for.

import type { CalendarEvent, Folder, Moment } from '../../shared/document';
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
} from '../../shared/ops-reducer/foreign';
import { wellFormed } from '../../shared/well-formed';
import { state } from '../core/state';
import { _sync } from '../core/sync-state';
import { heldMoment } from '../sharing/about';
import { folderById } from '../sharing/folders';
import { hasPhonesNews, takePhonesNews } from '../sharing/lacking';
import { momentOf } from './hub-catch-up';
import { isAwaited } from './media/everything-here';
import { holidayRegion, mailActs } from './seed-changes';
import { BROWSED_TEXT, type Captioned } from './snapshot/moments';
import { toSave } from './unsaved';

declare module '../../shared/document/config' {
  interface Config {
    /** Moments that were made of what the phones show of them, by their ids. */
    _fromPhones?: { [momentId: string]: true };
  }
}

const CONTAINERS: readonly [domain: string, containers: string][] = [
  ['todo', 'lists'],
  ['shopping', 'cats'],
  ['recipes', 'lists'],
  ['wishlist', 'lists'],
  ['notes', ''],
];

/** Others have it, or may not: whoever made it has told them. */
export function isFromPhones({ id }: Pick<Moment, 'id'>): boolean {
  return !!own(state.config._fromPhones ?? {}, id);
}

/** Each once, by the computer that speaks for the family. */
export function phonesNews(): Fields[] {
  const copy = takePhonesNews();
  if (!copy) return [];
  // What has no time of its own was changed after this computer wrote its last copy.
  const since = asTime(state.config._toldPhonesAt) + 1;
  const ops = [
    ...listIn(copy, 'gone').filter(isRecord),
    ...names(copy, since),
    ...children(copy, since),
    ...folders(copy, since),
    ...holidayRegion(copy),
    ...mailActs(copy),
    ...contacts(copy),
    ...dates(copy),
    ...lists(copy, since),
    ...letters(copy, since),
    ...moments(copy, since),
    ...healthRecords(copy, since),
  ];
  const isNew = ({ kind, id }: Fields) => kind === undefined && !heldMoment(asId(id));
  for (const { id } of ops.filter(isNew)) put((state.config._fromPhones ??= {}), asId(id), true);
  toSave('config');
  // The rules take whoever tells of a new item for its owner.
  const makerOf = (op: Fields) => (mapIn(op, 'item').owner === 'coparent' ? 'coparent' : 'admin');
  return ops.map((op) => wellFormed({ ...op, _role: makerOf(op) }));
}

/** What came out of a backup in place of a lost computer asks the others for all they have: they can't know by themselves. */
export async function askForCopy(): Promise<void> {
  if (hasPhonesNews() && _sync.relay.replaces) await kinhaven.relay.seedRequest().catch(() => undefined);
}

/** Fills up a moment that was made of the phones' copy, with what its first whole copy knows of it. */
export function fillUp(op: Fields): void {
  const held = op.kind === undefined ? heldMoment(asId(op.id)) : undefined;
  if (!held || !isFromPhones(held)) return;
  const { photo, ...rest } = op;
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

function names({ admin, coparent, familyName }: Fields, ts: number): Fields[] {
  const told = Object.entries({ admin, coparent, familyName }).filter(([, name]) => name);
  return told.length ? [{ id: 'news-names', kind: 'names-op', ts, ...Object.fromEntries(told) }] : [];
}

function children(copy: Fields, ts: number): Fields[] {
  return rowsOf(copy, 'kids').map(({ id, name, dob, notes, photo }) => {
    const held = state.family.find((child) => child.id === id);
    // A picture that lies here as a file, phones have a small copy of.
    const child = { id, name, dob, notes, ...(!(held?.photo && !held.photoData) && { photoData: photo }) };
    return { id: `news-fam-${asId(id)}`, kind: 'family-op', ts, child };
  });
}

function folders(copy: Fields, ts: number): Fields[] {
  return rowsOf(copy, 'folders').flatMap(({ id, name, icon, visibility, reach }) => {
    const held = folderById(asId(id));
    // Who sees one that is here is known already.
    const folder = { id, name, icon, ...(!held && { visibility }) };
    return [
      ...(isNamed(held, folder) ? [] : [{ id: `news-fld-${asId(id)}`, kind: 'folder-op', ts, folder }]),
      ...(!held && reach === 'local'
        ? [{ id: `news-rch-${asId(id)}`, kind: 'folder-reach-op', ts, folderId: id, reach }]
        : []),
    ];
  });
}

/** Phones have an icon for each, also where none was chosen. */
function isNamed(held: Fields | Folder | undefined, { name, icon }: Fields): boolean {
  return held?.name === name && (!held?.icon || held.icon === icon);
}

function contacts(copy: Fields): Fields[] {
  return rowsOf(copy, 'people')
    .filter((row) => isNewer(row, state.people))
    .map(({ subscribed, phone, ...person }) => {
      // Phones have one number of each, whoever wrote it.
      const isPhones = state.people.some(({ id, phone: own }) => id === person.id && own);
      return {
        id: `news-ppl-${asId(person.id)}`,
        kind: 'people-op',
        person: { ...person, [isPhones ? 'phone' : 'mobile']: phone, canReceive: !!subscribed },
      };
    });
}

function dates(copy: Fields): Fields[] {
  const { events } = state.calendar;
  return rowsOf(copy, 'calendar')
    .filter((row) => isNewer(row, events))
    .map(({ kidName: _name, ...row }) => {
      const known = Object.entries(row).filter(([, value]) => value !== null && value !== '');
      const held: Partial<CalendarEvent> = events.find(({ id }) => id === row.id) ?? {};
      // What was emptied since is empty, what phones aren't told stays.
      return { ...held, ...(held.id ? row : Object.fromEntries(known)), kind: 'calendar' };
    });
}

function lists(copy: Fields, ts: number): Fields[] {
  const all = mapIn(copy, 'lists');
  return CONTAINERS.flatMap(([domain, containers]) => {
    const part = mapIn(all, domain);
    const here = mapIn(state.lists as unknown as Fields, domain);
    const op = (what: 'container' | 'item') => (record: Fields) => ({
      id: `news-${what[0]}-${domain}-${asId(record.id)}`,
      kind: 'list-op',
      domain,
      op: what,
      ts: asTime(record.updatedAt) || ts,
      [what]: record,
    });
    const isNews = (row: Fields) =>
      !isNamed(
        rowsOf(here, containers).find(({ id }) => id === row.id),
        row,
      );
    return [
      ...rowsOf(part, containers).filter(isNews).map(op('container')),
      ...rowsOf(part, 'items')
        .filter((row) => isNewer(row, rowsOf(here, 'items')))
        .map(op('item')),
    ];
  });
}

function letters(copy: Fields, ts: number): Fields[] {
  const part = mapIn(mapIn(copy, 'lists'), 'letters');
  const here = state.lettersCards;
  const drawer = ({ id }: Fields) => own(here.folders as Fields, asId(id)) as Fields | undefined;
  const op = { kind: 'list-op', domain: 'letters' };
  return [
    ...rowsOf(part, 'folders')
      .map((row): Fields => ({ ...drawer(row), ...row, updatedAt: ts }))
      .filter((folder) => drawer(folder)?.name !== folder.name)
      .map((folder) => ({ ...op, id: `news-lcf-${asId(folder.id)}`, op: 'folder', ts, folder })),
    ...rowsOf(part, 'items')
      .filter((row) => isNewer(row, Object.values(here.items)))
      .map((item) => ({ ...op, id: `news-lci-${asId(item.id)}`, op: 'item', item: withoutCopy(item) })),
  ];
}

/** The small picture is a copy of the one that is here. */
function withoutCopy(item: Fields): Fields {
  const { photo: _copy, ...rest } = item;
  return own(state.lettersCards.items, asId(item.id)) ? { ...rest, photo: 1 } : item;
}

function moments(copy: Fields, ts: number): Fields[] {
  const doses = new Map(rowsOf(copy, 'doses').map((row) => [row.id, row]));
  const full = rowsOf(copy, 'timeline');
  const known = new Set(full.map(({ id }) => id));
  const short = rowsOf(copy, 'index').filter(({ id }) => !known.has(id));
  return [...full, ...short.map(lengthened)].flatMap((row) => {
    const id = asId(row.id);
    const held = heldMoment(id);
    if (held) return changesOf(held, row, ts);
    const dose = doses.get(id);
    const med = dose && { name: dose.name, dose: dose.dose };
    return [{ ...momentOf(id, asId(row.folderId), row), ...(med && { med }) }];
  });
}

/** What phones have of an older moment ends after a few words. */
function lengthened({ id, ts, ty, t, k, f, p, vi, nl, pa, a, fo, dt, im }: Fields): Fields {
  const words = asText(t);
  return {
    id,
    ts,
    type: ty,
    kidId: k,
    folderId: f,
    hasPhoto: p,
    hasVideo: vi,
    nl,
    peAt: pa,
    addedAt: a,
    folderOnly: fo,
    dt,
    imported: im,
    caption: words.length < BROWSED_TEXT - 1 ? words : `${words}…`,
  };
}

function changesOf(held: Moment, row: Fields, ts: number): Fields[] {
  const { id } = held;
  const change = (kind: string, fields: Fields) => ({
    id: `news-${kind}-${id}`,
    kind,
    eventId: id,
    ts,
    ...fields,
  });
  const { text, title = '', folderId, kidId, newsletterExclude, newsletterPublished } = held;
  const words = asText((held as Captioned).caption || text).trim();
  const caption = asText(row.caption);
  const isSame = caption.endsWith('…') ? words.startsWith(caption.slice(0, -1)) : caption.trim() === words;
  const isFiled = (folderId || null) === (row.folderId || null) && (kidId || null) === (row.kidId || null);
  return [
    ...(!isSame && title === asText(row.title) ? [change('event-cap', { text: caption })] : []),
    ...(isFiled
      ? []
      : [change('event-folder', { folderId: row.folderId || null, meta: { kidId: row.kidId || null } })]),
    ...(row.nl === 'sent' && !newsletterPublished ? [change('event-nl', { published: true })] : []),
    ...(row.nl === 'out' && !newsletterExclude ? [change('event-nl', { exclude: true })] : []),
    ...(row.nl === 'in' && newsletterExclude ? [change('event-nl', { exclude: false })] : []),
  ];
}

function healthRecords(copy: Fields, since: number): Fields[] {
  return rowsOf(copy, 'health').flatMap((row): Fields[] => {
    const {
      kidName: _name,
      hasPhoto,
      hasDoc: _hasDoc,
      docName: _doc,
      thumb: _thumb,
      updatedAt,
      ...fields
    } = row;
    const held = heldMoment(asId(row.id));
    if (held && asTime(updatedAt) > asTime(held._healthUpdatedAt))
      return [{ ...fields, kind: 'health-op', updatedAt }];
    if (held) return correctionsOf(held, fields, since);
    return [
      {
        ...fields,
        type: 'health-record',
        folderId: 'health',
        newsletterExclude: true,
        ...(hasPhoto ? { photo: 1 } : {}),
        ...(asTime(updatedAt) && { _healthUpdatedAt: updatedAt }),
      },
    ];
  });
}

/** What was changed about a record on a computer. */
function correctionsOf(held: Moment, fields: Fields, since: number): Fields[] {
  const { id, ...rest } = fields;
  const changed = Object.entries(rest).filter(
    ([name, value]) => JSON.stringify(value || '') !== JSON.stringify((held as object as Fields)[name] || ''),
  );
  const times = ['record', ...changed.map(([name]) => name)].map((name) => [name, since]);
  return changed.length
    ? [{ id, type: 'health-record', ...Object.fromEntries(changed), _at: Object.fromEntries(times) }]
    : [];
}

function isNewer(row: Fields, here: readonly { id?: unknown; updatedAt?: unknown }[]): boolean {
  const held = here.find(({ id }) => id === row.id);
  return !held || asTime(row.updatedAt) > asTime(held.updatedAt);
}

function rowsOf(part: Fields, name: string): Fields[] {
  return listIn(part, name).filter((row): row is Fields => isRecord(row) && asId(row.id) !== '');
}
