// What went wrong with a file, in words for a parent.

import type { Result } from '../../shared/result';

const WORDS: Record<string, string> = {
  ENOSPC: 'The disk is full. Make some room and try again.',
  EDQUOT: 'The disk is full. Make some room and try again.',
  ENOENT: 'That file isn’t there any more.',
  EACCES: 'The system doesn’t let Kinhaven use that file.',
  EPERM: 'The system doesn’t let Kinhaven use that file.',
  EROFS: 'Nothing can be written there.',
  EISDIR: 'That is a folder, not a file.',
  ERR_STRING_TOO_LONG: 'That file is too large.',
};

export function inWords(error: unknown): string {
  const { code = '', message } = error as NodeJS.ErrnoException;
  return WORDS[code] ?? message;
}

/** The answer of an operation that may fail. */
export async function attempt<Fields extends object>(
  act: () => Fields | Promise<Fields>,
): Promise<Result<Fields>> {
  try {
    return { ok: true, ...(await act()) };
  } catch (error) {
    return { ok: false, error: inWords(error) };
  }
}
