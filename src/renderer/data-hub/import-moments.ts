// The moments of what an import brought, and the words and dates that an export still had for earlier ones.

import type { FilledCaption, FilledDate, ImportedItem } from '../../shared/bridge/import-data';
import type { Moment } from '../../shared/document';
import { uid } from '../core/basics';
import { state } from '../core/state';
import { isUnwritten } from '../../shared/moment-words';
import { tellOfMoment } from '../sharing/once-shared';

/** Adds what isn't there yet: the host answers a photo again for as long as the disk doesn't have its moment. */
export function addMoments(items: readonly ImportedItem[], folderId: string): void {
  if (!items.length) return;
  const held = new Set(state.events.map(({ id }) => id));
  const addedAt = Date.now();
  for (const item of items) {
    const moment = momentOf(item, folderId, addedAt);
    if (!held.has(moment.id)) state.events.push(moment);
  }
}

/** Answers how many moments got words. What a parent wrote stays. */
export function fillCaptions(filled: readonly FilledCaption[] = []): number {
  const byFile = momentsOf(filled);
  let count = 0;
  for (const { path, caption, captionFrom } of filled) {
    const moment = byFile.get(path);
    if (!moment || !isUnwritten(moment)) continue;
    moment.text = caption;
    if (captionFrom) moment.captionFrom = captionFrom;
    tellOfMoment(moment, 'event-cap');
    count++;
  }
  return count;
}

/** Answers how many moments have their true dates now: those that still had the guessed one. */
export function fillDates(filled: readonly FilledDate[] = []): number {
  const byFile = momentsOf(filled);
  let count = 0;
  for (const { path, takenAt, guess } of filled) {
    const moment = byFile.get(path);
    if (!moment?.ts || Date.parse(moment.ts) !== guess) continue;
    moment.ts = new Date(takenAt).toISOString();
    tellOfMoment(moment, 'taken');
    count++;
  }
  return count;
}

/** By their files, of an edited photo the unedited one. */
function momentsOf(filled: readonly { path: string }[]): Map<string, Moment> {
  const wanted = new Set(filled.map(({ path }) => path));
  const found = new Map<string, Moment>();
  for (const moment of wanted.size ? state.events : [])
    for (const file of [moment.photo, moment.video, moment.origPhoto])
      if (typeof file === 'string' && wanted.has(file) && !found.has(file)) found.set(file, moment);
  return found;
}

function momentOf(item: ImportedItem, folderId: string, addedAt: number): Moment {
  const { eventId, path, takenAt, kind, poster, caption, captionFrom, dateFrom, origName } = item;
  return {
    id: eventId || uid(),
    ts: new Date(takenAt || addedAt).toISOString(),
    addedAt,
    kidId: null,
    source: 'import',
    scope: 'shared',
    newsletterExclude: true,
    text: caption || '',
    ...(caption && { captionFrom: captionFrom || (dateFrom === 'sidecar' ? 'sidecar' : 'ocr') }),
    ...(origName && { origName }),
    folderId,
    // It shows in its folder, and not on the timeline among what the family wrote itself.
    folderOnly: true,
    ...(kind === 'video'
      ? { type: 'video', video: path, ...(poster && { poster }) }
      : { type: 'photo', photo: path }),
  };
}
