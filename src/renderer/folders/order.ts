// A folder's moments, newest first, and the years and months that a big folder opens on. An import can file tens of
// thousands at once, so what was sorted stays sorted between two draws and only what came since finds its place.

import type { Moment } from '../../shared/document';
import { state } from '../core/state';

/** The smallest folder that opens on its years and months. */
export const FOLDER_YM_MIN = 150;

/** `u`: the moments without a date. Null: no level is open yet. */
export type Year = number | 'u' | null;

export interface Drill {
  y: Year;
  /** 0 to 11. */
  m: number | null;
}

export interface Tile extends Drill {
  n: number;
}

export interface Level extends Drill {
  /** `flat` and `items` list moments; the others show tiles. */
  mode: 'flat' | 'years' | 'months' | 'items';
  items: readonly Moment[];
  tiles: readonly Tile[];
  /** All moments are of one year, which then isn't worth a level. */
  oneYear: boolean;
}

/** What an open folder shows at the level that the reader has reached; `items` come newest first. */
export function _folderYM(items: readonly Moment[], drill: Drill): Level {
  const flat: Level = { mode: 'flat', items, tiles: [], y: null, m: null, oneYear: false };
  if (items.length < FOLDER_YM_MIN) return flat;
  const months = spansOf(items);
  const undated = items.slice(months.at(-1)?.to ?? 0);
  if (months.length + (undated.length ? 1 : 0) < 2) return flat;

  const years = [...new Set(months.map(({ y }) => y))];
  const oneYear = years.length === 1 && !undated.length;
  if (drill.y === 'u' && undated.length)
    return { mode: 'items', items: undated, tiles: [], y: 'u', m: null, oneYear };
  const y = years.find((year) => year === drill.y) ?? (oneYear ? years[0] : undefined);
  if (y === undefined) {
    const tiles: Tile[] = years.map((year) => ({ y: year, m: null, n: sizeOf(months, year) }));
    if (undated.length) tiles.push({ y: 'u', m: null, n: undated.length });
    return { mode: 'years', items: [], tiles, y: null, m: null, oneYear };
  }

  const ofYear = months.filter((span) => span.y === y);
  const chosen = drill.y === y ? ofYear.find(({ m }) => m === drill.m) : undefined;
  const open = chosen ?? (ofYear.length === 1 ? ofYear[0] : undefined);
  if (open)
    return { mode: 'items', items: items.slice(open.from, open.to), tiles: [], y, m: open.m, oneYear };
  const tiles = ofYear.map(({ m, from, to }) => ({ y, m, n: to - from }));
  return { mode: 'months', items: [], tiles, y, m: null, oneYear };
}

/** One month's stretch of a sorted list. */
interface Span {
  y: number;
  m: number;
  from: number;
  to: number;
}

/** Finds where each month ends by halving, so that a long list costs no more looks than it has months. */
function spansOf(items: readonly Moment[]): Span[] {
  const spans: Span[] = [];
  for (let from = 0; from < items.length;) {
    const time = takenAt(items[from]!);
    if (time === UNDATED) break;
    const date = new Date(time);
    const [y, m] = [date.getFullYear(), date.getMonth()];
    const to = placeFor(new Date(y, m, 1).getTime(), items, from + 1);
    spans.push({ y, m, from, to });
    from = to;
  }
  return spans;
}

function sizeOf(months: readonly Span[], year: number): number {
  return months.reduce((sum, { y, from, to }) => sum + (y === year ? to - from : 0), 0);
}

/** The moments filed in a folder, newest first; those without a date come last. */
export function folderNewestFirst(folderId: string, moments: readonly Moment[] = state.events): Moment[] {
  const held = sorted.get(folderId);
  const newcomers = held && newcomersTo(held, folderId, moments);
  if (!newcomers || newcomers.length > FEW) return sortAll(folderId, moments);
  for (const moment of newcomers) {
    held.moments.push(moment);
    held.times.push(moment.ts);
    held.newestFirst.splice(placeFor(takenAt(moment), held.newestFirst), 0, moment);
  }
  return held.newestFirst;
}

interface Sorted {
  /** In stored order, with the times that they were sorted by. */
  moments: Moment[];
  times: (string | undefined)[];
  newestFirst: Moment[];
}

const sorted = new Map<string, Sorted>();
/** More newcomers than this are sorted together with the rest. */
const FEW = 50;

/** What was filed since, if nothing else has changed. */
function newcomersTo(held: Sorted, folderId: string, moments: readonly Moment[]): Moment[] | null {
  const newcomers: Moment[] = [];
  let at = 0;
  for (const moment of moments) {
    if (moment.folderId !== folderId) continue;
    if (at === held.moments.length) newcomers.push(moment);
    else if (held.moments[at] !== moment || held.times[at++] !== moment.ts) return null;
  }
  return at === held.moments.length ? newcomers : null;
}

function sortAll(folderId: string, moments: readonly Moment[]): Moment[] {
  const filed = moments.filter((moment) => moment.folderId === folderId);
  const times = new Map(filed.map((moment) => [moment, takenAt(moment)]));
  const newestFirst = filed.toSorted((a, b) => times.get(b)! - times.get(a)!);
  sorted.set(folderId, { moments: filed, times: filed.map(({ ts }) => ts), newestFirst });
  return newestFirst;
}

/** The place behind everything that is at least as new as `time`. */
function placeFor(time: number, items: readonly Moment[], from = 0): number {
  let to = items.length;
  while (from < to) {
    const middle = (from + to) >> 1;
    if (takenAt(items[middle]!) >= time) from = middle + 1;
    else to = middle;
  }
  return from;
}

/** Before any time that there is: what has no date comes last. */
export const UNDATED = -8.64e15;

/** When a moment was captured, `UNDATED` when nobody knows. A wedding of 1962 counts below 0; 0 itself is no time. */
export function takenAt({ ts }: Moment): number {
  return (ts && Date.parse(ts)) || UNDATED;
}
