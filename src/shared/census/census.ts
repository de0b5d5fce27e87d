// A contentless description of a family document: ids, counts and fingerprints of what one device holds.

import { asId, isRecord, listIn, own, put, type Fields } from '../ops-reducer/foreign';
import { fingerprintRow, HOST_SHAPE, KEY } from './fingerprint';

export const CENSUS_V = 1;

/** What a caller must supply for a complete census; whatever is missing shows as absent. */
export const DOMAINS = [
  'events',
  'calendar',
  'people',
  'family',
  'newsletters',
  'lettersCards',
  'folders',
  'inbox',
  'lists',
  'memory',
  'config',
];

/** `projection`: a capped copy of what another device holds. Only two authorities can be compared. */
export type CensusView = 'authority' | 'projection' | 'unknown';

export interface Census {
  v: number;
  /** Milliseconds; 0 when not given. */
  at: number;
  app: string;
  host: string;
  view: CensusView;
  account: string;
  device: string;
  notes: string;
  /** This host drops originals when it needs room. */
  mediaWhereIsCache: boolean;
  /** How it was made, when no device took it. */
  dryRun: string;
  classes: { [name: string]: CensusClass };
  media: { [momentId: string]: MediaRow };
}

export interface CensusClass {
  /** Rows handed in, those without an id and repeated ones included. */
  n: number;
  /** Fingerprints by id. */
  items: { [id: string]: string };
  fields: string[];
  /** Why one host keeps only a part of the class. */
  windowed?: string;
  notCompared?: string[];
  dupes?: string[];
  unkeyed?: number;
  /** Never counted, which isn't the same as empty. */
  absent?: true;
  why?: string;
}

export interface MediaRow {
  t: 'video' | 'photo';
  ts: unknown;
  scope: unknown;
  ed: 0 | 1;
  /** Ids of the media objects that the moment owes. */
  needs: string[];
  /** Where this host saw copies; an empty record: it looked and saw none. */
  where?: object;
}

export interface CensusOptions {
  lists?: unknown;
  inbox?: unknown;
  inboxWindowed?: string;
  mediaWhere?: (moment: never) => object | null | undefined;
  mediaWhereIsCache?: boolean;
  host?: string;
  view?: string;
  account?: string;
  device?: string;
  app?: string;
  at?: number;
  notes?: string;
  dryRun?: string;
}

type Classes = Census['classes'];
/** A row with the id that it is listed under. */
type Row = [key: unknown, row: unknown];

const NOT_SUPPLIED = 'not supplied by this host';

export function censusOf(document?: unknown, options: CensusOptions = {}): Census {
  const state = isRecord(document) ? document : {};
  const config = isRecord(state.config) ? state.config : undefined;
  const classes: Classes = {};
  countMoments(classes, state.events);
  countCalendar(classes, state.calendar);
  for (const name of ['people', 'family', 'newsletters']) countList(classes, name, state[name], NOT_SUPPLIED);
  countLetters(classes, state.lettersCards);
  countFolders(classes, config);
  countList(classes, 'inbox', options.inbox, NOT_SUPPLIED, options.inboxWindowed);
  for (const name of ['emailTriage', 'healthShare']) {
    // A family makes these maps when it first needs them: one without mail has none, and lacks nothing.
    countMap(classes, `config:${name}`, config && (config[name] ?? {}), 'no config in the document');
  }
  const memory = isRecord(state.memory) ? state.memory : {};
  countMap(classes, 'memory:senderRules', memory.senderRules, 'no memory in the document');
  countLists(classes, options.lists);
  return {
    v: CENSUS_V,
    at: options.at || 0,
    app: options.app || '',
    host: options.host || 'unknown',
    view: options.view === 'authority' || options.view === 'projection' ? options.view : 'unknown',
    account: options.account || '',
    device: options.device || '',
    notes: options.notes || '',
    mediaWhereIsCache: Boolean(options.mediaWhereIsCache),
    dryRun: options.dryRun || '',
    classes,
    media: mediaOf(listIn(state, 'events'), options.mediaWhere),
  };
}

function countMoments(classes: Classes, events: unknown): void {
  if (!Array.isArray(events)) {
    classes['moment:*'] = absent('no events array in the document');
    return;
  }
  const byType = new Map<string, unknown[]>();
  for (const moment of events) {
    const type = (isRecord(moment) && asId(moment.type)) || 'moment';
    const others = byType.get(type);
    if (others) others.push(moment);
    else byType.set(type, [moment]);
  }
  if (events.length === 0) byType.set('(none)', []);
  for (const type of [...byType.keys()].toSorted()) {
    classes[`moment:${type}`] = classOf(byType.get(type)!.map(byOwnId));
  }
}

function countCalendar(classes: Classes, calendar: unknown): void {
  if (!isRecord(calendar) || !Array.isArray(calendar.events)) {
    classes['calendar:events'] = absent('no calendar in the document');
    return;
  }
  classes['calendar:events'] = classOf(calendar.events.map(byOwnId));
  classes['calendar:deleted'] = classOf(tombstoneRows(calendar.deleted));
}

function countLetters(classes: Classes, letters: unknown): void {
  if (!isRecord(letters)) {
    classes['letters:items'] = absent(NOT_SUPPLIED);
    return;
  }
  classes['letters:items'] = classOf(mapRows(letters.items));
  classes['letters:folders'] = classOf(mapRows(letters.folders));
}

