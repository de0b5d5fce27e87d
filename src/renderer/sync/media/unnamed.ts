// Photos and clips that the phones sent while no computer was on, for so long that the relay has let go of the moments which
// would show them. The files still come home.

import type { Folder, Milliseconds } from '../../../shared/document';
import { isItemKey, mediaBaseId, mediaKey } from '../../../shared/media-objects';
import { put } from '../../../shared/ops-reducer/foreign';
import { state } from '../../core/state';
import { toSave } from '../../core/records/to-save';
import { createCustomFolder } from '../../folders/actions';
import { _drainLedger } from '../../moments/drain-ledger';
import { addEvents, momentById } from '../../moments/store';
import { isKeptToAdmin } from '../../sharing/folders';
import { goneIds } from '../../sharing/gone';
import { isLacking } from '../../sharing/lacking';
import { isClip } from './drain-marriage';

export const FROM_PHONE = 'From your phone';

/** Makes moments of those that were sent before then and are here by now. */
export async function showUnnamed(before: Milliseconds): Promise<void> {
  const listing = await kinhaven.relay.mediaList();
  if (!listing.ok || !listing.items) return;
  const ledger = _drainLedger();
  const gone = goneIds();
  const found = new Map<string, { file: string; at: Milliseconds }>();
  for (const { eventId, origin, createdAt: at = before } of listing.items) {
    const id = mediaBaseId(eventId);
    const file = ledger[id] ?? ledger[mediaKey.proxy(id)];
    const isNamed = isItemKey(id) || momentById(id) || gone.has(id) || isLacking(id);
    if (file && !isNamed && origin === 'phone' && at < before) found.set(id, { file, at });
  }
  const folder = found.size ? await folderOfHerOwn() : null;
  if (!folder) return;
  // Should a phone tell of one all the same, that fills it up.
  for (const id of found.keys()) put((state.config._fromPhones ??= {}), id, true);
  toSave('config');
  // Asked twice at a time, they came meanwhile.
  const missing = [...found].filter(([id]) => !momentById(id));
  const moments = missing.map(([id, { file, at }]) => ({
    id,
    ...(isClip(file) ? { type: 'video', video: file } : { type: 'photo', photo: file }),
    text: '',
    ts: new Date(at).toISOString(),
    addedAt: at,
    folderId: folder.id,
    // Some may have been private on the phone.
    newsletterExclude: true,
    // Once she shares it.
    _untold: ['all' as const],
  }));
  await addEvents(moments, { received: true });
}

/** Who may see them nobody knows any more, and one of that name may be shared by now. */
async function folderOfHerOwn(name = FROM_PHONE): Promise<Folder | null> {
  const folder = await createCustomFolder(name);
  return !folder || isKeptToAdmin(folder.id) ? folder : folderOfHerOwn(`${name} (new)`);
}
