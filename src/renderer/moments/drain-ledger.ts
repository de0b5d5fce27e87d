// Every file that came home from a phone, under the key by which the relay holds it. It stays on this computer, and
// remembers a file whose record hasn't arrived yet.

import { isCarried } from '../../shared/document/carried';
import { mediaKey } from '../../shared/media-objects';
import { _photoSrc } from '../core/outbox';
import { state } from '../core/state';

export interface DrainLedger {
  [key: string]: string;
}

const STORED = 'kh-drained-media';
const ROWS = 5000;

let read: { text: string | null; ledger: DrainLedger } = { text: null, ledger: {} };

/** A copy, to change and to hand to `_saveDrainLedger`. */
export function _drainLedger(): DrainLedger {
  return mapOf(stored());
}

/** Keeps the rows that came last. What the storage refuses is fetched again, and found to be here. */
export function _saveDrainLedger(ledger: DrainLedger): void {
  const rows = Object.entries(ledger).slice(-ROWS);
  try {
    localStorage.setItem(STORED, JSON.stringify(Object.fromEntries(rows)));
  } catch {
    // It is full.
  }
}

/**
 * The file of a moment or an item that came home, its original before its preview; blank when none did, or when a parent
 * has since put another picture into the letter or taken it out.
 */
export function _drainedItemPath(id: string): string {
  const ledger = stored();
  const files = [id, mediaKey.proxy(id)].map((key) => ledger[key]).filter((file) => !!file);
  const { items } = state.lettersCards;
  const letter = Object.hasOwn(items, id) ? items[id] : undefined;
  const isOther = typeof letter?.photo === 'string' && !letter._photoRef && !files.includes(letter.photo);
  return isOther ? '' : (files[0] ?? '');
}

/** What the relay's key says of an object: whose it is, and whether it is an edited or a smaller picture. */
export function _drainedKey(key: string): { base: string; edited: boolean; proxy: boolean } {
  const proxy = key.endsWith('-px');
  const whole = proxy ? key.slice(0, -3) : key;
  const edited = whole.endsWith('-ed');
  return { base: edited ? whole.slice(0, -3) : whole, edited, proxy };
}

/** Under which key of this record the relay held a file; blank for a file that came here in another way. */
export function keyOfFile(file: string, id: string, ledger: DrainLedger): string {
  const name = file.slice(Math.max(file.lastIndexOf('/'), file.lastIndexOf('\\')) + 1);
  if (!name.startsWith('phone-')) return '';
  // The archive cuts long names, and a preview can then be called like its original: the ledger knows better.
  const known = keysOf(id).find((key) => ledger[key] === file);
  if (known) return known;
  const rest = name.startsWith(id, 6) && /^((?:-ed)?(?:-px)?)(?:-\d+)?\.\w+$/.exec(name.slice(6 + id.length));
  return rest ? id + rest[1] : '';
}

/** All keys that the relay can hold files of a record under. */
export function keysOf(id: string): string[] {
  const edited = mediaKey.edited(id);
  return [id, mediaKey.proxy(id), edited, mediaKey.proxy(edited)];
}

/** A file on this disk, not a picture that stands in the record itself. */
export function fileIn(field: Parameters<typeof _photoSrc>[0]): string {
  const picture = _photoSrc(field);
  return picture.startsWith('data:') || isCarried(picture) ? '' : picture;
}

function stored(): DrainLedger {
  try {
    const text = localStorage.getItem(STORED);
    // Many letters ask one after the other.
    if (text !== read.text) read = { text, ledger: mapOf(JSON.parse(text ?? '{}') as DrainLedger) };
    return read.ledger;
  } catch {
    return {};
  }
}

/** Ids of other devices are its keys, and some words mean something on an ordinary object. */
function mapOf(rows: DrainLedger | null): DrainLedger {
  return Object.assign(Object.create(null) as DrainLedger, rows);
}
