// What an upload's failure means: for its memory alone, or for the whole pass.

import { ZipError } from '../../imports/zip/snap-stream';
import { UnreadableFile } from '../../relay/media/upload';
import { uploadFailure } from '../../runs/answers';
import type { Stopped } from '../tools/pass-tools';

export type Failed = Stopped | { hold: `refused-${number}` | 'unreadable-entry' | 'part-unreadable' };

export function whyFailed(error: unknown): Failed {
  const { code = '', message } = error as NodeJS.ErrnoException;
  if (isDiskFull(error)) return { stop: 'no-disk-space' };
  // The decompressor's own codes begin so: the packed bytes are damaged.
  if (error instanceof ZipError || code.startsWith('Z_')) return { hold: 'unreadable-entry' };
  if (error instanceof UnreadableFile || ['EIO', 'EACCES', 'EPERM'].includes(code))
    return { hold: 'part-unreadable' };
  const failed = uploadFailure(error);
  if ('hold' in failed) return failed;
  const { stop, refusal: body } = failed;
  return { stop, ...(body && { body }), ...(stop === 'interrupted' && { error: message }) };
}

export function isDiskFull(error: unknown): boolean {
  return ['ENOSPC', 'EDQUOT'].includes((error as NodeJS.ErrnoException).code ?? '');
}
