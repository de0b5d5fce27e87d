// What a long run has done, kept so that it can stop at any moment and carry on later: a snapshot `<runId>.json` and one
// line in `<runId>.log` for each change since. A rewrite for each change would take longer with every item of the run.

import { appendFileSync, mkdirSync, readdirSync, truncateSync } from 'node:fs';
import { join } from 'node:path';
import { _atomicWriteSync } from '../core/atomic-write';
import { readText } from '../core/private-file';

export interface JournalFormat<Run, Line> {
  /** The folder of the runs; made with the first one. */
  dir: string;
  isRunId(id: string): boolean;
  /** The run that a snapshot holds; null when it holds none. */
  decode(record: unknown): Run | null;
  /** What a snapshot is to hold. */
  encode(run: Run): object;
  /**
   * Makes the change that a line tells. A line says what is so from then on ("sent: 3", never "one more"): after a crash
   * some are applied a second time, all of them in their order.
   */
  apply(run: Run, line: Line): void;
  /** Hears of each run that was read from the disk. */
  opened?(run: Run): void;
}

export interface Journals<Run, Line> {
  /** The one record of a run, shared by all who work on it; null when there is no such run. */
  load(runId: string): Run | null;
  /** Every run, by its id. */
  loadAll: () => readonly Run[];
  create(run: Run): void;
  /** Applies a change and writes it down. Throws when the disk refuses; the change then goes with the next one. */
  write: (run: Run, line: Line) => void;
  /** Writes the snapshot and empties the log. */
  compact: (run: Run) => void;
}

/** How many lines are written before the next snapshot. */
export const IC_COMPACT_EVERY = 256;
/**
 * A snapshot that is larger waits until the log has grown to a share of it: with 50,000 photos each one stops the host for
 * half a second.
 */
const SMALL = 1024 * 1024;
const LOG_SHARE = 1 / 8;

interface Kept<Run> {
  run: Run;
  /** In the log. */
  lines: number;
  /** The sizes of both files, in characters. */
  logged: number;
  snapshot: number;
  /** What the log still lacks. */
  unwritten: string;
  /** The log ends within a line. */
  isTorn: boolean;
}

export function createJournals<Run extends { readonly runId: string }, Line extends object>(
  format: JournalFormat<Run, Line>,
): Journals<Run, Line> {
  const { dir } = format;
  const known = new Map<string, Kept<Run>>();
  let isComplete = false;
  /** By their ids, until another one comes. */
  let sorted: readonly Run[] | null = null;

  const snapshotOf = (runId: string) => join(dir, `${runId}.json`);
  const logOf = (runId: string) => join(dir, `${runId}.log`);

  function load(runId: string): Run | null {
    const found = known.get(runId);
    if (found) return found.run;
    const kept = format.isRunId(runId) ? read(runId) : null;
    if (!kept) return null;
    keep(kept);
    format.opened?.(kept.run);
    return kept.run;
  }

  function keep(kept: Kept<Run>): void {
    known.set(kept.run.runId, kept);
    sorted = null;
  }

  function read(runId: string): Kept<Run> | null {
    const snapshot = textOf(snapshotOf(runId));
    const run = format.decode(parsed(snapshot));
    // A file under another name would be written to the place of the run that it names.
    if (run?.runId !== runId) return null;
    const log = textOf(logOf(runId));
    let lines = 0;
    for (const text of log.split('\n')) {
      const line = parsed(text);
      if (typeof line !== 'object' || line === null) continue;
      format.apply(run, line as Line);
      lines++;
    }
    const isTorn = log !== '' && !log.endsWith('\n');
    return { run, lines, logged: log.length, snapshot: snapshot.length, unwritten: '', isTorn };
  }

  function loadAll(): readonly Run[] {
    if (!isComplete) {
      for (const name of namesIn(dir)) if (name.endsWith('.json')) load(name.slice(0, -'.json'.length));
      isComplete = true;
    }
    return (sorted ??= [...known.keys()].toSorted().map((runId) => known.get(runId)!.run));
  }

  function compact(run: Run): void {
    const kept = known.get(run.runId)!;
    const snapshot = JSON.stringify(format.encode(run));
    _atomicWriteSync(snapshotOf(run.runId), snapshot);
    Object.assign(kept, { snapshot: snapshot.length, logged: 0 });
    try {
      truncateSync(logOf(run.runId));
    } catch (error) {
      // Old lines that stay are applied again, and then the log has to go on from them without a gap.
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') return void (kept.lines = 0);
    }
    Object.assign(kept, { lines: 0, unwritten: '', isTorn: false });
  }

  return {
    load,
    loadAll,
    create(run) {
      mkdirSync(dir, { recursive: true });
      keep({ run, lines: 0, logged: 0, snapshot: 0, unwritten: '', isTorn: false });
      try {
        compact(run);
      } catch (error) {
        known.delete(run.runId);
        sorted = null;
        throw error;
      }
    },
    write(run, line) {
      const kept = known.get(run.runId)!;
      format.apply(run, line);
      kept.unwritten += `${JSON.stringify(line)}\n`;
      const start = kept.isTorn ? '\n' : '';
      kept.isTorn = true;
      appendFileSync(logOf(run.runId), start + kept.unwritten);
      kept.logged += kept.unwritten.length;
      Object.assign(kept, { unwritten: '', isTorn: false });
      if (++kept.lines % IC_COMPACT_EVERY > 0) return;
      if (kept.snapshot > SMALL && kept.logged < kept.snapshot * LOG_SHARE) return;
      try {
        compact(run);
      } catch {
        // The log holds it all.
      }
    },
    compact,
  };
}

/** Empty for a file that isn't there or can't be read. */
function textOf(file: string): string {
  try {
    return readText(file) ?? '';
  } catch {
    return '';
  }
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

function namesIn(dir: string): string[] {
  try {
    return readdirSync(dir);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw error;
  }
}
