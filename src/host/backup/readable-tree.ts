// The photos by date, under names that people read, in the best way that the drive allows: as the same files under a second
// name, else as second copies, else not at all, and the page over the backup puts them in order.

import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { FinishedBackup, ReadableMode } from '../../shared/bridge/backup';
import { MIRROR, TREE } from './bundle-parts';
import { folderMaker, setTime, type Drive, type Tell } from './drive';
import type { PlanEntry } from './export-plan';
import { codeOf } from './preflight';

export type Tree = Pick<FinishedBackup, 'readable' | 'readableFiles' | 'readableWhy' | 'fellBackFrom'>;

interface LayOut {
  entries: readonly PlanEntry[];
  bundle: string;
  /** The room that there was before the mirror was written. */
  free: number | null;
  counts: { bytes: number; totalBytes: number };
  drive: Drive;
  tell: Tell;
}

/** How file systems say that they know no links. */
const NO_LINKS = /EXDEV|EPERM|ENOTSUP|EOPNOTSUPP|EMLINK|EACCES|EINVAL/;

export async function layOut(readable: ReadableMode, job: LayOut): Promise<Tree> {
  const { entries, bundle, free, counts } = job;
  const tree: Tree = { readable, readableFiles: 0, readableWhy: '', fellBackFrom: '' };
  if (!entries.length) tree.readable = 'off';
  while (tree.readable === 'link' || tree.readable === 'copy') {
    const { made, refusedWith } = await layOutAs(tree.readable, job);
    tree.readableFiles = made;
    if (!refusedWith) return tree;
    await rm(join(bundle, TREE), { recursive: true, force: true }).catch(() => undefined);
    tree.fellBackFrom = tree.readable;
    tree.readableWhy = refusedWith;
    tree.readable = nextReadableMode(tree.readable, refusedWith, { free, totalBytes: counts.totalBytes });
  }
  return tree;
}

/** Which way to lay out the photos after a drive has refused one. */
function nextReadableMode(
  mode: 'link' | 'copy',
  code: string,
  { free, totalBytes }: { free: number | null; totalBytes: number },
): 'copy' | 'page' {
  if (mode !== 'link' || !NO_LINKS.test(code)) return 'page';
  return free === null || free >= totalBytes * 2.05 ? 'copy' : 'page';
}

async function layOutAs(
  mode: 'link' | 'copy',
  { entries, bundle, drive, counts, tell }: LayOut,
): Promise<{ made: number; refusedWith: string }> {
  let made = 0;
  const report = () => tell({ phase: 'readable', done: made, total: entries.length, ...counts, mode });
  report();
  const makeFolder = folderMaker(bundle);
  for (const { rel, dated, takenMs } of entries) {
    const [from, to] = [join(bundle, MIRROR, rel), join(bundle, TREE, dated)];
    try {
      await makeFolder(dirname(join(TREE, dated)));
      if (mode === 'link') await drive.link(from, to);
      else await drive.copy(from, to);
      await setTime(to, takenMs);
      if (++made % 200 === 0) report();
    } catch (error) {
      const code = codeOf(error);
      // Learnt with the first file, never thousands of files in. One that couldn't be copied says nothing of the drive.
      if (mode === 'link' && made === 0 && existsSync(from))
        return { made, refusedWith: code || 'link failed' };
      if (code === 'ENOSPC' || code === 'EDQUOT') return { made, refusedWith: code };
    }
  }
  return { made, refusedWith: '' };
}
