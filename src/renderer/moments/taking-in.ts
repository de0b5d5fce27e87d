// Photos and videos that a parent picks or drops: the host copies each into the archive.

import type { ImportError } from '../../shared/bridge/photos';
import type { Result } from '../../shared/result';
import { toast } from '../core/basics';

/** The window tells where each dropped file lies. */
export function droppedPaths(event: Event): string[] {
  const files = [...((event as DragEvent).dataTransfer?.files ?? [])] as (File & { path?: string })[];
  return files.flatMap(({ path }) => path || []);
}

/** To say last: what wasn't taken in matters more than what was. A picker that was closed is no failure. */
export function tellFailure(answer: Result<{ errors: ImportError[] }>): void {
  const error = answer.ok ? answer.errors[0]?.error : answer.error;
  if (error) toast(error);
}
