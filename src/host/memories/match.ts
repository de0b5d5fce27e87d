// Which time each memory gets. The files of an export carry a day in their names and stamps that may be hours off; its list
// has the exact second of every memory but names no file. A row's time is given to a file only when no other reading of the
// export could tie that row to another file.

import type { MediaType } from '../imports/export-rows';

/** A row of the export's list. One without a time or a type takes part in nothing. */
export interface MemoryRow {
  t: number | null;
  type: MediaType | null;
}

/**
 * How a file's stamp may be read. Of an entry in a ZIP: `dos`, its wall clock taken as UTC, and `ut`, its instant. Of an
 * unpacked file: `wall` and `abs` in the same way.
 */
export type Interpretation = 'dos' | 'ut' | 'wall' | 'abs';
export type Stamps = Partial<Record<Interpretation, number>>;

export interface MatchFile {
  key: string;
  /** The memory that it shows: two copies of one claim one row. */
  mem?: string | null;
  fileDate: string | null;
  type: MediaType;
  stamps: Stamps;
}

/** `json`: a row's time. `file`: its own stamp. `day`: noon of the day in its name. */
export interface MatchedTime {
  ts: number | null;
  src: 'json' | 'file' | 'day';
  /** Rows could have been its own, but not surely. */
  ambiguous?: true;
}

export interface Match {
  interp: Interpretation | null;
  byKey: Map<string, MatchedTime>;
  stats: {
    exact: number;
    ambiguous: number;
    unmatched: number;
    fileTime: number;
    dayOnly: number;
    files: number;
    rows: number;
    interp: Interpretation | null;
    /** How many files each reading of the stamps puts on a row. */
    hitsBy: Partial<Record<Interpretation, number>>;
    missing: number;
    missingBasis: 'exact' | 'day-count';
    missingInAmbiguous: number;
  };
  /** Rows that no file can be, by their index. */
  missing: number[];
  /** Where fewer files than rows share a second: its first row, once for each file that is missing. */
  missingAmbiguous: number[];
  /** Rows whose time a file took. */
  attached: number[];
}

/** A row may lie so far behind a file's stamp, which is cut to two seconds. */
export const MATCH_WINDOW_MS = 2000;
/** A reading of the stamps is believed when it puts this share of the files on a row. */
export const MATCH_TRUST = 0.9;

/** Without rows every memory keeps the time of its file. */
export function matchMemories(rows: readonly MemoryRow[] | null, files: readonly MatchFile[]): Match {
  const list = rowIndex(rows ?? []);
  const { interp, hitsBy } = chooseInterpretation(list, files);

  const candidates = files.map((file) => (interp ? list.near(file, file.stamps[interp]) : []));
  const claimants = new Map<number, Set<string>>();
  const claims = files.map((file, i) => {
    const time = oneTime(candidates[i]!, list);
    if (time !== null) groupOf(claimants, time, () => new Set<string>()).add(memoryOf(file));
    return time;
  });

  const byKey = new Map<string, MatchedTime>();
  const attached = new Map<number, string>();
  const counts = { exact: 0, ambiguous: 0, unmatched: 0, fileTime: 0, dayOnly: 0 };
  for (const [i, file] of files.entries()) {
    const [near, time] = [candidates[i]!, claims[i]!];
    // All candidates are rows of the file's own type.
    if (time !== null && claimants.get(time)!.size <= near.length) {
      counts.exact++;
      byKey.set(file.key, { ts: time, src: 'json' });
      const row = near.find((each) => (attached.get(each) ?? memoryOf(file)) === memoryOf(file));
      if (row !== undefined) attached.set(row, memoryOf(file));
      continue;
    }
    counts[near.length > 0 ? 'ambiguous' : 'unmatched']++;
    const own = ownTime(file, interp);
    counts[own.src === 'file' ? 'fileTime' : 'dayOnly']++;
    byKey.set(file.key, near.length > 0 ? { ...own, ambiguous: true } : own);
  }

  const missing = interp ? list.without(new Set(candidates.flat())) : list.beyond(files);
  const missingAmbiguous = surplusRows(candidates);
  return {
    interp,
    byKey,
    stats: {
      ...counts,
      files: files.length,
      rows: list.count,
      interp,
      hitsBy,
      missing: missing.length,
      missingBasis: interp ? 'exact' : 'day-count',
      missingInAmbiguous: missingAmbiguous.length,
    },
    missing,
    missingAmbiguous,
    attached: [...attached.keys()].toSorted(ascending),
  };
}

/** The day of a time in UTC, as `YYYY-MM-DD`; empty for a time that no calendar reaches. */
export function utcDay(ms: number): string {
  const date = new Date(ms);
  return Number.isNaN(date.getTime()) ? '' : date.toISOString().slice(0, 10);
}

