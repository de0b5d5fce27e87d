// Gives the memories of a run their times, and counts those that its export names but doesn't hold.

import type { MatchStats } from '../../../shared/bridge/snap-run';
import { type Match, matchMemories, type MemoryRow } from './match';
import type { MissingRows, SnapItem, SnapPart } from '../tools/records';

/** How many dates of missing memories are kept. */
const DATES_MAX = 400;

/** `keeps`: whether an item must stay as it is, since the family has been told of it. */
export function _srMatch(
  items: readonly SnapItem[],
  parts: readonly SnapPart[],
  rows: readonly MemoryRow[] | null,
  keeps: (item: SnapItem) => boolean = () => false,
): { stats: MatchStats; missing: MissingRows | null } {
  // An unpacked file's stamps mean something else than those in a ZIP.
  const inFolder = (item: SnapItem) => parts[item.pt]?.kind === 'dir';
  const zip = matchGroup(
    items.filter((item) => !inFolder(item)),
    rows,
    keeps,
  );
  const dir = matchGroup(items.filter(inFolder), rows, keeps);
  const groups = [zip, dir].filter((group) => group !== null);
  const sum = (name: 'files' | 'exact' | 'ambiguous' | 'unmatched' | 'fileTime' | 'dayOnly') =>
    groups.reduce((total, { stats }) => total + stats[name], 0);
  return {
    stats: {
      rows: rows?.length ?? 0,
      files: sum('files'),
      exact: sum('exact'),
      ambiguous: sum('ambiguous'),
      unmatched: sum('unmatched'),
      fileTime: sum('fileTime'),
      dayOnly: sum('dayOnly'),
      interp: { zip: zip?.interp ?? null, dir: dir?.interp ?? null },
    },
    missing: rows && missingRows(rows, groups),
  };
}

function matchGroup(
  items: readonly SnapItem[],
  rows: readonly MemoryRow[] | null,
  keeps: (item: SnapItem) => boolean,
): Match | null {
  if (items.length === 0) return null;
  const match = matchMemories(
    rows,
    items.map(({ key, snapId, fileDate, type, stamps = {} }) => ({
      key,
      mem: snapId,
      fileDate,
      type,
      stamps,
    })),
  );
  for (const item of items) {
    if (keeps(item)) continue;
    const { ts, src, ambiguous } = match.byKey.get(item.key)!;
    Object.assign(item, { ts, tsSrc: src });
    if (ambiguous) item.ambiguous = true;
    else delete item.ambiguous;
  }
  return match;
}

function missingRows(rows: readonly MemoryRow[], groups: readonly Match[]): MissingRows {
  const [first, ...others] = groups.map(({ missing }) => new Set(missing));
  const exact = [...(first ?? rows.keys())].filter((row) => others.every((missing) => missing.has(row)));
  const inAmbiguous = groups.flatMap(({ missingAmbiguous }) => missingAmbiguous);
  const all = [...exact, ...inAmbiguous].toSorted((a, b) => a - b).map((row) => rows[row]!);
  const types: MissingRows['types'] = {};
  for (const { type } of all) types[type ?? 'unknown'] = (types[type ?? 'unknown'] ?? 0) + 1;
  return {
    count: all.length,
    exact: exact.length,
    inAmbiguous: inAmbiguous.length,
    dates: all.slice(0, DATES_MAX).map(({ t }) => (t === null ? null : new Date(t).toISOString())),
    types,
  };
}
