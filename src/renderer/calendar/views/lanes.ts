// Where the timed events of one day stand in the week's hour grid: those that overlap stand side by side.

import type { Occurrence } from '../occurrences';
import { _toMin } from './times';

export const CAL_H0 = 0;
export const CAL_H1 = 24;
/** Layout pixels of an hour. */
export const _SLOT_PX = 46;
const LEAST_HEIGHT = 20;
const HEIGHT_WITHOUT_END = 38;

export interface TimedItem {
  occurrence: Occurrence;
  top: number;
  bottom: number;
  /** Its lane, from 0, and how many lanes its cluster has. */
  col: number;
  cols: number;
}

export function _layoutTimed(timed: readonly Occurrence[]): TimedItem[] {
  const items = timed.map(placed).toSorted((a, b) => a.top - b.top || b.bottom - a.bottom);
  let cluster: TimedItem[] = [];
  let active: TimedItem[] = [];
  const close = (): void => {
    const cols = Math.max(...cluster.map(({ col }) => col)) + 1;
    for (const item of cluster) item.cols = cols;
    cluster = [];
  };
  for (const item of items) {
    active = active.filter(({ bottom }) => bottom > item.top);
    if (!active.length) close();
    const taken = new Set(active.map(({ col }) => col));
    while (taken.has(item.col)) item.col++;
    active.push(item);
    cluster.push(item);
  }
  close();
  return items;
}

function placed(occurrence: Occurrence): TimedItem {
  const { time, timeEnd } = occurrence;
  const top = pixelsAt(time ?? '');
  const height = timeEnd ? Math.max(LEAST_HEIGHT, pixelsAt(timeEnd) - top) : HEIGHT_WITHOUT_END;
  return { occurrence, top, bottom: top + height, col: 0, cols: 1 };
}

function pixelsAt(time: string): number {
  return Math.max(0, (_toMin(time) / 60 - CAL_H0) * _SLOT_PX);
}
