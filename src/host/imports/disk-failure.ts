// What a disk does wrong while an import runs. A single photo that can't be read is no such failure.

import { existsSync } from 'node:fs';
import { basename } from 'node:path';
import { grouped } from '../../shared/counts';
import { codeOf, explainFailure } from '../backup/preflight';
import { inWords } from '../core/failures';

const FULL = ['ENOSPC', 'EDQUOT'];
const STOPPING = new Set([...FULL, 'EROFS', 'EIO', 'ENXIO', 'ENODEV']);

/** After one of these no other file would fare better. */
export function isDiskFailure(code: string): boolean {
  return STOPPING.has(code);
}

/** How an import ended that had brought in `added` of `total` files. */
export function whyStopped(code: string, added: number, total: number): string {
  const [done, all] = [grouped(added), grouped(total)];
  if (FULL.includes(code))
    return `The computer ran out of room after ${done} of ${all}. What came in has been kept — free up some space and run it again, and it will carry on from here.`;
  const { why } = explainFailure(code);
  return `${why} What came in has been kept (${done} of ${all}) — once the drive is back, run it again, and it will carry on from here.`;
}

/** Why an export couldn't be unpacked. */
export function whyNotUnpacked(zip: string, error: unknown): string {
  const code = codeOf(error);
  if (!existsSync(zip)) return goneWords(zip);
  if (FULL.includes(code))
    return 'The computer ran out of room while it unpacked the export. Nothing has been copied. Free up some space and try again.';
  return isDiskFailure(code)
    ? `${explainFailure(code).why} Nothing has been copied. Once the drive is back, try again.`
    : `“${basename(zip)}” couldn’t be unpacked (${inWords(error)}). Download it again, then try once more.`;
}

/** What a parent chose has gone since, perhaps with the drive that it's on. */
export function goneWords(path: string): string {
  return `“${basename(path)}” isn’t there any more. If it’s on a drive, plug that in, then try again.`;
}
