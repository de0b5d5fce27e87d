// The rows of an export's list by day, type and time: which of them a file may be, and which no file is.

import type { MatchFile, MemoryRow } from './match';

/** A row may lie so far behind a file's stamp, which is cut to two seconds. */
export const MATCH_WINDOW_MS = 2000;

interface TimedRow {
  /** Its place in the list. */
  row: number;
  t: number;
}

/** Rows of one day and type that follow each other in time: from `from` up to, not including, `to`. */
export interface Span {
  byTime: readonly TimedRow[];
  from: number;
  to: number;
}

export type RowIndex = ReturnType<typeof indexRows>;

export function indexRows(rows: readonly MemoryRow[]) {
  const days = new Map<string, TimedRow[]>();
  let count = 0;
  for (const [row, { t, type }] of rows.entries()) {
    if (t === null || !Number.isFinite(t) || !type) continue;
    const key = keyOf(utcDay(t), type);
    const day = days.get(key) ?? [];
    days.set(key, day);
    day.push({ row, t });
    count++;
  }
  const byTime = new Map([...days].map(([key, day]) => [key, day.toSorted((a, b) => a.t - b.t)]));

  return {
    count,

    /** The rows that may be a file with this stamp; null when there are none. */
    near({ fileDate, type }: MatchFile, stamp: number | undefined): Span | null {
      const day = byTime.get(keyOf(fileDate, type));
      if (!day || stamp === undefined || !Number.isFinite(stamp)) return null;
      const [from, to] = [firstFrom(day, stamp), firstFrom(day, stamp + MATCH_WINDOW_MS)];
      return from < to ? { byTime: day, from, to } : null;
    },

    /**
     * `free`: the rows of no file's span. `surplus`: where several files share rows and are fewer than these, the first of
     * the rows, once for each file that is missing.
     */
    unclaimed(spans: readonly (Span | null)[]): { free: number[]; surplus: number[] } {
      const ofDay = new Map<Span['byTime'], Span[]>([...byTime.values()].map((day) => [day, []]));
      for (const span of spans) if (span) ofDay.get(span.byTime)!.push(span);
      const free: number[] = [];
      const surplus: number[] = [];
      for (const [day, claimed] of ofDay) {
        let at = 0;
        for (const { from, to, files } of joined(claimed)) {
          for (; at < from; at++) free.push(day[at]!.row);
          const first = day.slice(from, to).reduce((least, { row }) => Math.min(least, row), Infinity);
          for (let missing = to - from - files; missing > 0; missing--) surplus.push(first);
          at = to;
        }
        for (; at < day.length; at++) free.push(day[at]!.row);
      }
      return { free: free.toSorted(ascending), surplus: surplus.toSorted(ascending) };
    },

    /** The rows of each day that are more than its memories: the last of them, since any could be. */
    beyond(memories: readonly MatchFile[]): number[] {
      const held = new Map<string, number>();
      for (const { fileDate, type } of memories) {
        const key = keyOf(fileDate, type);
        held.set(key, (held.get(key) ?? 0) + 1);
      }
      const more = [...days].flatMap(([key, day]) => day.slice(held.get(key) ?? 0));
      return more.map(({ row }) => row).toSorted(ascending);
    },
  };
}

/** Spans that share rows, as one, with the number of their files. */
function joined(spans: readonly Span[]): { from: number; to: number; files: number }[] {
  const groups: { from: number; to: number; files: number }[] = [];
  for (const { from, to } of spans.toSorted((a, b) => a.from - b.from)) {
    const last = groups.at(-1);
    if (!last || from >= last.to) groups.push({ from, to, files: 1 });
    else Object.assign(last, { to: Math.max(last.to, to), files: last.files + 1 });
  }
  return groups;
}

/** The day of a time in UTC, as `YYYY-MM-DD`; empty for a time that no calendar reaches. */
export function utcDay(ms: number): string {
  const date = new Date(ms);
  return Number.isNaN(date.getTime()) ? '' : date.toISOString().slice(0, 10);
}

function keyOf(day: string | null, type: string): string {
  return `${day} ${type}`;
}

/** Where the first row stands that isn't before a time. */
function firstFrom(day: readonly TimedRow[], time: number): number {
  let [low, high] = [0, day.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (day[middle]!.t < time) low = middle + 1;
    else high = middle;
  }
  return low;
}

function ascending(a: number, b: number): number {
  return a - b;
}
