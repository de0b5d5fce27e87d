// Moments that another device filed into a folder.

import type { FilingMeta } from '../document';
import { find } from './by-id';
import type { Fold } from './fold';
import { asId, ensureMap, isRecord, listIn, mapIn, put, type Fields } from './foreign';
import { enter } from './times';
import { folderIsAdminOnly } from './visibility';

const CP_WITHDRAWN_CAP = 400;
/** Longer than the phones replay what they sent and received. */
export const CP_WITHDRAWN_TTL_MS = 31 * 24 * 60 * 60 * 1000;

/** The folder itself is set by the caller, who files the moment on disk too. */
export function momentFolderOp(state: Fields, op: Fields, fold: Fold, id: string): boolean {
  const folderId = asId(op.folderId) || null;
  const meta = isRecord(op.meta) ? op.meta : null;
  const moment = find(listIn(state, 'events'), id);
  if (!moment) {
    put(ensureMap(ensureMap(state, 'config'), '_pendingFolderFiles'), id, { folderId, meta });
    fold.effect({ persist: 'config' });
    return true;
  }
  noteCpWithdrawn(state, moment, folderId, fold, id);
  applyFilingMeta(moment, meta);
  fold.effect(
    { fileMoment: { eventId: id, folderId, meta: meta as FilingMeta | null } },
    { persist: 'events' },
    { render: 'timeline' },
    { render: 'folderStrip' },
  );
  return true;
}

/** What the parent told while filing: a field that was emptied is emptied here too, one left out stays. */
export function applyFilingMeta(moment: Fields, meta: Fields | null): void {
  if (!meta) return;
  if (meta.type) moment.type = meta.type;
  if (Object.hasOwn(meta, 'kidId')) moment.kidId = meta.kidId || null;
  for (const field of ['from', 'occasion', 'subject']) {
    if (Object.hasOwn(meta, field)) moment[field] = meta[field] || '';
  }
}

/** Marks a moment that leaves the co-parent's sight, so that his devices drop what they had. */
function noteCpWithdrawn(state: Fields, moment: Fields, target: string | null, fold: Fold, id: string): void {
  if (folderIsAdminOnly(state, target)) {
    if (folderIsAdminOnly(state, moment.folderId)) return;
    const now = fold.now();
    const withdrawn = ensureMap(ensureMap(state, 'config'), 'cpWithdrawn');
    enter(withdrawn, id, now, { now, cap: CP_WITHDRAWN_CAP, keepFor: CP_WITHDRAWN_TTL_MS });
    fold.effect({ persist: 'config' });
    return;
  }
  const withdrawn = mapIn(mapIn(state, 'config'), 'cpWithdrawn');
  if (!Object.hasOwn(withdrawn, id)) return;
  delete withdrawn[id];
  fold.effect({ persist: 'config' });
}
