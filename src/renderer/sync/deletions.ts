// The files of moments that another device deleted. They go once the deletion is on disk.

import { asId, type Fields } from '../../shared/ops-reducer/foreign';
import { filesOf, forgetDrained, purgeFiles } from '../moments/media-files';
import { momentById } from '../moments/store';

export interface Doomed {
  id: string;
  /** Whether this computer held the moment. */
  held: boolean;
  files: string[];
}

const waiting: Doomed[] = [];

/** To be asked before the moment goes. */
export function doomedBy(op: Fields): Doomed {
  const id = asId(op.eventId) || asId(op.targetId);
  return { id, held: !!momentById(id), files: filesOf(id) };
}

export function forgetMedia(doomed: Doomed): void {
  if (doomed.files.length) waiting.push(doomed);
  forgetDrained(doomed.id);
}

export function purgeDeleted(): void {
  for (const { id, files } of waiting.splice(0)) void purgeFiles(id, files);
}
