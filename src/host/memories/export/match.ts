// Which time each memory gets. The files of an export carry a day in their names and stamps that may be hours off; its list
// has the exact second of every memory but names no file. A row's time is given to a file only when no other reading of the
// export could tie that row to another file.

import type { MediaType } from '../../imports/export-rows';
import { indexRows, type RowIndex, type Span, utcDay } from './row-index';

export { MATCH_WINDOW_MS, utcDay } from './row-index';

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

/** A reading of the stamps is believed when it puts this share of the files on a row. */
export const MATCH_TRUST = 0.9;

/** Without rows every memory keeps the time of its file. */
export function matchMemories(rows: readonly MemoryRow[] | null, files: readonly MatchFile[]): Match {
  const index = indexRows(rows ?? []);
  const { interp, hitsBy } = chooseInterpretation(index, files);

  const spans = files.map((file) => (interp ? index.near(file, file.stamps[interp]) : null));
  /** The memories that could have each time and no other, numbered in their order. */
  const claimants = new Map<number, Map<string, number>>();
  for (const [i, file] of files.entries()) {
    const time = oneTime(spans[i]!);
    if (time === null) continue;
    const claims = claimants.get(time) ?? new Map<string, number>();
    claimants.set(time, claims);
    if (!claims.has(memoryOf(file))) claims.set(memoryOf(file), claims.size);
  }

  const byKey = new Map<string, MatchedTime>();
  const attached = new Set<number>();
  const counts = { exact: 0, ambiguous: 0, unmatched: 0, fileTime: 0, dayOnly: 0 };
  for (const [i, file] of files.entries()) {
    const span = spans[i]!;
    const time = oneTime(span);
    const claims = time === null ? null : claimants.get(time)!;
    // All rows of a span are of the file's own type.
    if (span && claims && claims.size <= span.to - span.from) {
      counts.exact++;
      byKey.set(file.key, { ts: time, src: 'json' });
      attached.add(span.byTime[span.from + claims.get(memoryOf(file))!]!.row);
      continue;
    }
    counts[span ? 'ambiguous' : 'unmatched']++;
    const own = ownTime(file, interp);
    counts[own.src === 'file' ? 'fileTime' : 'dayOnly']++;
    byKey.set(file.key, span ? { ...own, ambiguous: true } : own);
  }

  const { free, surplus: missingAmbiguous } = index.unclaimed(spans);
  const missing = interp ? free : index.beyond(oneOfEach(files));
  return {
    interp,
    byKey,
    stats: {
      ...counts,
      files: files.length,
      rows: index.count,
      interp,
      hitsBy,
      missing: missing.length,
      missingBasis: interp ? 'exact' : 'day-count',
      missingInAmbiguous: missingAmbiguous.length,
    },
    missing,
    missingAmbiguous,
    attached: [...attached].toSorted((a, b) => a - b),
  };
}

/** By measurement: a ZIP doesn't say whose clock its times were read from, nor does a folder where it was unpacked. */
function chooseInterpretation(index: RowIndex, files: readonly MatchFile[]) {
  const names = new Set(files.flatMap((file) => Object.keys(file.stamps) as Interpretation[]));
  const hitsBy: Match['stats']['hitsBy'] = {};
  let interp: Interpretation | null = null;
  for (const name of [...names].toSorted()) {
    const hits = files.filter((file) => index.near(file, file.stamps[name])).length;
    hitsBy[name] = hits;
    if (hits / files.length >= MATCH_TRUST && hits > (interp ? hitsBy[interp]! : 0)) interp = name;
  }
  return { interp, hitsBy };
}

/** The time that all rows of a span have; none when they differ. */
function oneTime(span: Span | null): number | null {
  if (!span) return null;
  const first = span.byTime[span.from]!.t;
  return span.byTime[span.to - 1]!.t === first ? first : null;
}

function ownTime({ fileDate, stamps }: MatchFile, interp: Interpretation | null): MatchedTime {
  const stamp = interp ? stamps[interp] : undefined;
  if (fileDate && Number.isFinite(stamp) && utcDay(stamp!) === fileDate) return { ts: stamp!, src: 'file' };
  const noon = Date.parse(`${fileDate}T12:00:00Z`);
  return { ts: Number.isNaN(noon) ? null : noon, src: 'day' };
}

/** The first file of each memory. */
function oneOfEach(files: readonly MatchFile[]): MatchFile[] {
  const first = new Map<string, MatchFile>();
  for (const file of files) if (!first.has(memoryOf(file))) first.set(memoryOf(file), file);
  return [...first.values()];
}

function memoryOf(file: MatchFile): string {
  return file.mem || file.key;
}
