// The hours of one day in the day feed. Events stand one under another at full width, so that none ever hides another;
// an hour grows with the events that begin in it.

import type { Occurrence } from '../occurrences';
import { _toMin } from './times';

/** Layout pixels of an hour in which nothing begins, or one event of one line. */
export const _FEED_PX = 46;
/** The shortest a block is drawn, for a title of one line. */
const _MIN_PX = 40;
const LINE_PX = 16;
/** Estimated, so that nothing has to be drawn before it is measured. */
const CHARACTERS_A_LINE = 48;
const MOST_LINES = 8;
const GAP = 2;

export interface HourRow {
  hour: number;
  top: number;
  height: number;
}

export interface Block {
  occurrence: Occurrence;
  top: number;
  height: number;
  /** Lines that its title may take. */
  lines: number;
}

export interface Timetable {
  rows: HourRow[];
  blocks: Block[];
  height: number;
}

/** The timed events of one day. An hour stays free above the first and below the last, to drag into. */
export function layOutTimetable(timed: readonly Occurrence[]): Timetable {
  const entries = timed
    .map((occurrence) => {
      const start = _toMin(occurrence.time ?? '');
      const end = endsLater(occurrence) ? _toMin(occurrence.timeEnd ?? '') : start + 60;
      const lines = Math.ceil((occurrence.title ?? '').length / CHARACTERS_A_LINE);
      const held = Math.min(MOST_LINES, Math.max(1, lines));
      return { occurrence, start, end, lines: held, least: _MIN_PX + (held - 1) * LINE_PX };
    })
    .toSorted((a, b) => a.start - b.start);
  const h0 = Math.max(0, Math.floor(Math.min(...entries.map(({ start }) => start)) / 60) - 1);
  const h1 = Math.min(24, Math.ceil(Math.max(...entries.map(({ end }) => end)) / 60) + 1);

  const rows = emptyHours(h0, h1);
  const hourOf = (minute: number): number => Math.min(h1 - 1, Math.max(h0, Math.floor(minute / 60)));
  let below = 0;
  for (const row of rows) {
    const begin = entries.filter(({ start }) => hourOf(start) === row.hour);
    const needed = begin.reduce((sum, { least }) => sum + least + 2 * GAP, GAP);
    row.top = below;
    row.height = Math.max(_FEED_PX, needed);
    below += row.height;
  }
  const pixelsAt = (minute: number): number => {
    const hour = hourOf(minute);
    const { top, height } = rows[hour - h0] as HourRow;
    return top + Math.min(1, Math.max(0, minute / 60 - hour)) * height;
  };

  let bottom = -GAP;
  const blocks = entries.map(({ occurrence, start, end, lines, least }, i): Block => {
    const next = entries[i + 1];
    const top = Math.max(pixelsAt(start), bottom + GAP);
    const reach = Math.min(pixelsAt(end), next ? pixelsAt(next.start) : Infinity);
    const height = Math.max(least, reach - top - GAP);
    bottom = top + height;
    return { occurrence, top, height, lines };
  });
  return { rows, blocks, height: Math.max(below, bottom + 2 * GAP) };
}

/** Hours from one to before another, each of the same height. */
export function emptyHours(h0: number, h1: number): HourRow[] {
  return Array.from({ length: h1 - h0 }, (_, i) => ({
    hour: h0 + i,
    top: i * _FEED_PX,
    height: _FEED_PX,
  }));
}

/** An end that isn't later than the start is on the next day, which says nothing here. */
function endsLater({ time, timeEnd }: Pick<Occurrence, 'time' | 'timeEnd'>): boolean {
  return !!time && !!timeEnd && timeEnd > time;
}
