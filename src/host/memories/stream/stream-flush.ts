// Which of the landed memories the family may be told of now. Their times stand in the export's list, and what was drawn over
// one may come in the next part: until then they wait.

import type { Stop } from '../../runs/answers';
import { _srMatch } from '../export/match-run';
import type { Passing } from '../tools/pass-tools';
import { isStreamPart, type SnapItem, type SnapRun } from '../tools/records';
import { _srSend } from '../upload/send-moments';
import { isOver, standingOf } from '../standing';
import { isAllTried } from './in-vain';

export interface FlushOptions {
  /** Nothing more will come: all that has landed may go. */
  final: boolean;
  /** Fewer than these aren't worth an envelope. */
  min?: number;
  /** Leaves a memory for later. */
  skip?: (item: SnapItem) => boolean;
}

/** Answers why the pass must stop, if it must. */
export async function _srStreamFlush(
  passing: Passing,
  run: SnapRun,
  { final, min = 1, skip = () => false }: FlushOptions,
): Promise<Stop | null> {
  const landed = run.items.filter((item) => item.st === 'media' && !skip(item));
  if (!run.rows || (!final && landed.length < min)) return null;
  const lastDone = Math.max(
    ...run.parts
      .filter(isStreamPart)
      .filter(({ st }) => st === 'done')
      .map(({ num }) => num ?? 0),
  );
  const isPast = ({ pt }: SnapItem) => {
    const part = run.parts[pt];
    return isStreamPart(part) && part.st === 'done' && (!run.windowOpen || lastDone > (part.num ?? 0));
  };
  const last =
    isOver(standingOf(passing, run)) || (final && isAllTried(run)) ? new Set<SnapItem>() : lastRead(run);
  const isSettled = (item: SnapItem) => item.tiers.ov || Boolean(item.ovMiss);
  const ready = landed.filter((item) => isSettled(item) || ((final || isPast(item)) && !last.has(item)));
  const isWorth = ready.length >= Math.max(1, min);
  // At the end also for what it says is missing: the last parts may hold only what the family has.
  if (isWorth || final) matchAgain(passing, run);
  return isWorth ? _srSend(passing, run, ready) : null;
}

/**
 * Where a part broke off, and where one ends whose successor is still to come: the overlay of the memory before would be the
 * very next thing. It waits for that as long as anything may come.
 */
function lastRead({ parts, items }: SnapRun): Set<SnapItem> {
  const last = new Map<number, SnapItem>();
  for (const item of items) if ((item.off ?? 0) >= (last.get(item.pt)?.off ?? 0)) last.set(item.pt, item);
  const isOpen = new Set(parts.filter(isStreamPart).flatMap(({ num, st }) => (st === 'done' ? [] : [num])));
  return new Set(
    [...last.values()].filter(({ pt }) => {
      const part = parts[pt];
      return isStreamPart(part) && (part.st !== 'done' || (part.num !== null && isOpen.has(part.num + 1)));
    }),
  );
}

/** Gives every memory its time anew, now that more of them are known; not those that the family has. */
function matchAgain({ _srWrite }: Pick<Passing, '_srWrite'>, run: SnapRun): void {
  const own = run.items
    .filter((item) => item.tsSrc === 'media' && !isTold(item))
    .map(({ i, ts }) => ({ i, ts }));
  const { stats: match, missing } = _srMatch(run.items, run.parts, run.rows ?? null, isTold);
  // Where the list tells no more than the day, the file itself knew better.
  for (const { i, ts } of own)
    if (run.items[i]!.tsSrc === 'day') Object.assign(run.items[i]!, { ts, tsSrc: 'media' });
  _srWrite(run, { r: { match, missing } });
}

function isTold({ st }: SnapItem): boolean {
  return st === 'sent' || st === 'dup';
}
