// Photos and videos that a parent picks or drops: the host copies each into the archive.

import type { ImportedPhoto, ImportError } from '../../shared/bridge/photos';
import type { ImportedVideo } from '../../shared/bridge/videos';
import type { Result } from '../../shared/result';
import { toast } from '../core/basics';

export interface TakenIn {
  photos?: ImportedPhoto[];
  videos?: ImportedVideo[];
  errors: ImportError[];
}

/** The window tells where each dropped file lies. */
export function droppedPaths(event: Event): string[] {
  const files = [...((event as DragEvent).dataTransfer?.files ?? [])] as (File & { path?: string })[];
  return files.flatMap(({ path }) => path || []);
}

/** To say last: what wasn't taken in matters more than what was. A picker that was closed is no failure. */
export function tellFailure(answer: Result<TakenIn>): void {
  if (!answer.ok) {
    if (answer.error) toast(answer.error);
    return;
  }
  const { photos = [], videos = [], errors } = answer;
  if (errors[0])
    toast(`${errors.length > 1 ? `${errors.length} files weren’t added. ` : ''}${errors[0].error}`);
  // The host passes over other files, and whole folders, without a word.
  else if (!photos.length && !videos.length) toast("Those didn't look like photos or videos");
}