/** The valid rows by day and type: a file can only be a row of its own. */
function rowIndex(rows: readonly MemoryRow[]) {
  interface Bucket {
    /** By their place in the list. */
    rows: number[];
    byTime: number[];
  }
  const buckets = new Map<string, Bucket>();
  const timeOf = (row: number) => rows[row]!.t!;
  const valid: number[] = [];
  for (const [i, row] of rows.entries()) {
    if (!Number.isFinite(row?.t) || (row.type !== 'image' && row.type !== 'video')) continue;
    valid.push(i);
    const key = `${utcDay(row.t!)} ${row.type}`;
    groupOf(buckets, key, (): Bucket => ({ rows: [], byTime: [] })).rows.push(i);
  }
  for (const bucket of buckets.values())
    bucket.byTime = bucket.rows.toSorted((a, b) => timeOf(a) - timeOf(b));

  return {
    count: valid.length,
    timeOf,
    /** The rows that may be a file with this stamp. */
    near({ fileDate, type }: MatchFile, stamp: number | undefined): number[] {
      const bucket = fileDate && Number.isFinite(stamp) && buckets.get(`${fileDate} ${type}`);
      if (!bucket) return [];
      const found: number[] = [];
      for (let at = firstFrom(bucket.byTime, stamp!, timeOf); at < bucket.byTime.length; at++) {
        if (timeOf(bucket.byTime[at]!) - stamp! >= MATCH_WINDOW_MS) break;
        found.push(bucket.byTime[at]!);
      }
      return found.toSorted(ascending);
    },
    without: (used: ReadonlySet<number>) => valid.filter((row) => !used.has(row)),
    /** The rows of each day that are more than its memories. */
    beyond(files: readonly MatchFile[]): number[] {
      const seen = new Set<string>();
      const held = new Map<string, number>();
      for (const file of files) {
        if (seen.has(memoryOf(file))) continue;
        seen.add(memoryOf(file));
        const key = `${file.fileDate} ${file.type}`;
        held.set(key, (held.get(key) ?? 0) + 1);
      }
      return [...buckets]
        .flatMap(([key, bucket]) => bucket.rows.slice(held.get(key) ?? 0))
        .toSorted(ascending);
    },
  };
}

type RowIndex = ReturnType<typeof rowIndex>;

/** By measurement: a ZIP doesn't say whose clock its times were read from, nor does a folder where it was unpacked. */
function chooseInterpretation(list: RowIndex, files: readonly MatchFile[]) {
  const names = [...new Set(files.flatMap((file) => Object.keys(file.stamps)))] as Interpretation[];
  const hitsBy: Match['stats']['hitsBy'] = {};
  let interp: Interpretation | null = null;
  for (const name of names.toSorted()) {
    const hits = files.filter((file) => list.near(file, file.stamps[name]).length > 0).length;
    hitsBy[name] = hits;
    if (hits / files.length >= MATCH_TRUST && hits > (interp ? hitsBy[interp]! : 0)) interp = name;
  }
  return { interp, hitsBy };
}

/** The time that all these rows have; none when they differ. */
function oneTime(rows: readonly number[], { timeOf }: RowIndex): number | null {
  if (rows.length === 0) return null;
  const time = timeOf(rows[0]!);
  return rows.every((row) => timeOf(row) === time) ? time : null;
}

function ownTime({ fileDate, stamps }: MatchFile, interp: Interpretation | null): MatchedTime {
  const stamp = interp ? stamps[interp] : undefined;
  if (fileDate && Number.isFinite(stamp) && utcDay(stamp!) === fileDate) return { ts: stamp!, src: 'file' };
  const noon = Date.parse(`${fileDate}T12:00:00Z`);
  return { ts: Number.isNaN(noon) ? null : noon, src: 'day' };
}

function surplusRows(candidates: readonly number[][]): number[] {
  const groups = new Map<string, { rows: number[]; files: number }>();
  for (const rows of candidates)
    if (rows.length > 1) groupOf(groups, rows.join(), () => ({ rows, files: 0 })).files++;
  return [...groups.values()].flatMap(({ rows, files }) =>
    Array<number>(Math.max(0, rows.length - files)).fill(rows[0]!),
  );
}

function memoryOf(file: MatchFile): string {
  return file.mem || file.key;
}

function groupOf<K, V>(groups: Map<K, V>, key: K, make: () => V): V {
  const found = groups.get(key) ?? make();
  groups.set(key, found);
  return found;
}

function firstFrom(rows: readonly number[], time: number, timeOf: (row: number) => number): number {
  let [low, high] = [0, rows.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (timeOf(rows[middle]!) < time) low = middle + 1;
    else high = middle;
  }
  return low;
}

function ascending(a: number, b: number): number {
  return a - b;
}
