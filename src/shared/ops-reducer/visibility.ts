// Who sees a folder, and with it its moments.

import { asId, isRecord, mapIn, own, type Fields } from './foreign';

/** True for a folder that is kept to the admin. One that nothing is known of isn't. */
export function folderIsAdminOnly(state: object, folderId: unknown): boolean {
  const record = own(mapIn(mapIn(state as Fields, 'config'), 'folderVisibility'), asId(folderId));
  return isRecord(record) && Boolean(record.visibility) && record.visibility !== 'family';
}
