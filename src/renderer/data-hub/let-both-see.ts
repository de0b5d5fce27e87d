// The folder that an import makes is the admin's alone, and what a computer sends that joined as the archive reaches both
// parents. So the first press on Send asks whether both may see it, and the answer counts for that folder.

import type { ImportSize } from '../../shared/bridge/import-cloud';
import { toast } from '../core/basics';
import { ask } from '../core/forms/dialogs';
import { setFolderVisibility } from '../folders/actions';
import { NOT_SAVED } from '../sharing/change';
import { some } from './send-words';

/** Only while no phone knows the folder: what the admin closes there is never opened from here. */
export function opensFolder({ hold, folderOrigin }: ImportSize): boolean {
  return hold === 'admin-only-folder' && folderOrigin === 'new';
}

/** What a press on Send can't change; null when it may go. */
export function holdOf(size: ImportSize): ImportSize['hold'] {
  return opensFolder(size) || size.waits ? null : size.hold;
}

/**
 * Asks where it must. `parts`: what else of its export the press sends. False when the parent wants it to stay, or the disk didn't
 * take the answer.
 */
export async function letBothSee(runId: string, parts: readonly string[]): Promise<boolean> {
  const own = await measure(runId);
  if (!own || !opensFolder(own)) return true;
  const { folder } = own;
  const others = await Promise.all(parts.filter((part) => part !== runId).map(measure));
  const asked = [own, ...others.filter((size) => size !== null).filter(opensFolder)];
  const sum = (kind: 'photos' | 'videos') => asked.reduce((all, size) => all + size[kind], 0);
  const [photos, videos] = [sum('photos'), sum('videos')];
  const things = [photos > 0 && some(photos, 'photo'), videos > 0 && some(videos, 'video')].filter(Boolean);
  const question = `Both parents will see 📁 ${folder.name} with ${things.join(' and ')}. Send ${photos + videos === 1 ? 'it' : 'them'}?`;
  if (!(await ask(question, 'Send', { isMild: true }))) return false;
  // It may have gone meanwhile, and the admin has closed the folder since.
  const now = await measure(runId);
  if (!now || !opensFolder(now)) return true;
  // The phones hear of it with the first photos.
  const isOpen = await setFolderVisibility(folder.id, { visibility: 'family' }, { isTold: false });
  if (!isOpen) toast(NOT_SAVED);
  return isOpen;
}

async function measure(runId: string): Promise<ImportSize | null> {
  const size = await kinhaven.importCloud.size(runId).catch(() => null);
  return size?.ok ? size : null;
}
