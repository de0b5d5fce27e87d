// Which fields of the family's records name a file on this computer, and the one walk over them, for whoever backs files
// up, brings them back, sends them or clears them away. A `FileField` that has no place in these tables is an error of types.

import type { Fields } from '../ops-reducer/foreign';
import { isCarried } from './carried';
import type { StoredDocument } from './document';
import type { Moment } from './moment';
import type { SyncOp } from './ops';

type Found = (path: string) => string | null | void;

/** A file, or a page that a record holds as its markup until it has one. */
type Kinds = 'file' | 'page';

/** Where a value names files: itself, in each member of a list or map, or in these fields. */
export type Places = Kinds | readonly [Places] | { readonly [field: string]: Places };

/** The only table that fits a type. */
export type FilesOf<T> = All<PlacesIn<T>>;

const moment: FilesOf<Moment> = {
  photo: 'file',
  video: 'file',
  poster: 'file',
  origPhoto: 'file',
  attachment: { path: 'file' },
};
const left = { photo: 'file', origPhoto: 'file', attachment: { path: 'file' } } as const;
const withPhoto = { photo: 'file' } as const;
const issue = { items: [{ files: ['file'] }], html: 'page' } as const;
const email = { attachments: [{ path: 'file' }] } as const;

/** What travels: a moment as itself, any other change within its op. */
const op: FilesOf<SyncOp> = {
  ...moment,
  ...email,
  item: withPhoto,
  child: withPhoto,
  person: withPhoto,
  newsletter: issue,
};

/** By storage key. */
const stored: FilesOf<StoredDocument> = {
  config: {
    recentlyDeleted: [{ ev: moment }],
    _filesLeft: [left],
    _othersHave: [withPhoto],
    _earlyChanges: [op],
  },
  family: [withPhoto],
  events: [moment],
  people: [withPhoto],
  inbox: [email],
  newsletters: [issue],
  lists: { notes: { items: [withPhoto] }, recipes: { items: [withPhoto] } },
  listOps: [op],
  lettersCards: { items: [withPhoto], letters: [{ items: [withPhoto] }] },
};

export const FILES = { moment, op, stored } as const;

/**
 * Calls `found` with the path of every file that a value names. What it answers takes the path's place, null takes the
 * field away, and without an answer it stays as it is. The value may come from disk or from elsewhere, and have any shape.
 */
export function eachFile(places: Places, value: unknown, found: Found): void {
  visit(places, { value }, 'value', found, { file: pathIn, page: pageIn });
}

/** Their paths alone. */
export function filesIn(places: Places, value: unknown): string[] {
  const paths: string[] = [];
  eachFile(places, value, (path) => void paths.push(path));
  return paths;
}

/** A picture that a record holds itself, as a data URL, or the markup of a page, where it could name a file. */
export interface Held {
  holder: Fields;
  field: string;
  picture: string;
}

export function heldIn(places: Places, value: unknown): Held[] {
  const held: Held[] = [];
  const found = (picture: string, holder: Fields, field: string): void =>
    void held.push({ holder, field, picture });
  visit(places, { value }, 'value', found, {
    file: (field) => (typeof field === 'string' && /^data:/i.test(field) ? field : ''),
    page: (field) => (typeof field === 'string' && !pageIn(field) ? field : ''),
  });
  return held;
}

/** The path of a page that lies apart; blank for its markup. */
function pageIn(field: unknown): string {
  return isCarried(field) ? field : '';
}

/** The path that a field holds; blank for a picture itself, for the flag of one on the relay, and for nothing. */
export function pathIn(field: unknown): string {
  if (typeof field !== 'string' || field === '1' || /^(data|blob|https?):/i.test(field)) return '';
  const address = /^file:\/\/(?:localhost(?=\/))?(.*)$/is.exec(field)?.[1];
  if (!address) return address ?? field;
  const path = decoded(address).replace(/^\/(?=[a-z]:)/i, '');
  return /^([/\\]|[a-z]:)/i.test(path) ? path : `//${path}`;
}

function visit(
  places: Places,
  holder: Fields,
  field: string,
  found: (path: string, holder: Fields, field: string) => string | null | void,
  read: { [Kind in Kinds]: (field: unknown) => string },
): void {
  const value = holder[field];
  if (places === 'file' || places === 'page') {
    const path = read[places](value);
    const instead = path ? found(path, holder, field) : undefined;
    if (instead === null) delete holder[field];
    else if (instead !== undefined && instead !== path) holder[field] = instead;
  } else if (typeof value === 'object' && value !== null) {
    const inner = value as Fields;
    if (isEach(places)) for (const key of Object.keys(inner)) visit(places[0], inner, key, found, read);
    else
      for (const [key, within] of Object.entries(places))
        if (Object.hasOwn(inner, key)) visit(within, inner, key, found, read);
  }
}

function isEach(places: Exclude<Places, Kinds>): places is readonly [Places] {
  return Array.isArray(places);
}

function decoded(address: string): string {
  try {
    return decodeURIComponent(address);
  } catch {
    return address;
  }
}

type PlacesIn<T> = T extends string
  ? 'isFile' extends keyof T
    ? 'file'
    : 'isPage' extends keyof T
      ? 'page'
      : never
  : T extends readonly (infer Member)[]
    ? Each<PlacesIn<Member>>
    : T extends object
      ? string extends keyof T
        ? Each<PlacesIn<T[keyof T]>>
        : Within<{ [F in keyof T as [PlacesIn<T[F]>] extends [never] ? never : F]-?: All<PlacesIn<T[F]>> }>
      : never;

type Each<P> = [P] extends [never] ? never : readonly [All<P>];
type Within<P> = keyof P extends never ? never : P;
/** Of a union of records the places of all its members. */
type All<P> = (P extends unknown ? (places: P) => void : never) extends (places: infer Every) => void
  ? Every
  : never;
