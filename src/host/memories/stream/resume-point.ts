// From where a part is read again after it was cut off: the first entry that isn't in good hands yet. What is behind it has
// gone up, or lies whole in a file that the journal names.

import type { Engine } from '../tools/engine';
import { _srMapOf } from '../tools/live-state';
import { isStreamPart, type SnapRun, type StreamPart } from '../tools/records';
import type { PassItems } from './pass-items';

/** One entry of a part, as this pass has read it. */
export interface EntryRecord {
  /** Of its local header. */
  off: number;
  /** Set once it was read or skipped to its end. */
  end: number | null;
  is:
    | { kind: 'skip' }
    | { kind: 'json' }
    /** By its number. */
    | { kind: 'main'; item: number }
    /** By what it shares with its main. */
    | { kind: 'ov'; memory: string };
}

export interface ResumePoint {
  /** Of the entry that begins there; it counts as one that nobody needs until it is told otherwise. */
  readonly begin: (pt: number, off: number) => EntryRecord;
  /** Brings the point in the journal forward. It never moves back. */
  readonly persistResume: (part: StreamPart) => void;
  readonly persistAll: () => void;
  /** The byte from which a part would be fetched now. */
  readonly startOf: (part: StreamPart) => number;
}

export function resumePoint(
  { _srWrite }: Pick<Engine, '_srWrite'>,
  run: SnapRun,
  { byMemory, spooled, pending }: Pick<PassItems, 'byMemory' | 'spooled' | 'pending'>,
): ResumePoint {
  /** In their order, each where the one before ended. */
  const read = new Map<number, EntryRecord[]>();
  /** How many of them need no second look. */
  const settled = new Map<number, number>();

  /** `live`: what only this pass holds counts as well. */
  function entSafe({ end, is }: EntryRecord, live: boolean): boolean {
    if (end === null) return false;
    if (is.kind === 'skip') return true;
    if (is.kind === 'json') return Boolean(run.rows);
    if (is.kind === 'main') {
      const { st, spool } = run.items[is.item]!;
      return st !== 'queued' || (spooled.has(is.item) && (live || Boolean(spool)));
    }
    const main = byMemory.get(is.memory);
    const isSettled = main && (main.tiers.ov || main.ovMiss || main.st === 'dup' || main.st === 'held');
    return (
      Boolean(isSettled) || Object.hasOwn(run.ovMem ?? {}, is.memory) || (live && pending.has(is.memory))
    );
  }

  function frontierOf(pt: number, live: boolean): number | null {
    const entries = read.get(pt);
    if (!entries?.length) return null;
    let at = settled.get(pt) ?? 0;
    while (at < entries.length && entSafe(entries[at]!, false)) at++;
    settled.set(pt, at);
    if (live) while (at < entries.length && entSafe(entries[at]!, true)) at++;
    return at > 0 ? entries[at - 1]!.end : entries[0]!.off;
  }

  function persistResume({ pt, resumeAt = 0 }: StreamPart): void {
    const frontier = frontierOf(pt, false);
    if (frontier !== null && frontier > resumeAt) _srWrite(run, { pt, pp: { resumeAt: frontier } });
  }

  return {
    begin(pt, off) {
      const entries = _srMapOf(read, pt, () => []);
      // A part that is read again from an earlier byte tells anew what follows.
      while (entries.length > 0 && entries.at(-1)!.off >= off) entries.pop();
      // Behind a gap it begins anew: whatever lies before the start of a read is in good hands.
      if (entries.at(-1)?.end !== off) entries.length = 0;
      settled.set(pt, Math.min(settled.get(pt) ?? 0, entries.length));
      const entry: EntryRecord = { off, end: null, is: { kind: 'skip' } };
      entries.push(entry);
      return entry;
    },
    persistResume,
    persistAll: () => run.parts.filter(isStreamPart).forEach(persistResume),
    startOf(part) {
      let start = Math.max(part.resumeAt ?? 0, frontierOf(part.pt, true) ?? 0);
      for (const { i, pt, st, off } of run.items)
        if (pt === part.pt && st === 'queued' && !spooled.has(i)) start = Math.min(start, off ?? 0);
      return start;
    },
  };
}
