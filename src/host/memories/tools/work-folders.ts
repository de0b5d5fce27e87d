// The folders that a run may write in, and the one way by which it deletes: what a parent chose is only ever read.

import { lstatSync, readdirSync, realpathSync, rmSync, unlinkSync } from 'node:fs';
import { isAbsolute, join, relative, resolve } from 'node:path';
import type { Host } from '../../core/host';
import type { SnapJournals } from './journal';
import { _srSpoolKept, isStreamPart, type SnapRun } from './records';

export type WorkFolders = ReturnType<typeof createWorkFolders>;

export interface WorkFolderOptions extends Pick<Host, 'dataDir'>, Pick<SnapJournals, '_srLoadAll'> {
  _srLog: (message: string) => void;
  /** Files that are being downloaded. */
  inFlightPaths: () => readonly string[];
}

export function createWorkFolders({ dataDir, _srLoadAll, _srLog, inFlightPaths }: WorkFolderOptions) {
  /** Of all runs: one folder for each. */
  const SNAP_WORK = join(dataDir, 'snap-run', 'work');
  /** Parts that the app itself downloaded. */
  const SNAP_PARTS = join(dataDir, 'snap-run', 'parts');
  const workDir = (runId: string) => join(SNAP_WORK, runId);

  /** Whether a path leads into these folders once every link on its way was followed. */
  function _srIsOwned(path: string): boolean {
    return [SNAP_WORK, SNAP_PARTS].some((root) => Boolean(pathBelow(root, path)));
  }

  /** False when it's still there, or never was. */
  function _srRemoveOwned(path: string): boolean {
    try {
      const found = lstatSync(path, { throwIfNoEntry: false });
      if (!found) return false;
      if (!_srIsOwned(path)) {
        _srLog(`refused to delete a file Kinhaven did not extract: ${path}`);
        return false;
      }
      if (found.isDirectory()) rmSync(path, { recursive: true });
      else unlinkSync(path);
      return true;
    } catch {
      return false;
    }
  }

  return {
    SNAP_WORK,
    SNAP_PARTS,
    workDir,
    spoolDir: (runId: string) => join(workDir(runId), 'spool'),
    _srTailDir: (runId: string) => join(workDir(runId), 'tail'),
    _srOvDir: (runId: string) => join(workDir(runId), 'ov'),
    _srIsOwned,
    _srRemoveOwned,

    /** Leaves of a run's folder only what it still needs. The files of its spool are judged one by one elsewhere. */
    _srWorkClean: (run: SnapRun): boolean => {
      const folder = workDir(run.runId);
      const isOver = run.state === 'done' && !run.items.some((item) => item.spool && _srSpoolKept(item));
      if (run.mode !== 'stream' || isOver) return _srRemoveOwned(folder);
      const owed = new Set(['spool']);
      if (run.parts.some((part) => isStreamPart(part) && part.st !== 'done' && part.tail)) owed.add('tail');
      if (Object.values(run.ovMem ?? {}).some((held) => typeof held === 'object')) owed.add('ov');
      const stray = namesIn(folder).filter((name) => !owed.has(name));
      return stray.filter((name) => _srRemoveOwned(join(folder, name))).length > 0;
    },

    /** Removes downloads that no run knows of: a quit cut them off. */
    _srSweepParts: (): number => {
      const parts = _srLoadAll().flatMap((run) => run.parts.flatMap(({ path }) => path ?? []));
      const known = new Set([...parts, ...inFlightPaths()].map(realPath));
      const stray = namesIn(SNAP_PARTS).map((name) => join(SNAP_PARTS, name));
      return stray.filter((path) => !known.has(realPath(path)) && _srRemoveOwned(path)).length;
    },
  };
}

/** How a path goes on from a folder once every link on the way to both was followed; null when it leads elsewhere. */
export function pathBelow(folder: string, path: string): string | null {
  try {
    const inside = relative(realpathSync(folder), realpathSync(path));
    return inside.startsWith('..') || isAbsolute(inside) ? null : inside;
  } catch {
    return null;
  }
}

/** With every link on its way followed, where that can be told. */
export function realPath(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return resolve(path);
  }
}

/** In their order; none for a folder that can't be read. */
export function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder).toSorted();
  } catch {
    return [];
  }
}