function countFolders(classes: Classes, config: Fields | undefined): void {
  if (!config || !Array.isArray(config.folders)) {
    classes.folders = absent('no config.folders in the document');
    classes['tomb:folders'] = absent(NOT_SUPPLIED);
    classes['tomb:people'] = absent(NOT_SUPPLIED);
    return;
  }
  const visibility = isRecord(config.folderVisibility) ? config.folderVisibility : {};
  classes.folders = classOf(config.folders.map((folder) => folderRow(folder, visibility)));
  classes['tomb:folders'] = classOf(tombstoneRows(config.deletedFolders));
  classes['tomb:people'] = classOf(tombstoneRows(config.deletedPeople));
}

/** Who sees a folder is kept beside it, and belongs to what is compared: it is a border of privacy. */
function folderRow(folder: unknown, visibility: Fields): Row {
  const key = isRecord(folder) ? folder.id : folder;
  const found = own(visibility, asId(key));
  const record = isRecord(found) ? found : {};
  return [
    key,
    {
      ...(isRecord(folder) ? folder : { name: folder }),
      _visibility: record.visibility || 'family',
      _parentIds: listIn(record, 'parentIds'),
    },
  ];
}

/** The list document is walked rather than listed, since computer and phones shape it differently. */
function countLists(classes: Classes, lists: unknown): void {
  if (!isRecord(lists)) {
    classes['list:*'] = absent('no list document supplied');
    return;
  }
  // What a computer remembers for itself (`_written`) holds the family's words, and is no list.
  const domains = Object.keys(lists).filter((name) => !name.startsWith('_'));
  for (const domain of domains.toSorted()) {
    const store = lists[domain];
    if (Array.isArray(store)) classes[`list:${domain}`] = classOf(store.map(byOwnId));
    if (!isRecord(store)) continue;
    for (const bucket of Object.keys(store).toSorted()) {
      const records = store[bucket];
      const rows = Array.isArray(records) ? records.map(byOwnId) : isRecord(records) && mapRows(records);
      if (rows) classes[`list:${domain}:${bucket}`] = classOf(rows);
    }
  }
}

function countList(classes: Classes, name: string, list: unknown, why: string, windowed?: string): void {
  classes[name] = Array.isArray(list) ? classOf(list.map(byOwnId), windowed) : absent(why);
}

function countMap(classes: Classes, name: string, map: unknown, why: string): void {
  classes[name] = isRecord(map) ? classOf(mapRows(map)) : absent(why);
}

function absent(why: string): CensusClass {
  return { n: 0, items: {}, fields: [], absent: true, why };
}

function byOwnId(record: unknown): Row {
  return [isRecord(record) ? record.id : undefined, record];
}

function mapRows(map: unknown): Row[] {
  return isRecord(map) ? Object.entries(map) : [];
}

/** A tombstone is listed under the id that it buries, whether the store is a list or a map. */
function tombstoneRows(store: unknown): Row[] {
  if (typeof store !== 'object' || store === null) return [];
  return Object.entries(store).map(([place, value]: [string, unknown]) => {
    if (!isRecord(value)) return [place, { at: value === true ? 1 : value }];
    return [value.id || place, { at: value.at || value.deletedAt || 0 }];
  });
}

function classOf(rows: Row[], windowed?: string): CensusClass {
  const fields = new Set<string>();
  const items: CensusClass['items'] = {};
  const dupes: string[] = [];
  let unkeyed = 0;
  for (const [key, value] of rows) {
    const row: Fields = isRecord(value) ? value : { v: value };
    fields.add(KEY);
    for (const field of Object.keys(row)) fields.add(field);
    const id = asId(key);
    if (!id) {
      unkeyed++;
      continue;
    }
    if (Object.hasOwn(items, id)) dupes.push(id);
    put(items, id, fingerprintRow(row));
  }
  const counted: CensusClass = { n: rows.length, items, fields: [...fields].toSorted() };
  const notCompared = counted.fields.filter((field) => HOST_SHAPE.has(field));
  if (windowed) counted.windowed = windowed;
  if (notCompared.length > 0) counted.notCompared = notCompared;
  if (dupes.length > 0) counted.dupes = dupes.toSorted();
  if (unkeyed > 0) counted.unkeyed = unkeyed;
  return counted;
}

function mediaOf(events: unknown[], mediaWhere: CensusOptions['mediaWhere']): Census['media'] {
  const media: Census['media'] = {};
  for (const moment of events) {
    const id = isRecord(moment) ? asId(moment.id) : '';
    if (!id || !isRecord(moment) || !(moment.photo || moment.video || moment.poster)) continue;
    const row: MediaRow = {
      t: moment.video ? 'video' : 'photo',
      ts: moment.ts || 0,
      scope: moment.scope || 'shared',
      ed: moment.photoEdited ? 1 : 0,
      needs: [id],
    };
    if (!moment.video) row.needs.push(`${id}-px`);
    if (!moment.video || moment.poster) row.needs.push(`t-${id}`);
    if (moment.photoEdited) row.needs.push(`${id}-ed`);
    const where = mediaWhere && whereIs(moment, mediaWhere);
    if (where) row.where = where;
    put(media, id, row);
  }
  return media;
}

/** Nothing: this host didn't look. */
function whereIs(moment: Fields, mediaWhere: NonNullable<CensusOptions['mediaWhere']>) {
  try {
    return mediaWhere(moment as never);
  } catch (error) {
    return { error: error instanceof Error ? error.message : String(error) };
  }
}
